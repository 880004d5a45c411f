import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { makeToken, PIN, softHsm, softwareLibrary, typePins } from '../../../testbed/harness/tokens';
import type { BaseToken } from '../base-token';
import { watchLog } from '../log.fixture';
import { type CertifiedKey, makeCertifiedKey, makeYubiKey, openssl, writeFile } from './keys.fixture';

const PLAIN = Buffer.from('the key of a bundle');
const datab64 = PLAIN.toString('base64');
const succeeded = { success: true, error: '', datab64 };
const failed = (error: string) => ({ success: false, error, datab64: '' });

const lines = watchLog();
beforeEach(() => {
  typePins(PIN);
});
afterEach(() => {
  const text = lines.join('\n');
  for (const secret of [PIN, datab64, PLAIN.toString(), PLAIN.toString('hex')])
    expect(text).not.toContain(secret);
});

const oaep = (hash: string) => ['rsa_padding_mode:oaep', `rsa_oaep_md:${hash}`, `rsa_mgf1_md:${hash}`];

describe.each([
  {
    name: 'the software key store',
    load: () => softwareLibrary(),
    hashes: ['SHA1', 'sha256', 'SHA384', 'SHA512'],
  },
  { name: 'SoftHSM', load: softHsm, hashes: ['SHA1'] },
])('On a token of $name', ({ load, hashes }) => {
  let token: BaseToken;
  let key: CertifiedKey;

  beforeAll(async () => {
    token = await makeToken(load());
    key = await makeCertifiedKey(token, KeyTypeStr.RSA, '2048');
  });
  afterAll(() => token.module?.finalize());

  it.each([
    { paddingType: 'RSAES-PKCS1-v1_5', hashAlgo: '', options: ['rsa_padding_mode:pkcs1'] },
    ...hashes.map((hashAlgo) => ({ paddingType: 'RSAES-OAEP', hashAlgo, options: oaep(hashAlgo) })),
  ])('reads what openssl and the token itself encrypt with $paddingType $hashAlgo', async (scheme) => {
    const { paddingType, hashAlgo, options } = scheme;
    const parameters = options.flatMap((option) => ['-pkeyopt', option]);
    const files = ['-inkey', key.publicKey, '-in', writeFile(PLAIN)];
    const foreign = openssl('pkeyutl', '-encrypt', '-pubin', ...files, ...parameters).toString('base64');
    expect(await token.decrypt({ certId: key.certId, paddingType, hashAlgo, datab64: foreign })).toEqual(
      succeeded,
    );

    const own = await token.encrypt({ certId: key.certId, paddingType, hashAlgo, datab64 });
    expect(own).toMatchObject({ success: true, error: '' });
    expect(Buffer.from(own.datab64, 'base64')).toHaveLength(256);
    expect(await token.decrypt({ certId: key.certId, paddingType, hashAlgo, datab64: own.datab64 })).toEqual(
      succeeded,
    );
  });

  it('works after requests that broke off', async () => {
    await token.logout();
    typePins('wrong');
    const scheme = { certId: key.certId, paddingType: 'RSAES-PKCS1-v1_5', hashAlgo: '' };
    const { datab64: secret } = await token.encrypt({ ...scheme, datab64 });
    expect(await token.decrypt({ ...scheme, datab64: secret })).toEqual(
      failed('User canceled the login operation.'),
    );
    typePins(PIN);
    const noData = undefined as unknown as string;
    expect((await token.encrypt({ ...scheme, datab64: noData })).success).toBe(false);
    expect((await token.decrypt({ ...scheme, datab64: noData })).success).toBe(false);
    expect((await token.decrypt({ ...scheme, datab64 })).success).toBe(false);
    const tooLong = Buffer.alloc(250).toString('base64');
    expect((await token.encrypt({ ...scheme, datab64: tooLong })).success).toBe(false);
    expect((await token.encrypt({ ...scheme, datab64 })).success).toBe(true);
    expect(await token.decrypt({ ...scheme, datab64: secret })).toEqual(succeeded);
  });
});

it('refuses what it cannot do, before it asks for a PIN where the request itself is wrong', async () => {
  const token = await makeToken();
  const { certId } = await makeCertifiedKey(token, KeyTypeStr.RSA, '2048');
  const request = { certId, paddingType: 'RSAES-OAEP', hashAlgo: 'SHA224', datab64 };
  const asked = typePins(PIN);
  for (const method of ['encrypt', 'decrypt'] as const) {
    await expect(token[method]({ ...request, hashAlgo: '' })).rejects.toThrow(
      'Hash algorithm is required for RSAES-OAEP',
    );
    const unknown = failed('Certificate does not exist on token.');
    expect(await token[method]({ ...request, certId: 'x509-01-ff' })).toEqual(unknown);
  }
  expect(asked.userTypes).toEqual([]);
  expect(await token.encrypt(request)).toEqual(failed(':Failed to create encipher object'));
  expect(await token.decrypt(request)).toEqual(failed(':Failed to create decipher object'));
  token.release();
  expect(await token.encrypt(request)).toEqual(failed('Failed to find crypto'));
});

it('decrypts with the signature slot of a YubiKey only after the PIN', async () => {
  const token = await makeYubiKey();
  const { certId } = await makeCertifiedKey(token, KeyTypeStr.RSA, '2048', '02');
  await token.login(UserType.USER, PIN);
  const scheme = { certId, paddingType: 'RSAES-OAEP', hashAlgo: 'SHA256' };
  const { datab64: secret } = await token.encrypt({ ...scheme, datab64 });
  typePins('wrong');
  const request = { ...scheme, datab64: secret };
  expect(await token.decrypt(request)).toEqual(failed('User canceled the login operation.'));
  const asked = typePins(PIN);
  expect(await token.decrypt(request)).toEqual(succeeded);
  expect(asked.userTypes).toEqual([UserType.CONTEXT_SPECIFIC]);
});
