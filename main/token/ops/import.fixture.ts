import { readFileSync } from 'node:fs';
import { ml_dsa65 } from '@noble/post-quantum/ml-dsa.js';
import { slh_dsa_sha2_128f } from '@noble/post-quantum/slh-dsa.js';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { afterEach, beforeEach, expect, vi } from 'vitest';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { CKA, CKR, ObjectClass } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Attribute, Cryptoki } from '../../../platform/cryptoki/types';
import { PIN, softwareLibrary, typePins } from '../../../testbed/harness/tokens';
import { MLDSAPrivateKey } from '../../pkcs11/keys/ml-dsa-keys';
import { SLHDSAPrivateKey } from '../../pkcs11/keys/slh-dsa-keys';
import { PKCS12 } from '../../pki/pkcs12';
import type { BaseToken } from '../base-token';
import { watchLog } from '../log.fixture';
import { certify } from './certificates.fixture';
import { openssl, writeFile } from './keys.fixture';

export const PASSWORD = 'file-pass-4711';

/** Key store entries: the program's own store unwraps private keys, devices may refuse it. */
export const SOFTWARE = { id: 'HVSWKS', type: 'SWToken' } as const;

/** A key with its certificate as PEM files. */
export interface KeyFiles {
  key: string;
  certificate: string;
}

/** `algorithm` as openssl takes it, such as "rsa:2048", or the name of a curve. */
export function makeKeyFiles(algorithm = 'P-256', name = 'Alice', isCA = false): KeyFiles {
  const config = writeFile(
    `[req]\ndistinguished_name=dn\nx509_extensions=ext\n[dn]\n[ext]\nbasicConstraints=critical,CA:${isCA}\n`,
  );
  const [key, certificate] = [writeFile(''), writeFile('')];
  const kind = algorithm.startsWith('rsa')
    ? ['-newkey', algorithm]
    : ['-newkey', 'ec', '-pkeyopt', `ec_paramgen_curve:${algorithm}`];
  const files = ['-nodes', '-keyout', key, '-out', certificate, '-config', config];
  openssl('req', '-x509', ...kind, ...files, '-subj', `/CN=${name}`, '-days', '30');
  return { key, certificate };
}

/** With a later certificate for the same key. */
export function renew({ key, certificate }: KeyFiles): KeyFiles {
  const validity = ['-days', '60', '-set_serial', '9'];
  return { key, certificate: writeFile(openssl('x509', '-in', certificate, '-signkey', key, ...validity)) };
}

/** Base64 of a text with all these certificates in this order. */
export function joinPem(...files: KeyFiles[]): string {
  return Buffer.concat(files.map(({ certificate }) => readFileSync(certificate))).toString('base64');
}

/** Base64 of a PKCS#12 file. `options` as openssl takes them. */
export function writePkcs12({ key, certificate }: KeyFiles, others: KeyFiles[] = [], ...options: string[]) {
  const more = others.length > 0 ? ['-certfile', writeFile(Buffer.from(joinPem(...others), 'base64'))] : [];
  const password = ['-passout', `pass:${PASSWORD}`];
  const files = ['-inkey', key, '-in', certificate, ...more];
  return openssl('pkcs12', '-export', ...files, ...password, ...options).toString('base64');
}

interface PostQuantumKey {
  pkcs8: string;
  certificate: string;
  isSignature(signature: Uint8Array, data: Uint8Array): boolean;
}

async function certifyPostQuantum(oid: string, publicKey: Uint8Array): Promise<string> {
  const spki = new pkijs.PublicKeyInfo({
    algorithm: new pkijs.AlgorithmIdentifier({ algorithmId: oid }),
    subjectPublicKey: new asn1js.BitString({ valueHex: new Uint8Array(publicKey) }),
  });
  return Buffer.from(await certify(spki)).toString('base64');
}

/** With the seed, the expanded key, or both in its file. */
export async function makeMlDsaKey(hasSeed: boolean, hasValue: boolean): Promise<PostQuantumKey> {
  const { oid } = PQCAlgorithms.MLDSA_65;
  const seed = crypto.getRandomValues(new Uint8Array(32));
  const { publicKey, secretKey } = ml_dsa65.keygen(seed);
  return {
    pkcs8: MLDSAPrivateKey.buildPKCS8(hasValue ? secretKey : undefined, oid, hasSeed ? seed : undefined),
    certificate: await certifyPostQuantum(oid, publicKey),
    isSignature: (signature, data) => ml_dsa65.verify(signature, data, publicKey),
  };
}

export async function makeSlhDsaKey(): Promise<PostQuantumKey> {
  const { oid } = PQCAlgorithms.SLHDSA_SHA2_128f;
  const { publicKey, secretKey } = slh_dsa_sha2_128f.keygen();
  return {
    pkcs8: SLHDSAPrivateKey.buildPKCS8(secretKey, oid),
    certificate: await certifyPostQuantum(oid, publicKey),
    isSignature: (signature, data) => slh_dsa_sha2_128f.verify(signature, data, publicKey),
  };
}

/** How many objects of each class the token holds. */
export function countObjects({ crypto }: BaseToken) {
  const count = (type: ObjectClass) => crypto!.session.find({ class: type }).length;
  return {
    private: count(ObjectClass.PRIVATE_KEY),
    public: count(ObjectClass.PUBLIC_KEY),
    secret: count(ObjectClass.SECRET_KEY),
    certificates: count(ObjectClass.CERTIFICATE),
  };
}
export const ONE_OF_EACH = { private: 1, public: 1, secret: 0, certificates: 1 };

/** The library with some of its calls replaced. */
export function replaceCalls(lib: Cryptoki, calls: Partial<Cryptoki>): Cryptoki {
  const properties = Object.entries(calls).map(([name, value]) => [name, { value }]);
  return Object.create(lib, Object.fromEntries(properties));
}

export const UNABLE: Partial<Cryptoki> = {
  C_UnwrapKey() {
    throw new Pkcs11Error(CKR.MECHANISM_INVALID, 'C_UnwrapKey');
  },
};

const OF_SOME_KINDS = [CKA.OBJECT_ID, CKA.MODULUS, CKA.PUBLIC_EXPONENT, CKA.EC_PARAMS, CKA.EC_POINT];

/**
 * Cards of some makers refuse the whole call over an attribute that this kind of object can't have, and leave out the
 * OCTET STRING around a point.
 */
export function looseCard(): Cryptoki {
  const lib = softwareLibrary();
  const pointOf = ({ type, value }: Attribute) => (type === CKA.EC_POINT ? value.subarray(2) : value);
  return replaceCalls(lib, {
    C_GetAttributeValue(...call) {
      return lib.C_GetAttributeValue(...call).map(({ type, value }) => {
        if (value) return { type, value: pointOf({ type, value }) };
        if (!OF_SOME_KINDS.includes(type)) return { type, value };
        throw new Pkcs11Error(CKR.ATTRIBUTE_TYPE_INVALID, 'C_GetAttributeValue');
      });
    },
    C_FindObjectsInit(session, template) {
      const ownPoint = (value: Buffer) => Buffer.concat([Buffer.of(4, value.length), value]);
      const own = template.map(({ type, value }) => ({
        type,
        value: type === CKA.EC_POINT ? ownPoint(value) : value,
      }));
      lib.C_FindObjectsInit(session, own);
    },
  });
}

/** Such a card that tells nothing then, in place of a refusal. */
export function silentCard(): Cryptoki {
  const lib = looseCard();
  return replaceCalls(lib, {
    C_GetAttributeValue(session, object, types, partial) {
      try {
        return lib.C_GetAttributeValue(session, object, types, partial);
      } catch (error) {
        if (!partial) throw error;
        return types.map((type) => ({ type, value: undefined }));
      }
    },
  });
}

/**
 * The user types the right PIN, and no line of any level shows it, the files' password or a private key that
 * was read from a file.
 */
export function watchSecrets(): void {
  const lines = watchLog();
  let files: Awaited<ReturnType<typeof PKCS12.parse>>[] = [];
  beforeEach(() => {
    files = [];
    const { parse } = PKCS12;
    vi.spyOn(PKCS12, 'parse').mockImplementation(async (...file) => {
      const contents = await parse(...file);
      files.push(contents);
      return contents;
    });
    typePins(PIN);
  });
  afterEach(() => {
    vi.restoreAllMocks();
    const text = lines.join('\n');
    expect(text).not.toBe('');
    for (const secret of [PIN, PASSWORD]) expect(text).not.toContain(secret);
    for (const { pkcs8, certs } of files) {
      const certificates = certs.map(({ pem }) => Buffer.from(pem, 'base64'));
      const key = Buffer.from(pkcs8, 'base64');
      for (let start = 0; start < key.length; start += PART_BYTES) {
        const part = key.subarray(start, start + PART_BYTES);
        // Private keys repeat what the certificate says of the public one.
        if (part.length < PART_BYTES || certificates.some((der) => der.includes(part))) continue;
        const forms = [part.toString('base64'), part.toString('hex'), part.join(',')];
        expect(forms.filter((form) => text.includes(form))).toEqual([]);
      }
    }
  });
}

/** Whole groups of base64, so that a part looks there as it does in the base64 of the key. */
const PART_BYTES = 18;
