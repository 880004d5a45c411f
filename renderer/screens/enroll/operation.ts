import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { IPCClient } from '../../foundation/client/ipc-client';

export type OperationType = CertOpsResult['type'];

const TYPES: readonly string[] = ['enroll', 'renew', 'recover', 'resume'] satisfies OperationType[];

export const isOperationType = (text: string): text is OperationType => TYPES.includes(text);

export interface OperationRequest {
  profileId: string;
  tokenId: string;
  /** The web service's record of the certificate; empty for an enrollment. */
  hksCertId: string;
  /** What the user typed, by field id. */
  typed: ReadonlyMap<string, string>;
  tncAccepted: boolean;
}

export function runOperation(
  client: IPCClient,
  type: OperationType,
  { profileId, tokenId, hksCertId, typed, tncAccepted }: OperationRequest,
): Promise<CertOpsResult | undefined> {
  switch (type) {
    case 'enroll':
      return client.enroll('enroll', profileId, tokenId, '', typed, tncAccepted);
    case 'renew':
      return client.renew('renew', profileId, tokenId, hksCertId, '', undefined, tncAccepted);
    case 'recover':
      return client.recover('recover', profileId, tokenId, hksCertId);
    case 'resume':
      return client.resume('resume', profileId, tokenId, hksCertId);
  }
}
