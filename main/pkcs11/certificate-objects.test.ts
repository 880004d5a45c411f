import { expect, it } from 'vitest';
import { CKA, CKC, ObjectClass } from '../../platform/cryptoki/constants';
import { toHandle } from '../../platform/cryptoki/handle';
import { Session } from '../../platform/cryptoki/session';
import { ulongBytes } from '../../platform/cryptoki/structures';
import { PrivateKeyObject, TokenObject } from '../../platform/cryptoki/token-object';
import type { Cryptoki } from '../../platform/cryptoki/types';
import {
  AttributeCertificateObject,
  WtlsCertificateObject,
  X509CertificateObject,
} from './certificate-objects';

/** An object whose library answers nothing but its class and certificate type. */
function makeObject(objectClass: number, certType = 0): TokenObject {
  const lib = {
    C_GetAttributeValue: (_session, _object, types) =>
      types.map((type) => ({ type, value: ulongBytes(type === CKA.CLASS ? objectClass : certType, 8) })),
  } as Partial<Cryptoki> as Cryptoki;
  return new TokenObject(toHandle(7), new Session(toHandle(1), undefined, lib));
}

it.each([
  { object: makeObject(ObjectClass.CERTIFICATE, CKC.X_509), type: X509CertificateObject },
  { object: makeObject(ObjectClass.CERTIFICATE, CKC.WTLS), type: WtlsCertificateObject },
  { object: makeObject(ObjectClass.CERTIFICATE, CKC.X_509_ATTR_CERT), type: AttributeCertificateObject },
  { object: makeObject(ObjectClass.PRIVATE_KEY), type: PrivateKeyObject },
  { object: makeObject(ObjectClass.OTP_KEY), type: TokenObject },
])('makes a $type.name of an object of that kind', ({ object, type }) => {
  const typed = object.toTyped();
  expect(typed.constructor).toBe(type);
  expect(typed.handle).toEqual(object.handle);
});

it.each([
  {
    object: makeObject(ObjectClass.CERTIFICATE, 0x80000001),
    error: "Unknown certificate (CKC_?) type '2147483649'",
  },
  { object: makeObject(0x80000001), error: "Unsupported object class '2147483649'" },
])('refuses an object of a kind it does not know: $error', ({ object, error }) => {
  expect(() => object.toTyped()).toThrow(error);
});
