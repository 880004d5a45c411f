import type { CertOpsResult } from '../../common/cert-ops-result';
import { CertStatus, type KeyTypeStr } from '../../common/enums';
import type { TextParameters } from '../../common/notice';
import type { TextKey } from '../../common/text-key';

/** What the certificate operations share. Their results stand in `common/`: the windows read them too. */

export type OperationType = CertOpsResult['type'];

/** The kinds of run that the program starts by itself. */
export type AutoOperationType = Exclude<OperationType, 'resume'>;

/** The key that a profile asks for, and the algorithm that signs the request for its certificate. */
export interface ProfileKeySignAlgo {
  keyType: KeyTypeStr;
  keyAlgoOid: string;
  /** Bits, or bytes of a post-quantum public key. */
  keySize: string;
  signAlgo: string;
  keyExportable: boolean;
}

/** Why no run can start. */
export interface NotReady {
  messageId: TextKey;
  messageParm: TextParameters;
}

/** Which certificate to renew, recover or resume, and where to. */
export interface RepeatChoice {
  tokenId: string;
  profileId: string;
  /** Of the web service's record of the certificate. */
  hksCertId: string;
  showKeychainDialog?: boolean;
  /** Absent when nobody was asked. */
  tncAccepted?: boolean;
}

/** As an operation begins: whatever ends it early needs only to say why. */
export function startResult(type: OperationType, tokenId: string): CertOpsResult {
  return {
    type,
    tokenId,
    success: false,
    error: '',
    csr: '',
    enrollmentId: '',
    status: '',
    certType: '',
    certBody: '',
    certId: '',
    warning: '',
    hkwWebStatus: CertStatus.UNKNOWN,
  };
}
