/*
 * Reads the private key behind a certificate out of the token and packs it as PKCS#8. The class of
 * the certificate's public key picks the reader, since each key family keeps its numbers under
 * other attributes. What the private object may lack, the EC point or the algorithm's identifier,
 * is taken from the certificate. A key that can't be found or has nothing usable to give ends in
 * an error.
 */
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import { ECPrivateKey, ECPublicKey } from '../../pkcs11/keys/ec-keys';
import { MLDSAPrivateKey, MLDSAPublicKey } from '../../pkcs11/keys/ml-dsa-keys';
import { RSAPrivateKey, RSAPublicKey } from '../../pkcs11/keys/rsa-keys';
import { SLHDSAPrivateKey, SLHDSAPublicKey } from '../../pkcs11/keys/slh-dsa-keys';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { assertLoggedIn } from './locked-work';

const log = Logger.getLogger('BaseToken');

const SEED_BYTES = 32;

/** The certificate's private key out of the token: base64 of its PKCS#8. Nothing of it may reach a log. */
export async function readPrivateKey(token: BaseToken, cert: Certificate): Promise<string> {
  const key = await token.findKeyByCert('private', cert);
  const object = key && token.crypto?.keyStorage.getItemById(key.id);
  const { publicKey } = cert;
  if (object && publicKey instanceof RSAPublicKey) return readRsaKey(object);
  if (object && publicKey instanceof ECPublicKey) return readEcKey(object, publicKey);
  if (object && publicKey instanceof MLDSAPublicKey) return readMlDsaKey(object, publicKey);
  if (object && publicKey instanceof SLHDSAPublicKey) return readSlhDsaKey(object, publicKey);
  // Reached without a key object or with a public key of another class. PKCS#11 hides private
  // objects until login, so the login is looked at before the key is called missing.
  assertLoggedIn(token);
  throw notFound();
}

const notFound = () => new Error(t('error.export-priv-key-not-found'));

function readRsaKey(object: TokenObject): string {
  const numbers = object.getAttributes([
    'modulus',
    'publicExponent',
    'privateExponent',
    'prime1',
    'prime2',
    'exp1',
    'exp2',
    'coefficient',
  ]);
  return RSAPrivateKey.fromP11Attribute(numbers).toPKCS8();
}

/** The point comes from the certificate: most tokens give it to public keys alone. */
function readEcKey(object: TokenObject, publicKey: ECPublicKey): string {
  const { paramsECDSA, value } = object.getAttributes(['paramsECDSA', 'value']);
  const pointEC = Buffer.from(publicKey.octedValue(), 'hex');
  return ECPrivateKey.fromP11Attribute({ paramsECDSA, pointEC, value }).toPKCS8();
}

/** A token may hold the seed, the expanded key or both, and may give out one of them only. */
function readMlDsaKey(object: TokenObject, { variant }: MLDSAPublicKey): string {
  // A token that refuses one attribute may still give the other, so a refusal turns into undefined
  // here.
  const read = (name: 'value' | 'seed') => {
    try {
      return object.getAttribute(name);
    } catch (error) {
      log.warn(`exportCert():No ${name} of the ML-DSA key, error = ${error}`);
      return undefined;
    }
  };
  const value = read('value');
  const seed = read('seed');
  if (seed && seed.length !== SEED_BYTES) log.warn(`exportCert():Seed of ${seed.length} bytes is not used`);
  // Either form is enough. An empty value with a seed of 31 bytes throws, a filled value with the
  // same seed goes on.
  if (!value?.length && seed?.length !== SEED_BYTES) throw notFound();
  return MLDSAPrivateKey.buildPKCS8(value, variant.oid, seed);
}

function readSlhDsaKey(object: TokenObject, { variant }: SLHDSAPublicKey): string {
  const value = object.getAttribute('value');
  if (value.length === 0) throw notFound();
  return SLHDSAPrivateKey.buildPKCS8(value, variant.oid);
}
