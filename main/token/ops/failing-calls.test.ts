import { X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { beforeEach, expect, it } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import { CKR } from '../../../platform/cryptoki/constants';
import { PIN, SO_PIN, typePins } from '../../../testbed/harness/tokens';
import { Certificate } from '../../pki/certificate';
import { toPem } from '../../pki/pem';
import type { BaseToken } from '../base-token';
import { certify, makeKeys } from './certificates.fixture';
import { type Contents, findHarm, NEW_PIN, type Operation } from './failing-calls.fixture';
import { makeKeyFiles, PASSWORD, renew, writePkcs12 } from './import.fixture';

beforeEach(() => {
  typePins(PIN);
});

const thumbprint = (pem: string) => new X509Certificate(pem).fingerprint256.replaceAll(':', '').toLowerCase();

const [ec, rsa, other] = [makeKeyFiles(), makeKeyFiles('rsa:2048'), makeKeyFiles()].map((files) => ({
  ...files,
  file: writePkcs12(files),
  thumbprint: thumbprint(readFileSync(files.certificate, 'utf8')),
}));
const renewedFile = writePkcs12(renew(ec!));
const authority = readFileSync(makeKeyFiles('P-256', 'Authority', true).certificate, 'utf8');

const importFile =
  (file: string, extractable = false, overwriteExisting = false) =>
  (token: BaseToken) =>
    token.importCert({
      format: 'PKCS12',
      datab64: file,
      passwd: PASSWORD,
      extractable,
      options: { overwriteExisting },
    });

/** Never "success" without the new one in place. */
const signs =
  (wanted: string) =>
  ({ signing }: Contents, { success }: Result): string | false =>
    success && !signing.includes(wanted) && 'success, and the new key is not in';

/** The certificate for a key that waits for it on the card. */
let issued = Buffer.alloc(0);

const OPERATIONS: Operation[] = [
  { name: 'an import', card: 'store', run: importFile(ec!.file), check: signs(ec!.thumbprint) },
  {
    name: 'an import into a device',
    card: 'device',
    run: importFile(rsa!.file),
    check: signs(rsa!.thumbprint),
  },
  {
    name: 'an import of what is there',
    card: 'device',
    prepare: importFile(ec!.file),
    run: importFile(ec!.file),
    check: signs(ec!.thumbprint),
  },
  {
    name: 'an import that makes the key exportable',
    card: 'store',
    prepare: importFile(ec!.file),
    run: importFile(ec!.file, true),
    check: signs(ec!.thumbprint),
  },
  {
    name: 'an import over the old key, which ends a recovery',
    card: 'device',
    prepare: importFile(ec!.file),
    run: importFile(ec!.file, false, true),
    check: signs(ec!.thumbprint),
  },
  {
    name: 'an import over an old RSA key',
    card: 'store',
    prepare: importFile(rsa!.file),
    run: importFile(rsa!.file, false, true),
    check: signs(rsa!.thumbprint),
  },
  {
    name: 'an import beside a certificate without key',
    card: 'device',
    prepare: (token) =>
      token.importCert({
        format: 'X509',
        datab64: readFileSync(ec!.certificate, 'base64'),
      }),
    run: importFile(ec!.file),
    check: signs(ec!.thumbprint),
  },
  {
    name: "an import into a YubiKey's place that another key has",
    card: 'YubiKey',
    prepare: importFile(other!.file),
    run: importFile(ec!.file),
    ends: [other!.thumbprint],
    check: ({ signing }, { success }, { code }) => {
      if (success) return !signing.includes(ec!.thumbprint) && 'success, and the new key is not in';
      // Pulled out between certificate and key, it still has the old key.
      return code !== CKR.DEVICE_REMOVED && !signing.includes(other!.thumbprint) && 'neither key signs';
    },
  },
  {
    name: 'the import that ends an enrollment or a renewal',
    card: 'device',
    async prepare(token) {
      await token.login(UserType.USER, PIN);
      const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256', 'e0');
      issued = Buffer.from(await certify(spki));
    },
    run: (token) => {
      const file = Buffer.from(toPem(issued.toString('base64')) + authority).toString('base64');
      const { serial } = Certificate.parsePEM(authority);
      return token.importCert({ format: 'X509', datab64: file, importCA: [serial] });
    },
    check: (after, result) =>
      signs(thumbprint(toPem(issued.toString('base64'))))(after, result) ||
      (result.success && !after.certificates.includes(thumbprint(authority)) && 'no authority'),
  },
  {
    name: 'the making of a key',
    card: 'device',
    run: (token) =>
      token.generate({
        format: 'PKCS10',
        keyType: 'ECDSA',
        keySize: '256',
        sigAlgo: 'ecdsaWithSha256',
        extractable: false,
        options: { keyId: 'aa' },
      }),
    check: ({ keyIds }, { success }, { code }) =>
      success !== keyIds.includes('aa') && code !== CKR.DEVICE_REMOVED && 'an untrue answer',
  },
  {
    name: 'the deletion of one of two certificates with the same key',
    card: 'device',
    async prepare(token) {
      await importFile(ec!.file)(token);
      await importFile(renewedFile)(token);
    },
    run: (token) => deleteCertificate(token, ec!.thumbprint),
    ends: [ec!.thumbprint],
    check: ({ certificates }, { success }) =>
      success && certificates.includes(ec!.thumbprint) && 'success, and it is still there',
  },
  {
    name: 'the deletion of a certificate with its key',
    card: 'device',
    prepare: importFile(ec!.file),
    run: (token) => deleteCertificate(token, ec!.thumbprint),
    ends: [ec!.thumbprint],
    check: ({ keyIds }, { success }, { code }) =>
      success && code !== CKR.DEVICE_REMOVED && keyIds.length > 1 && 'the key is still there',
  },
  {
    name: 'a change of the PIN',
    card: 'store',
    run: (token) => token.changePIN(PIN, NEW_PIN, UserType.USER),
    check: ({ pin }, { success }) => success !== (pin === NEW_PIN) && 'an untrue answer',
  },
  {
    name: 'a reset of the PIN',
    card: 'device',
    prepare: importFile(ec!.file),
    run: (token) => token.resetPIN(SO_PIN, NEW_PIN, 'Anew'),
    ends: 'all',
    check: ({ pin, keyIds }, { success }) =>
      success !== (pin === NEW_PIN && keyIds.length === 0) && 'an untrue answer',
  },
];

async function deleteCertificate(token: BaseToken, wanted: string): Promise<Result> {
  return token.deleteCert((await token.findCertByThumbprint(wanted))!.id);
}

it.each(OPERATIONS)(
  'no failing call of $name costs a key',
  async (operation) => {
    expect(await findHarm(operation)).toEqual([]);
  },
  600_000,
);
