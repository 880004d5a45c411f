import { CertStatus, InactiveCertStatus } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { TokenManager } from '../../token/token-manager';
import { DeviceManager } from '../device/device-manager';
import type { HksCert, HksCertManager } from './hks-cert-manager';

const log = Logger.getLogger('HksCertManager');

const isInactive: Record<InactiveCertStatus, (cert: HksCert) => boolean> = {
  [InactiveCertStatus.SUPERSEDED]: ({ isRenewed }) => isRenewed === true,
  [InactiveCertStatus.EXPIRED]: ({ status }) => status === CertStatus.EXPIRED,
  [InactiveCertStatus.REVOKED]: ({ status }) => status === CertStatus.REVOKED,
};

/** What is to be deleted is decided by what the web service says now, not by the caches. */
export async function getInactiveCerts(
  manager: HksCertManager,
  profileId: string,
  tokenId: string,
): Promise<HksCert[]> {
  const token = TokenManager.getInstance().getToken(tokenId);
  await manager.getAll(true);
  const { policy } = await DeviceManager.getInstance().getCertProfile(profileId);
  const { deleteInactiveCerts } = policy ?? {};
  if (deleteInactiveCerts?.enable !== true) {
    log.debug('getInactiveCerts():Profile does not allow deletion of inactive certs');
    return [];
  }
  log.info(`getInactiveCerts():Profile policy deleteInactiveCerts=${JSON.stringify(deleteInactiveCerts)}`);
  const wanted = deleteInactiveCerts.inactiveCertStatus ?? [];
  if (wanted.length === 0) return [];
  const inactive: HksCert[] = [];
  for (const cert of await manager.getAllByProfileId(profileId, false)) {
    if (!wanted.some((status) => isInactive[status]?.(cert))) continue;
    if (!(await token.findCertByThumbprint(cert.thumbprintSha256))) continue;
    log.debug(`getInactiveCerts():${cert.id} is ${cert.status}, isRenewed=${cert.isRenewed}`);
    inactive.push(cert);
  }
  return inactive;
}
