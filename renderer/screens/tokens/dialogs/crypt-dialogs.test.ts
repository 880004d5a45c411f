import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { CertificateRecord } from '../../../../common/certificate';
import { KeyTypeStr } from '../../../../common/enums';
import { exampleCertificates, exampleTokens } from '../../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../../testbed/harness/scripted-bridge';

const [alice] = exampleCertificates as [CertificateRecord];

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({ folder: 'screens/tokens/dialogs/fixture' });
  ({ page } = window);
});
afterAll(() => window?.close());
beforeEach(() => {
  window.requests.length = 0;
  window.answers.decrypt = { datab64: Buffer.from('Grüße', 'latin1').toString('base64') };
});

async function open(cert: Partial<CertificateRecord> = {}): Promise<void> {
  const [token] = exampleTokens;
  window.answers.certificate = { certificates: [{ ...alice, ...cert }] };
  await page.goto(`${window.origin}/tokens/${token!.path}/${token!.id}`);
  await page.locator('#decrypt').click();
  await page.waitForSelector('.hkw-modal');
}
const submit = () => page.locator('.hkw-modal [type=submit]').click();
const expectClosed = () => soon(async () => expect(await page.$('.hkw-modal')).toBeNull());

it('decrypts as chosen, shows the text and copies it on the way out', async () => {
  await open();
  await page.locator('.hkw-modal textarea').fill('AAEC');
  await page.locator('.hkw-modal label ::-p-text(RSAES-OAEP)').click();
  await page.locator('.hkw-modal label ::-p-text(SHA512)').click();
  await submit();
  await window.expectTexts('.toast', 'DecryptDecryption done');
  expect(window.asked('decrypt')).toMatchObject([
    { parameter: { certId: alice.id, paddingType: 'RSAES-OAEP', hashAlgo: 'SHA512', datab64: 'AAEC' } },
  ]);
  await window.expectTexts('.hkw-modal [type=submit]', 'Copy');
  await submit();
  await expectClosed();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Grüße');
});

it('says why nothing was decrypted', async () => {
  window.answers.decrypt = () => {
    throw new Error('CKR_ENCRYPTED_DATA_INVALID');
  };
  await open();
  await page.locator('.hkw-modal textarea').fill('AAEC');
  await submit();
  await window.expectTexts('.toast', 'DecryptFailed to decrypt data with error: CKR_ENCRYPTED_DATA_INVALID');
  await expectClosed();
});

it('sends nothing for a key that only signs', async () => {
  await open({ keyType: KeyTypeStr.ECDSA });
  expect(await page.$('.hkw-modal ::-p-text(RSAES-OAEP)')).toBeNull();
  await page.locator('.hkw-modal textarea').fill('AAEC');
  await submit();
  await window.expectTexts('.toast', 'DecryptFailed to decrypt data');
  expect(window.asked('decrypt')).toEqual([]);
});
