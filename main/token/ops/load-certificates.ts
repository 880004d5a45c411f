import { UserType } from '../../../common/enums';
import { CKC, ObjectClass } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { startSlices } from '../../core/slices';
import type { Crypto } from '../../pkcs11/crypto';
import { readObject } from '../../pkcs11/read-object';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { tokenHooks } from '../token-hooks';
import { cacheCertificate, readCertificate } from './read-certificate';

const log = Logger.getLogger('BaseToken');

/**
 * Reads anew which certificates the token holds, and what it can do with each. Never throws. One listing after the
 * other: an earlier one would drop what only the later one has seen.
 */
export function loadCertificates(token: BaseToken): Promise<Map<string, Certificate>> {
  return token.lock.acquire('listing', () => listCertificates(token));
}

async function listCertificates(token: BaseToken, isLastTry = false): Promise<Map<string, Certificate>> {
  const start = performance.now();
  const found = new Map<string, Certificate>();
  const setProfile = await profileSetter();
  let isCacheChanged = false;
  let isWhole = true;
  const { crypto } = token;
  if (!crypto) {
    log.error('loadCertificates():crypto is not found');
    return found;
  }
  try {
    openSession(token, crypto);
    const ids = await crypto.certStorage.keys();
    const keymap = await crypto.keyStorage.keymap();
    const memo = new Map<string, Uint8Array>();
    const logon = crypto.isLoggedIn || token.loginUser !== UserType.UNKNOWN;
    const pause = startSlices();
    for (const [index, id] of ids.entries()) {
      await pause();
      if (!isForUser(token, id)) continue;
      const cert = readObject(crypto.session, () => readCertificate(token, crypto, id, index));
      if (!cert) continue;
      // Whatever is wrong with one certificate doesn't hide the others.
      try {
        if (!token.isKeyAlgoSupported(cert.keyType)) {
          log.warn(`loadCertificates():Skip id = ${id}, unsupported key type = ${cert.keyType}`);
          continue;
        }
        cert.tokenId = token.id;
        cert.certAttributes = await token.getCertAttributes(cert);
        setProfile(cert);
        await token.loadKey(cert, logon, keymap, memo);
        isCacheChanged = cacheCertificate(token, cert) || isCacheChanged;
        found.set(id, cert);
        token.certificates.set(id, cert);
      } catch (error) {
        log.error(`loadCertificates():id = ${id}, Caught Exception = ${error}`);
      }
    }
    for (const id of token.certificates.keys()) if (!found.has(id)) token.certificates.delete(id);
  } catch (error) {
    log.error(`loadCertificates():Caught Exception = ${error}`);
    isWhole = false;
  }
  if (isCacheChanged && !token.x509Cache.save()) log.warn('loadCertificates():Failed to save the cache');
  const elapsed = (performance.now() - start).toFixed(2);
  log.info(`loadCertificates():token = ${token.id}, found = ${found.size}, elapsed = ${elapsed} (ms)`);
  return isWhole || isLastTry ? found : listCertificates(token, true);
}

/** What the token's kind wants to know of a certificate beside its value: attribute number to text. */
export async function getCertAttributes(
  token: BaseToken,
  cert: Certificate,
): Promise<Record<string, string> | undefined> {
  const types = token.getCustomAttributeTypes();
  if (types.length === 0) return undefined;
  try {
    const value = Misc.base64ToUint8Array(cert.pem);
    const template = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, value };
    const [object] = token.crypto!.session.find(template);
    if (!object) {
      log.warn(`getCertAttributes():Not found, serial = ${cert.serial}`);
      return undefined;
    }
    const attributes: Record<string, string> = {};
    for (const type of types) {
      try {
        attributes[type] = object.getAttribute(type).toString('utf8');
      } catch (error) {
        log.warn(`getCertAttributes():type = ${type}, error = ${error}`);
      }
    }
    return Object.keys(attributes).length > 0 ? attributes : undefined;
  } catch (error) {
    log.error(`getCertAttributes():Caught Exception = ${error}`);
    return undefined;
  }
}

function openSession(token: BaseToken, crypto: Crypto): void {
  crypto.load();
  try {
    void crypto.session; // Throws while there is none.
  } catch {
    crypto.open(true);
    token.tokenInfo.update();
  }
}

/** Certificate requests are listed too, and a YubiKey shows the certificate by which its maker vouches for it. */
function isForUser(token: BaseToken, id: string): boolean {
  return id.startsWith('x509-') && !(token.id.includes('YUBIKEY') && id.endsWith('-19'));
}

/** Enters the profile that a certificate was issued from. A listing does without it rather than fail. */
async function profileSetter(): Promise<(cert: Certificate) => void> {
  try {
    const issued = await tokenHooks.getIssuedCerts();
    const profiles = await tokenHooks.getProfiles();
    if (issued.length === 0 || profiles.length === 0) return () => {};
    const profileIds = new Map(issued.map((cert) => [cert.thumbprintSha256, cert.certProfileId]));
    const instructed = new Set(
      profiles.filter((profile) => profile.instructions?.length).map(({ id }) => id),
    );
    return (cert) => {
      const profileId = profileIds.get(cert.thumbprintSha256);
      if (!profileId) return;
      cert.profileId = profileId;
      cert.hasInstruction = instructed.has(profileId);
    };
  } catch (error) {
    log.error(`loadCertificates():Certificate profiles are not known, error = ${error}`);
    return () => {};
  }
}

/** Among those of the last listing. */
export function findLoaded(
  token: BaseToken,
  field: 'serial' | 'thumbprintSha256',
  value: string,
): Certificate | undefined {
  const cert = [...token.certificates.values()].find((cert) => cert[field] === value);
  if (!cert) log.info(`findLoaded():No certificate with ${field} = ${value}`);
  return cert;
}
