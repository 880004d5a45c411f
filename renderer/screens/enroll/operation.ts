import type { CertOpsResult } from '../../../common/cert-ops-result';

export type OperationType = CertOpsResult['type'];

const TYPES: readonly string[] = ['enroll', 'renew', 'recover', 'resume'] satisfies OperationType[];

export const isOperationType = (text: string): text is OperationType => TYPES.includes(text);

interface OperationTexts {
  inProgress: string;
  success: string;
  failure: string;
}

export const OPERATION_TEXTS: Record<OperationType, OperationTexts> = {
  enroll: {
    inProgress: 'enroll.loader-txt.in-progress',
    success: 'enroll.success',
    failure: 'enroll.failure',
  },
  renew: {
    inProgress: 'renew.loader-txt.in-progress',
    success: 'renew.success',
    failure: 'renew.failure',
  },
  recover: {
    inProgress: 'recover.loader-txt.in-progress',
    success: 'recover.success',
    failure: 'recover.failure',
  },
  resume: {
    inProgress: 'resume.loader-txt.in-progress',
    success: 'resume.success',
    failure: 'resume.failure',
  },
};
