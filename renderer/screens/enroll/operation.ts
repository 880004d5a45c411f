import type { CertOpsResult } from '../../../common/cert-ops-result';

export type OperationType = CertOpsResult['type'];

const TYPES: readonly string[] = ['enroll', 'renew', 'recover', 'resume'] satisfies OperationType[];

export const isOperationType = (text: string): text is OperationType => TYPES.includes(text);
