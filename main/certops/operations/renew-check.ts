import { isWaiting } from '../../../common/cert-ops-result';
import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { CertStatus, EnrollStatus, KeyStoreIds } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { deletedCerts } from '../../server/records/deleted-certs';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { CertManager } from '../cert-manager';
import { certOpsHooks } from '../certops-hooks';
import { checkTokenStatus, findOwnToken, getKSIdsFromProfile, isServedHere } from './key-stores';
import { isTooNew, type Matter, postAttention, postMissing, postOffer, postTooNew } from './offers';
import { checkEach, readAllRecords } from './profile-checks';
import { isInUseHere, isOver } from './profile-state';
import { findSent, findTokenOfProof } from './renewal-proofs';

const log = Logger.getLogger('CertRenewImpl');

const DAY_MS = 86_400_000;

/** Renews one certificate. */
type AutoRenew = (profile: CertProfileRecord, old: HksCert, keyStoreIds: readonly string[]) => Promise<void>;

/** Renews the certificates that near their end, or offers it where the profile leaves it to the user. */
export async function checkRenewals(registry: CertManager, autoRenew: AutoRenew): Promise<void> {
  const { profiles, certs, enrollments } = await readAllRecords(registry);
  // Somebody has to approve the request for the new one first.
  const isRequested = ({ id }: HksCert) => isWaiting(findSent(id, enrollments)?.status ?? '');
  const others = certs.filter((cert) => !isRequested(cert));
  const late = findApprovedLate(certs, enrollments);
  await checkEach('renew', profiles, async (profile) => {
    if (profile.isForImport === true) return;
    const approved = late.filter(({ certProfileId }) => certProfileId === profile.id);
    await check(profile, [...findRenewableCert(profile, others), ...approved], autoRenew);
  });
}

/**
 * Those that were over before somebody approved their renewals. These go on, unless another certificate of the profile is in
 * use here, and the web service says whether they may.
 */
function findApprovedLate(certs: readonly HksCert[], enrollments: readonly HksEnrollRecord[]): HksCert[] {
  return certs.filter(
    (cert) =>
      isOver(cert) &&
      findSent(cert.id, enrollments)?.status === EnrollStatus.READY &&
      !certs.some((other) => isInUseHere(other, cert.certProfileId)),
  );
}

async function check(
  profile: CertProfileRecord,
  due: readonly HksCert[],
  autoRenew: AutoRenew,
): Promise<void> {
  if (due.length === 0) return;
  const keyStoreIds = getKSIdsFromProfile(profile);
  if (!isServedHere(profile, keyStoreIds)) return;

  const here = due.filter(isHere);
  // A token that isn't plugged in may hold the others. Without such tokens they are on another computer.
  const elsewhere = keyStoreIds.some(isHardware)
    ? due.filter((cert) => !isHere(cert) && !isDeleted(cert))
    : [];
  if (profile.policy.autoEnroll !== true) {
    for (const cert of [...here, ...elsewhere]) postOffer(toMatter(profile, cert));
    return;
  }
  for (const cert of elsewhere) {
    postMissing(toMatter(profile, cert));
    certOpsHooks.pendingRenewals.add(cert.id);
  }
  if (here.length > 0) await renewCertsOnDevice(profile, here, keyStoreIds, autoRenew);
}

function findRenewableCert({ id, name, policy }: CertProfileRecord, certs: readonly HksCert[]): HksCert[] {
  const valid = certs.filter(
    ({ certProfileId, status, isRenewed }) =>
      certProfileId === id && status === CertStatus.VALID && !isRenewed,
  );
  if (valid.length === 0) return [];
  const { renewalWindowDays } = policy;
  if (!renewalWindowDays) throw new Error(t('error.profile-no-renewal-window', { profname: name }));
  const now = Date.now();
  const isNearEnd = ({ notAfter }: HksCert) => notAfter.getTime() - renewalWindowDays * DAY_MS < now;
  return valid.filter((cert) => isNearEnd(cert) || hasMadeRoom(cert));
}

/** Tries those again whose token has come. */
export async function renewPending(autoRenew: AutoRenew): Promise<void> {
  const { pendingRenewals } = certOpsHooks;
  const ids = await pendingRenewals.getIds();
  if (ids.length === 0) return;
  const certs = await HksCertManager.getInstance().getAll(true, true);
  const late = findApprovedLate(certs, await HksEnrollManager.getInstance().getAll(true));
  const found: HksCert[] = [];
  for (const id of ids) {
    const cert = await HksCertManager.getInstance().get(id);
    if (!cert) continue;
    const isInUse = cert.status === CertStatus.VALID && !cert.isRenewed;
    // The user was faster, here or on another computer, or it is no longer to be used.
    if (!isInUse && !late.some((each) => each.id === cert.id)) pendingRenewals.remove(id);
    else if (isHere(cert)) found.push(cert);
  }
  if (found.length === 0) return;
  await checkEach('renew', await ProfileManager.getInstance().getAll(true), async (profile) => {
    const certs = found.filter(({ certProfileId }) => certProfileId === profile.id);
    if (certs.length === 0 || profile.policy.autoEnroll !== true) return;
    const keyStoreIds = getKSIdsFromProfile(profile);
    if (isServedHere(profile, keyStoreIds)) await renewCertsOnDevice(profile, certs, keyStoreIds, autoRenew);
  });
}

async function renewCertsOnDevice(
  profile: CertProfileRecord,
  certs: readonly HksCert[],
  keyStoreIds: readonly string[],
  autoRenew: AutoRenew,
): Promise<void> {
  if (isTooNew(profile)) {
    for (const cert of certs) postTooNew(toMatter(profile, cert));
    return;
  }
  const notReady = checkTokenStatus(keyStoreIds, 'renew');
  for (const cert of certs) {
    if (notReady && !findOwnToken(cert, keyStoreIds)) {
      postAttention(toMatter(profile, cert), notReady);
      // The user may plug it in now.
      if (keyStoreIds.some(isHardware)) certOpsHooks.pendingRenewals.add(cert.id);
      continue;
    }
    try {
      await autoRenew(profile, cert, keyStoreIds);
      certOpsHooks.pendingRenewals.remove(cert.id);
    } catch (error) {
      log.error(`renewCertsOnDevice():${profile.name}: ${Misc.getErrMsg(error)}`);
    }
  }
}

function isHere({ id, hkwCert }: HksCert): boolean {
  // The store of Windows keeps its copy of a certificate while the card with the key is elsewhere.
  if (hkwCert && (hkwCert.keyStoreType !== 'Platform' || hkwCert.privateKey)) return true;
  // On a YubiKey the old certificate makes room for the new key, before the new certificate is there.
  return findTokenOfProof(id) !== undefined;
}

/** For a renewal on a YubiKey that was cut off: the old key is gone. */
const hasMadeRoom = ({ id, hkwCert }: HksCert) =>
  !hkwCert?.publicKeyId && findTokenOfProof(id)?.keyStoreId === KeyStoreIds.YUBIKEY;

const isDeleted = ({ thumbprintSha256 }: HksCert) => deletedCerts.has(thumbprintSha256);

const BUILT_IN: readonly string[] = [
  KeyStoreIds.HVSWKS,
  KeyStoreIds.WINOS,
  KeyStoreIds.MACOS,
  KeyStoreIds.TPM,
];

const isHardware = (keyStoreId: string) => !BUILT_IN.includes(keyStoreId);

function toMatter(profile: CertProfileRecord, existingCert: HksCert): Matter {
  return { type: 'renew', profile, userId: existingCert.userId, existingCert };
}
