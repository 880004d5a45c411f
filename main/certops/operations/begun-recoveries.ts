import { hasEnded } from '../../../common/cert-ops-result';
import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { BaseCache } from '../../core/cache';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { program } from '../../core/program';
import { deletedCerts } from '../../server/records/deleted-certs';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { checkTokenStatus, getKSIdsFromProfile, getTargetToken } from './key-stores';
import { isTooNew } from './offers';
import type { Records } from './profile-checks';

const log = Logger.getLogger('CertRecoverImpl');

/** Somebody may have to approve the request first, or the token is away meanwhile. */
const LIFETIME_MS = 365 * 86_400_000;

/**
 * Certificates on their way with the keys that the web service keeps, by the id of its record or of the enrollment, and
 * `CHECK`. What stays here waits for an approval, its token or the web service, or was cut off by the end of the program.
 */
const begun = new BaseCache<{ tokenHash: string }>('begunRecoveries', LIFETIME_MS);

/** A key store that has yet to be initialized has no hash. */
export function beginRecovery({ hash: tokenHash }: Pick<BaseToken, 'hash'>, ...ids: string[]): void {
  for (const id of ids) begun.set(id, { tokenHash });
  begun.save();
}

/** The certificate is here, or the user hears why it isn't. */
export function endRecovery(...ids: string[]): void {
  const known = ids.filter((id) => begun.get(id));
  if (known.length === 0 || program.isEnding) return;
  for (const id of known) begun.remove(id);
  begun.save();
}

/** After an error. A token that was only pulled out meanwhile gets its certificate once it is back. */
export function giveUp(token: BaseToken | undefined, ...ids: string[]): void {
  if (!token || TokenManager.getInstance().getTokenByHash(token.hash)) endRecovery(...ids);
}

/** What is left here costs calls to the web service whenever a card is plugged in. */
export function forgetRefused(enrollments: readonly HksEnrollRecord[]): void {
  endRecovery(...enrollments.filter(({ status }) => hasEnded(status)).map(({ id }) => id));
}

/** Stands for the check that looks for all of them. The web service's ids look otherwise. */
const CHECK = 'check';

/** Until it has succeeded, others repeat it: nobody else would ever look for these certificates. */
export function beginRecoverCheck(): void {
  begun.set(CHECK, { tokenHash: '' });
  begun.save();
}

export const endRecoverCheck = (): void => endRecovery(CHECK);

/** When the check began that is still to succeed, if there is one. */
export const getOpenCheckDate = (): Date | undefined => begun.get(CHECK)?.cachedDate;

/**
 * Whether a card that is here has to get one. What is always here leaves that to the checks: while the web service fails,
 * the user would have to type its PIN for each card that he plugs in.
 */
export const isCardWaiting = (): boolean =>
  begun
    .getAll()
    .some(({ tokenHash }) => tokenHash && TokenManager.getInstance().getTokenByHash(tokenHash)?.removable);

const find = ({ id, enrollmentId }: HksCert) => begun.get(id) ?? begun.get(enrollmentId);

export const isBegun = (cert: HksCert): boolean => find(cert) !== null;

/**
 * Goes on with what was cut off, on the same token, once that is there. `resumed` are the ids of the records whose keys
 * had come. Gives the ids of those that it has seen to.
 */
export async function finishRecoveries(
  { profiles, certs }: Records,
  resumed: ReadonlySet<string>,
  autoRecover: (profile: CertProfileRecord, lost: HksCert, token: BaseToken) => Promise<void>,
): Promise<string[]> {
  const seenTo: string[] = [];
  for (const cert of certs.filter(isBegun)) {
    const profile = profiles.find(({ id }) => id === cert.certProfileId);
    if (!profile || !isUnfinished(cert) || resumed.has(cert.id)) {
      endRecovery(cert.id, cert.enrollmentId);
      continue;
    }
    let token: BaseToken | undefined;
    try {
      token = findToken(profile, find(cert)?.tokenHash);
      if (!token) continue;
      seenTo.push(cert.id);
      await autoRecover(profile, cert, token);
      // Where the web service has said nothing, it goes on under the id of the record.
      endRecovery(cert.enrollmentId);
    } catch (error) {
      log.error(`finishRecoveries():${profile.name}: ${Misc.getErrMsg(error)}`);
      giveUp(token, cert.id, cert.enrollmentId);
    }
  }
  return seenTo;
}

/** Nothing while it isn't there, or has yet to be initialized. Until then the profile may have changed. */
function findToken(profile: CertProfileRecord, tokenHash: string | undefined): BaseToken | undefined {
  if (tokenHash) return TokenManager.getInstance().getTokenByHash(tokenHash);
  const { hkwRecover } = profile.policy;
  if (!(hkwRecover?.enable && hkwRecover.auto) || isTooNew(profile)) return undefined;
  const keyStoreIds = getKSIdsFromProfile(profile);
  return checkTokenStatus(keyStoreIds, 'recover') ? undefined : getTargetToken(keyStoreIds);
}

/** A YubiKey gets the certificate before its key. */
const isUnfinished = (cert: HksCert) =>
  !cert.hkwCert?.publicKeyId && !deletedCerts.has(cert.thumbprintSha256, find(cert)?.cachedDate);
