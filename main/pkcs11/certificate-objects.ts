import { CKC, ObjectClass } from '../../platform/cryptoki/constants';
import { objectTypes, TokenObject } from '../../platform/cryptoki/token-object';
import { Logger } from '../core/logger';

const log = Logger.getLogger('CertificateObjects');

export class X509CertificateObject extends TokenObject {}
export class WtlsCertificateObject extends TokenObject {}
export class AttributeCertificateObject extends TokenObject {}

/** The certificate object of the kind that its certificate type names. */
function toCertificateObject(object: TokenObject): TokenObject {
  const type = object.getAttribute('certType');
  log.debug(`register():cert.type = ${type}`);
  switch (type) {
    case CKC.X_509:
      return new X509CertificateObject(object.handle, object.session);
    case CKC.WTLS:
      return new WtlsCertificateObject(object.handle, object.session);
    case CKC.X_509_ATTR_CERT:
      return new AttributeCertificateObject(object.handle, object.session);
    default: {
      const message = `Unknown certificate (CKC_?) type '${type}'`;
      log.error(`register():${message}`);
      throw new Error(message);
    }
  }
}

objectTypes.set(ObjectClass.CERTIFICATE, toCertificateObject);
for (const plain of [ObjectClass.HW_FEATURE, ObjectClass.OTP_KEY]) objectTypes.set(plain, (object) => object);
