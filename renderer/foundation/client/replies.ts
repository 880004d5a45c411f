import type { CertificateRecord, ParseResult } from '../../../common/certificate';
import type { DeviceSetting } from '../../../common/device-setting';
import type { TokenRegStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { CertDto, ParsedCert } from '../records/cert-dto';

/** What commands take and answer, where no shared record says it. */

export interface CommandReply extends Result {
  command: string;
}

export type ParsedFile = CommandReply & Omit<ParseResult, 'certs'> & { certs: ParsedCert[] };

export type CertOperation = 'open' | 'close' | 'openTnc' | 'enroll' | 'renew' | 'recover' | 'resume';

/** How an enrollment, renewal, recovery or resumption ended. */
export interface CertOperationResult extends Result {
  warning: string;
  certId?: string;
  cert?: CertificateRecord;
  /** The web service gave back an existing certificate instead of issuing one. */
  issueRecovery?: boolean;
  /** The outcome of the scripts that ran afterwards. */
  postActionResponse?: { success: boolean };
}

export interface ServiceRecord {
  index: number;
  name: string;
  enable: boolean;
  type: 'Service';
  status: 'ACTIVE' | 'INACTIVE';
  actionStatus: string;
  error: string;
  setting: unknown;
  startedAt: string;
  updatedAt: string;
  /** Fields of its own. */
  [other: string]: unknown;
}

export interface DiagnosisInfo {
  osName: string;
  osBuildVersion: string;
  /** JSON text: the number of certificates by token name. */
  tokenCertsCount: string;
  hvlInitStatus: string;
  hvlRegStatus: TokenRegStatus;
  /** Some field couldn't be read. */
  issueEnc: boolean;
}

export type UsableDeviceSetting = Omit<DeviceSetting, 'cert'> & { cert: CertDto };
