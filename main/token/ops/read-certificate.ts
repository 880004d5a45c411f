import { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Crypto } from '../../pkcs11/crypto';
import { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';

const log = Logger.getLogger('BaseToken');

type Description = ReturnType<typeof describe>;

/** How each record's object described itself when its value was read. */
const descriptions = new WeakMap<Certificate, Description>();
/** Records that the file cache has already. */
const inFileCache = new WeakSet<Certificate>();

/**
 * The record of a listed certificate object. The value comes from the token only when neither the memory nor
 * the file cache has it. Handles and CKA_IDs are taken over by later certificates (a renewal for the same key
 * has the same CKA_ID), so both count only while the object describes itself as before.
 */
export function readCertificate(token: BaseToken, crypto: Crypto, id: string, index: number): Certificate {
  const object = new TokenObject(Buffer.from(id.split('-')[1]!, 'hex'), crypto.session);
  const description = describe(object);
  const known = token.certificates.get(id);
  if (known && descriptions.get(known)?.hash === description.hash) return known;

  const start = performance.now();
  const cached = usesFileCache(token) ? token.x509Cache.get(cacheId(token, id, description)) : null;
  const der = cached ? Misc.base64ToUint8Array(cached.pem) : new Uint8Array(object.getAttribute('value'));
  const read = performance.now();
  const { hash, keyStoreId, path, friendlyName, keyStoreType } = token;
  const cert = Certificate.parse(
    index,
    id,
    token.id,
    hash,
    keyStoreId,
    path,
    friendlyName,
    keyStoreType,
    der,
  );
  descriptions.set(cert, description);
  if (cached) inFileCache.add(cert);
  const times = [read - start, performance.now() - read].map((time) => time.toFixed(2));
  log.debug(`readCertificate():id = ${id}, cached = ${cached !== null}, read and parsed in ${times} (ms)`);
  return cert;
}

/**
 * Puts the record's value into the file cache, unless a later certificate could be mistaken for it. Whether the cache
 * has changed.
 */
export function cacheCertificate(token: BaseToken, cert: Certificate): boolean {
  const description = descriptions.get(cert);
  if (inFileCache.has(cert) || !description || !usesFileCache(token)) return false;
  if (!isUnmistakable(cert, description)) return false;
  inFileCache.add(cert);
  token.x509Cache.set(cacheId(token, cert.id, description), { pem: cert.pem, key: cert.privateKeyId });
  return true;
}

/** YubiKeys give their certificates another content under the same ids. */
function usesFileCache(token: BaseToken): boolean {
  return token.cache && !token.id.includes('YUBIKEY');
}

/** What a certificate object says of itself beside its value: quick to read, and different for each certificate. */
function describe(object: TokenObject) {
  const said = object.tryGetAttributes([
    'serial',
    'subject',
    'issuer',
    'label',
    'startDate',
    'endDate',
    'checkValue',
  ]);
  return { ...said, hash: Misc.calcHash('sha256', JSON.stringify(said)) };
}

function cacheId(token: BaseToken, id: string, { hash }: Description): string {
  return [token.hash, Certificate.getPKCS11Id(id), hash].join('-');
}

/** As the program's own import gives them: no two objects share one. */
const UNIQUE_LABEL = /^CERTIFICATE-[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/**
 * Otherwise the object must name its certificate by issuer and true serial number; many leave them empty. And
 * nobody keeps the serial numbers of self-signed certificates apart.
 */
function isUnmistakable({ serial, isSelfSigned }: Certificate, said: Description): boolean {
  if (UNIQUE_LABEL.test(said.label ?? '')) return true;
  if (isSelfSigned || !said.issuer?.length) return false;
  const number = said.serial?.toString('hex');
  const length = (serial.length / 2).toString(16).padStart(2, '0');
  // Some write the number alone, others its whole DER.
  return number === serial || number === `02${length}${serial}`;
}
