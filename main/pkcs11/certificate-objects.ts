import { CKC, ObjectClass } from '../../platform/cryptoki/constants';
import { objectTypes, TokenObject } from '../../platform/cryptoki/token-object';
import { Logger } from '../core/logger';

const log = Logger.getLogger('CertificateObjects');

export class X509CertificateObject extends TokenObject {}
export class WtlsCertificateObject extends TokenObject {}
export class AttributeCertificateObject extends TokenObject {}

const KINDS: Partial<Record<number, typeof TokenObject>> = {
  [CKC.X_509]: X509CertificateObject,
  [CKC.WTLS]: WtlsCertificateObject,
  [CKC.X_509_ATTR_CERT]: AttributeCertificateObject,
};

/** The certificate object of the kind that its certificate type names. */
function toCertificateObject(object: TokenObject): TokenObject {
  const type = object.getAttribute('certType');
  log.debug(`register():cert.type = ${type}`);
  const Kind = KINDS[type];
  if (Kind) return new Kind(object.handle, object.session);
  const message = `Unknown certificate (CKC_?) type '${type}'`;
  log.error(`register():${message}`);
  throw new Error(message);
}

objectTypes.set(ObjectClass.CERTIFICATE, toCertificateObject);
for (const plain of [ObjectClass.HW_FEATURE, ObjectClass.OTP_KEY]) objectTypes.set(plain, (object) => object);
