import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { Certificate } from '../../pki/certificate';
import { deletedCerts } from '../../server/records/deleted-certs';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import type { AttributeMemo, KeyMap } from '../../token/ops/match-keys';
import { TokenManager } from '../../token/token-manager';
import type { Records } from './profile-checks';

const log = Logger.getLogger('CertResumeImpl');

/** Brings one certificate to its key. */
type AutoResume = (profile: CertProfileRecord, issued: HksCert, token: BaseToken) => Promise<void>;

/**
 * Fetches what the web service has issued for keys that are here and that never arrived: the program had ended, the
 * token was full or switched off, or somebody had to approve it first. Gives the ids of those records, whether or not
 * their certificates are here now.
 */
export async function resumeMissing(
  { profiles, certs }: Records,
  autoResume: AutoResume,
): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  const missing = certs.filter((cert) => isMissing(cert) || isCopied(cert));
  if (missing.length === 0) return found;
  const tokens = await readKeys(TokenManager.getInstance().getTokens());
  for (const issued of missing) {
    const profile = profiles.find(({ id }) => id === issued.certProfileId);
    if (!profile) continue;
    try {
      const isFree = ({ token }: TokenKeys) => !issued.hkwCert || token.keyStoreType !== 'Platform';
      const token = await findToken(tokens.filter(isFree), issued);
      if (!token) continue;
      found.add(issued.id);
      await autoResume(profile, issued, token);
    } catch (error) {
      log.error(`resumeMissing():${profile.name}: ${Misc.getErrMsg(error)}`);
    }
  }
  return found;
}

/** Its key may be here. */
export const isMissing = (cert: HksCert): boolean => !cert.hkwCert && isWanted(cert);

/** The system's own store keeps copies of what other tokens hold, or have held. */
const isCopied = (cert: HksCert) => cert.hkwCert?.keyStoreType === 'Platform' && isWanted(cert);

function isWanted({ status, isRenewed, cert, notAfter, thumbprintSha256 }: HksCert): boolean {
  const isInUse = status === CertStatus.VALID && !isRenewed && notAfter > new Date();
  return isInUse && Boolean(cert) && !deletedCerts.has(thumbprintSha256);
}

/** Those whose keys the token holds. */
export async function findOwnCerts(token: BaseToken, certs: readonly HksCert[]): Promise<HksCert[]> {
  const keys = await readKeys([token]);
  const found: HksCert[] = [];
  for (const cert of certs) if (cert.cert && (await findToken(keys, cert))) found.push(cert);
  return found;
}

interface TokenKeys {
  token: BaseToken;
  keys: KeyMap;
  memo: AttributeMemo;
}

/** Read once: a full token takes its time. */
async function readKeys(tokens: readonly BaseToken[]): Promise<TokenKeys[]> {
  const found: TokenKeys[] = [];
  for (const token of tokens) {
    if (token.status !== 'ACTIVE' || !token.crypto) continue;
    try {
      found.push({ token, keys: await token.crypto.keyStorage.keymap(), memo: new Map() });
    } catch (error) {
      log.warn(`readKeys():${token.id}: ${Misc.getErrMsg(error)}`);
    }
  }
  return found;
}

/** Until somebody logs in, many tokens show the public keys alone. */
async function findToken(tokens: readonly TokenKeys[], { cert }: HksCert): Promise<BaseToken | undefined> {
  const certificate = Certificate.parsePEM(cert!);
  for (const { token, keys, memo } of tokens) {
    for (const type of ['private', 'public'] as const) {
      if (await token.findKeyByCertEx(type, certificate, keys, memo)) return token;
    }
  }
  return undefined;
}
