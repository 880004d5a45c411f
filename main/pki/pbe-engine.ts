import { randomFillSync, webcrypto } from 'node:crypto';
import { Integer, Null, OctetString, Sequence } from 'asn1js';
import * as pkijs from 'pkijs';
import type { Bytes } from '../core/misc';
import {
  algorithmParameters,
  type CipherParameters,
  findCipher,
  findCipherByOid,
  HASH_BITS,
  PBES1_IV_LENGTH,
  PBES1_SCHEMES,
} from './pbe-algorithms';
import * as pbeCryptoFunctions from './pbe-functions';

const PBES2_OID = '1.2.840.113549.1.5.13';
const PBKDF2_OID = '1.2.840.113549.1.5.12';

/**
 * Hashing rounds that one file may cost. The file itself sets the count, and files in use stay far below:
 * the slowest writers take 600,000 for each key and each MAC.
 */
const MAX_ROUNDS = 20_000_000;

const MAC_PARAMETERS = ['password', 'hashAlgorithm', 'salt', 'iterationCount'] as const;

interface PbeEncryptParameters extends Omit<pkijs.CryptoEngineEncryptParams, 'contentEncryptionAlgorithm'> {
  contentEncryptionAlgorithm: CipherParameters;
  /** "PBES2" unless given. */
  pbeSchema?: string;
}

/** Something is protected in a way that nobody here knows. */
export class UnknownProtectionError extends Error {
  constructor(
    part: string,
    readonly oid: string,
  ) {
    super(`Unknown "${part}": ${oid}`);
  }
}

/** Opens and makes the protected parts of one PKCS#12 file. Everything else is the base engine's. */
export class PbeCryptoEngine extends pkijs.CryptoEngine {
  private roundsLeft = MAX_ROUNDS;
  passwordEncoding: pbeCryptoFunctions.PasswordEncoding = 'latin1';

  constructor() {
    super({ name: 'PBE', crypto: webcrypto as Crypto });
  }

  override getRandomValues<T extends ArrayBufferView | null>(view: T): T {
    if (view) randomFillSync(new Uint8Array(view.buffer, view.byteOffset, view.byteLength));
    return view;
  }

  override getAlgorithmByOID<T extends Algorithm = Algorithm>(
    oid: string,
    safety?: boolean,
    target?: string,
  ): T | object;
  override getAlgorithmByOID(oid: string, safety?: boolean, target?: string): object {
    const cipher = findCipherByOid(oid);
    if (cipher) return { name: cipher.name, length: cipher.length };
    const known = super.getAlgorithmByOID(oid);
    if (safety && !('name' in known)) throw new UnknownProtectionError(target ?? 'algorithm', oid);
    return known;
  }

  override getOIDByAlgorithm(algorithm: Algorithm, safety?: boolean, target?: string): string {
    return findCipher(algorithm.name)?.oid ?? super.getOIDByAlgorithm(algorithm, safety, target);
  }

  override getAlgorithmParameters(name: string, operation: string): pkijs.CryptoEngineAlgorithmParams {
    return (
      algorithmParameters(name, operation, pbeCryptoFunctions.getRandomValues) ??
      super.getAlgorithmParameters(name, operation as pkijs.CryptoEngineAlgorithmOperation)
    );
  }

  override async encryptEncryptedContentInfo(
    parameters: PbeEncryptParameters,
  ): Promise<pkijs.EncryptedContentInfo> {
    pkijs.ParameterError.assert(
      parameters,
      'password',
      'contentEncryptionAlgorithm',
      'hmacHashAlgorithm',
      'iterationCount',
      'contentToEncrypt',
      'contentType',
    );
    const isPbes2 = (parameters.pbeSchema ?? 'PBES2').toUpperCase() === 'PBES2';
    const { algorithm, encrypted } = await (isPbes2
      ? this.encryptPbes2(parameters)
      : this.encryptPbes1(parameters));
    return new pkijs.EncryptedContentInfo({
      contentType: parameters.contentType,
      contentEncryptionAlgorithm: algorithm,
      encryptedContent: octets(encrypted),
      // Pieces would need indefinite lengths, which DER doesn't have.
      disableSplit: true,
    });
  }

  override async decryptEncryptedContentInfo(
    parameters: pkijs.CryptoEngineDecryptParams,
  ): Promise<ArrayBuffer> {
    pkijs.ParameterError.assert(parameters, 'password', 'encryptedContentInfo');
    const { encryptedContentInfo: info } = parameters;
    const password = new Uint8Array(parameters.password);
    const { algorithmId, algorithmParams } = info.contentEncryptionAlgorithm;
    const encrypted = new Uint8Array(info.getEncryptedContent());
    if (algorithmId === PBES2_OID) return copy(await this.decryptPbes2(algorithmParams, password, encrypted));

    const scheme = PBES1_SCHEMES.find(({ oid }) => oid === algorithmId);
    if (!scheme) throw new UnknownProtectionError('contentEncryptionAlgorithm', algorithmId);
    const [salt, count] = algorithmParams instanceof Sequence ? algorithmParams.valueBlock.value : [];
    if (!(salt instanceof OctetString && count instanceof Integer)) {
      throw new Error("Incorrectly encoded 'pkcs-12PbeParams'");
    }
    const source = this.source(password, salt, count.valueBlock.valueDec, 3);
    const { cipher, length } = scheme;
    return copy(
      await pbeCryptoFunctions.decryptUsingPBKDF1Password(cipher, length, PBES1_IV_LENGTH, source, encrypted),
    );
  }

  getHashAlgorithmLength(hashAlgorithm: string): number {
    const bits = HASH_BITS[hashAlgorithm.toLowerCase()];
    if (!bits) throw new Error(`Incorrect 'parameters.hashAlgorithm' parameter: ${hashAlgorithm}`);
    return bits;
  }

  override async stampDataWithPassword(
    parameters: pkijs.CryptoEngineStampDataWithPasswordParams,
  ): Promise<ArrayBuffer> {
    pkijs.ParameterError.assert(parameters, ...MAC_PARAMETERS, 'contentToStamp');
    const { hashAlgorithm, password, salt, iterationCount, contentToStamp } = parameters;
    const bits = this.getHashAlgorithmLength(hashAlgorithm);
    const source = this.source(new Uint8Array(password), salt, iterationCount);
    return copy(
      await pbeCryptoFunctions.stampDataWithPassword(
        hashAlgorithm,
        bits,
        source,
        new Uint8Array(contentToStamp),
      ),
    );
  }

  override async verifyDataStampedWithPassword(
    parameters: pkijs.CryptoEngineVerifyDataStampedWithPasswordParams,
  ): Promise<boolean> {
    pkijs.ParameterError.assert(parameters, ...MAC_PARAMETERS, 'contentToVerify', 'signatureToVerify');
    const { hashAlgorithm, password, salt, iterationCount, contentToVerify, signatureToVerify } = parameters;
    return pbeCryptoFunctions.verifyDataStampedWithPassword(
      hashAlgorithm,
      this.getHashAlgorithmLength(hashAlgorithm),
      this.source(new Uint8Array(password), salt, iterationCount),
      new Uint8Array(contentToVerify),
      new Uint8Array(signatureToVerify),
    );
  }

  private async encryptPbes2(parameters: PbeEncryptParameters) {
    const { contentEncryptionAlgorithm: cipher, hmacHashAlgorithm, iterationCount } = parameters;
    const hmac = { name: 'HMAC', hash: { name: hmacHashAlgorithm } };
    const prf = new pkijs.AlgorithmIdentifier({
      algorithmId: this.getOIDByAlgorithm(hmac, true, 'hmacHashAlgorithm'),
      algorithmParams: new Null(),
    });
    const iv = pbeCryptoFunctions.getRandomValues(cipher.iv.length);
    const salt = pbeCryptoFunctions.getRandomValues(8);
    const encrypted = await pbeCryptoFunctions.encryptUsingPBKDF2Password(
      cipher.name,
      cipher.length,
      this.source(new Uint8Array(parameters.password), salt, iterationCount),
      hmacHashAlgorithm,
      iv,
      new Uint8Array(parameters.contentToEncrypt),
    );
    const scheme = new pkijs.PBES2Params({
      keyDerivationFunc: new pkijs.AlgorithmIdentifier({
        algorithmId: this.getOIDByAlgorithm({ name: 'PBKDF2' }, true, 'PBKDF2'),
        algorithmParams: new pkijs.PBKDF2Params({ salt: octets(salt), iterationCount, prf }).toSchema(),
      }),
      encryptionScheme: new pkijs.AlgorithmIdentifier({
        algorithmId: this.getOIDByAlgorithm(cipher, true, 'contentEncryptionAlgorithm'),
        algorithmParams: octets(iv),
      }),
    });
    const algorithm = new pkijs.AlgorithmIdentifier({
      algorithmId: PBES2_OID,
      algorithmParams: scheme.toSchema(),
    });
    return { algorithm, encrypted };
  }

  private async encryptPbes1(parameters: PbeEncryptParameters) {
    const { contentEncryptionAlgorithm: cipher, iterationCount } = parameters;
    const scheme = PBES1_SCHEMES.find((known) => known.cipher === cipher.name);
    if (!scheme) throw new Error('For PBES1 encryption algorithm could be only DES-EDE3-CBC or RC2-40-CBC');
    const salt = pbeCryptoFunctions.getRandomValues(20);
    const encrypted = await pbeCryptoFunctions.encryptUsingPBKDF1Password(
      cipher.name,
      cipher.length,
      PBES1_IV_LENGTH,
      this.source(new Uint8Array(parameters.password), salt, iterationCount, 3),
      new Uint8Array(parameters.contentToEncrypt),
    );
    const algorithm = new pkijs.AlgorithmIdentifier({
      algorithmId: scheme.oid,
      algorithmParams: new Sequence({ value: [octets(salt), new Integer({ value: iterationCount })] }),
    });
    return { algorithm, encrypted };
  }

  private async decryptPbes2(parameters: unknown, password: Uint8Array, encrypted: Uint8Array) {
    const { keyDerivationFunc, encryptionScheme } = decode('pbes2Parameters', () => {
      return new pkijs.PBES2Params({ schema: parameters });
    });
    const { algorithmId: derivation } = keyDerivationFunc;
    if (derivation !== PBKDF2_OID) throw new UnknownProtectionError('keyDerivationFunc', derivation);
    const { salt, iterationCount, prf } = decode('pbkdf2Params', () => {
      return new pkijs.PBKDF2Params({ schema: keyDerivationFunc.algorithmParams });
    });
    const { algorithmId, algorithmParams: iv } = encryptionScheme;
    const cipher = findCipherByOid(algorithmId);
    if (!cipher || !(iv instanceof OctetString))
      throw new UnknownProtectionError('encryptionScheme', algorithmId);
    const hmac = prf && (this.getAlgorithmByOID(prf.algorithmId, true) as { hash: Algorithm });
    return pbeCryptoFunctions.decryptUsingPBKDF2Password(
      cipher.name,
      cipher.length,
      this.source(password, salt, iterationCount),
      hmac?.hash.name ?? 'SHA-1',
      new Uint8Array(iv.getValue()),
      encrypted,
    );
  }

  /** `derivations`: how many times the rounds run for one key. */
  private source(
    password: Uint8Array,
    salt: OctetString | Bytes,
    iterations: number,
    derivations = 1,
  ): pbeCryptoFunctions.PasswordSource {
    this.roundsLeft -= iterations * derivations;
    // The toolkit gives 0 for a number longer than three bytes.
    if (!(iterations > 0 && this.roundsLeft >= 0)) throw new Error('Unsupported iteration count');
    return {
      password,
      encoding: this.passwordEncoding,
      salt: new Uint8Array(salt instanceof OctetString ? salt.getValue() : copy(salt)),
      iterations,
    };
  }
}

function decode<T>(what: string, read: () => T): T {
  try {
    return read();
  } catch {
    throw new Error(`Incorrectly encoded '${what}'`);
  }
}

function octets(bytes: Uint8Array): OctetString {
  return new OctetString({ valueHex: copy(bytes) });
}

/** An own buffer: small `Buffer`s share a pool that must not leak. */
function copy(bytes: Bytes): ArrayBuffer {
  const view = ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : new Uint8Array(bytes);
  return new Uint8Array(view).buffer;
}
