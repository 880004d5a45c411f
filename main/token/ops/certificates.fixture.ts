import * as pkijs from 'pkijs';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { CKC, ObjectClass } from '../../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import type { Cryptoki, Handle } from '../../../platform/cryptoki/types';
import { PIN } from '../../../testbed/harness/tokens';
import {
  type CertificateRequest,
  engine,
  type Identity,
  issue,
  toDer,
  unsignedCertificate,
} from '../../../testbed/world/certificates';
import type { BaseToken } from '../base-token';
import { generateSPKI } from '../csr/spki';
import { KEY_KINDS } from './key-generator';

interface KeyPair {
  keyId: string;
  spki: pkijs.PublicKeyInfo;
  publicKey: TokenObject;
  privateKey: TokenObject;
}

/** A new key pair on the token, `extra` in the private key's template. Needs a login, and leaves it. */
export async function makeKeys(
  token: BaseToken,
  keyType: KeyTypeStr,
  keySize: string,
  keyId = 'c0ffee',
  extra: AttributeTemplate = {},
): Promise<KeyPair> {
  if (token.loginUser === UserType.UNKNOWN) await token.login(UserType.USER, PIN);
  const { mechanism, getTemplates } = KEY_KINDS.get(keyType)!;
  const { pubTemplate, prvTemplate } = getTemplates(keyId, keySize);
  const { session } = token.crypto!;
  const keys = session.generateKeyPair(mechanism, pubTemplate, { ...prvTemplate, ...extra });
  return { ...keys, keyId, spki: generateSPKI(keyType, keys.publicKey, keyType, keySize)! };
}

export const EXPORTABLE: AttributeTemplate = { extractable: true, sensitive: false };

/** The library, telling `onRead` before it reads attributes; what that throws, the caller gets. */
export function watchReads(lib: Cryptoki, onRead: (object: Handle, types: number[]) => void): Cryptoki {
  const value: Cryptoki['C_GetAttributeValue'] = (session, object, types, partial) => {
    onRead(object, types);
    return lib.C_GetAttributeValue(session, object, types, partial);
  };
  return Object.create(lib, { C_GetAttributeValue: { value } });
}

let lastSerial = 0;
let authority: Promise<Identity> | undefined;

/** Signs every certificate here that names no other issuer. */
export function getAuthority(): Promise<Identity> {
  authority ??= issue({ subject: [['CN', 'Authority']], serial: 77, isCA: true });
  return authority;
}

export async function certify(
  spki: pkijs.PublicKeyInfo,
  request: Partial<CertificateRequest> = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const issuer = request.issuer ?? (await getAuthority());
  const own = { subject: [['CN', 'Alice']] as [string, string][], serial: ++lastSerial };
  const certificate = unsignedCertificate({ ...own, ...request, issuer });
  certificate.subjectPublicKeyInfo = spki;
  await certificate.sign(issuer.keys.privateKey, 'SHA-256', engine);
  return toDer(certificate);
}

/** Writes the object as the program's own import does. */
export function store(token: BaseToken, der: Uint8Array<ArrayBuffer>, keyId = 'c0ffee'): TokenObject {
  const { serialNumber, subject } = pkijs.Certificate.fromBER(der);
  return token.crypto!.session.create({
    class: ObjectClass.CERTIFICATE,
    certType: CKC.X_509,
    private: false,
    token: true,
    id: Buffer.from(keyId, 'hex'),
    label: 'CERTIFICATE',
    serial: new Uint8Array(serialNumber.valueBlock.valueHexView),
    subject: new Uint8Array(subject.toSchema().toBER()),
    value: der,
  });
}

/** A key pair with its certificate on the token. The user stays logged in. */
export async function makeCertified(
  token: BaseToken,
  keyType: KeyTypeStr = KeyTypeStr.ECDSA,
  keySize = '256',
  keyId = 'c0ffee',
  extra: AttributeTemplate = {},
): Promise<KeyPair & { der: Uint8Array<ArrayBuffer>; object: TokenObject }> {
  const keys = await makeKeys(token, keyType, keySize, keyId, extra);
  const der = await certify(keys.spki);
  return { ...keys, der, object: store(token, der, keyId) };
}
