import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { TokenRecord } from '../../../../common/token';
import { exampleConfiguration, exampleTokens } from '../../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../../testbed/harness/scripted-bridge';

const [softwareToken, , card] = exampleTokens as [TokenRecord, TokenRecord, TokenRecord];
const yubiKey = { ...card, id: 'YUBIKEY-0' };
const yubiKeyWithoutLogin = { ...yubiKey, loginSessionValidity: 0 };
const REQUIRED = 'This field is required';
const VENDOR = 'Refer to your vendor documentation for password guidelines specific to your token.';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
const logged: string[] = [];

beforeAll(async () => {
  window = await openScriptedWindow({ folder: 'screens/tokens/dialogs/fixture' });
  page = window.page;
  page.on('console', (message) => logged.push(message.text()));
});
afterAll(() => window?.close());
beforeEach(() => {
  window.answers['Config Get'] = { data: exampleConfiguration };
});

async function open(dialog: string, token = softwareToken): Promise<void> {
  window.answers.token = { tokens: [token] };
  await page.goto(`${window.origin}/tokens/${token.path}/${token.id}`);
  await show(dialog);
  window.requests.length = 0;
}
async function show(dialog: string): Promise<void> {
  await (await page.waitForSelector(`#${dialog}`))!.click();
  await page.waitForSelector('.hkw-modal');
}
async function type(pins: Record<string, string | undefined>): Promise<void> {
  for (const [id, pin] of Object.entries(pins)) await page.type(`#${id}`, pin ?? '');
}
const submit = () => page.click('.hkw-modal-footer [type=submit]');
const textOf = (selector: string) =>
  page.evaluate((found) => document.querySelector(found)?.textContent, selector);
const pinIn = (id: string) => page.$eval(`#${id}`, (field) => (field as HTMLInputElement).value);
const expectToast = (text: string) => window.expectTexts('.toast', text);
const expectClosed = () =>
  soon(async () => {
    expect(await page.$('.hkw-modal')).toBeNull();
    expect(await textOf('#shown')).toBe('');
  });
const expectIdle = () => soon(async () => expect(await page.$('.hkw-modal-progress > *')).toBeNull());
const reloads = () => page.evaluate(() => globalThis.window.reloads);
const sent = (name: string) => window.asked(name).map(({ parameter }) => parameter);

/** The errors in view, by the label of their field. */
const errors = () =>
  page.$$eval('.hkw-modal .input-status-error', (lines) =>
    Object.fromEntries(
      lines.map((line) => [
        line.closest('.kit-field')!.querySelector('label')!.textContent,
        line.textContent!.trim(),
      ]),
    ),
  );
const expectErrors = (expected: object) => soon(async () => expect(await errors()).toEqual(expected));

describe('changing a PIN', () => {
  it.each([
    {
      name: 'empty fields',
      dialog: 'change',
      pins: { newPIN: '12345' },
      refusals: { 'Current PIN *': REQUIRED, 'Confirm PIN *': REQUIRED },
    },
    {
      name: 'a confirmation that differs',
      dialog: 'change',
      pins: { changePIN: '1234', newPIN: '12345', chkPIN: '12346' },
      refusals: { 'Confirm PIN *': "The 'New PIN' and 'Confirm PIN' does not match." },
    },
    {
      name: 'empty fields for both PINs',
      dialog: 'change-both',
      pins: {},
      refusals: {
        'Current administrator PIN *': REQUIRED,
        'New administrator PIN *': REQUIRED,
        'Current user PIN *': REQUIRED,
        'New user PIN *': REQUIRED,
      },
    },
  ])('refuses $name and starts afresh when opened again', async ({ dialog, pins, refusals }) => {
    await open(dialog);
    await type(pins);
    await submit();
    await expectErrors(refusals);
    expect(window.requests).toEqual([]);

    await page.keyboard.press('Escape');
    await expectClosed();
    await show(dialog);
    expect(await errors()).toEqual({});
    expect(await pinIn('newPIN')).toBe('');
  });

  const changed = 'Pin has been changed';
  const loggedOut = `Change PIN failed, the user logged out. ${VENDOR}`;
  const refused = { success: false, error: 'Current PIN validation failed for user' };
  const broken = () => {
    throw new Error('The window may not ask this');
  };
  it.each([
    { name: 'success', token: softwareToken, answer: {}, message: changed, loads: 0 },
    { name: 'a refusal', token: softwareToken, answer: refused, message: refused.error, loads: 0 },
    {
      name: 'a refusal without words',
      token: card,
      answer: { success: false, error: '' },
      message: 'Failed to change the PIN',
      loads: 0,
    },
    {
      name: 'a broken request',
      token: softwareToken,
      answer: broken,
      message: `The window may not ask this ${VENDOR}`,
      loads: 0,
    },
    {
      name: 'success on a YubiKey, which ends its login',
      token: yubiKey,
      answer: {},
      message: 'The PIN has been modified. Please log in using the updated PIN to execute any operations.',
      loads: 1,
    },
    { name: 'a refusal of a YubiKey', token: yubiKey, answer: refused, message: loggedOut, loads: 1 },
    {
      name: 'a refusal of a YubiKey without login',
      token: yubiKeyWithoutLogin,
      answer: refused,
      message: VENDOR,
      loads: 0,
    },
  ])('closes after $name', async ({ token, answer, message, loads }) => {
    await open('change', token);
    window.answers['TokenCommand ChangePin'] = answer;
    await type({ changePIN: '1234', newPIN: '56789', chkPIN: '56789' });
    await page.keyboard.press('Enter');
    await expectToast(`Change PIN${message}`);
    await expectClosed();
    expect(await reloads()).toBe(loads);
    expect(sent('TokenCommand ChangePin')).toEqual([
      {
        type: 'TokenCommand',
        event: 'ChangePin',
        tokenLabel: token.id,
        tokenId: token.id,
        userType: 'User',
        userOldPin: '1234',
        userNewPin: '56789',
        soUserOldPin: '',
        soUserNewPin: '',
      },
    ]);
  });

  it('changes the administrator PIN and the user PIN together', async () => {
    await open('change-both');
    window.answers['TokenCommand ChangePin'] = {};
    await type({ soPIN: 'so-old', soNewPIN: 'so-new', changePIN: '1234', newPIN: '56789' });
    await submit();
    await expectToast(`Change PIN${changed}`);
    expect(await reloads()).toBe(1);
    expect(sent('TokenCommand ChangePin')).toMatchObject([
      {
        userType: 'UserAndSO',
        soUserOldPin: 'so-old',
        soUserNewPin: 'so-new',
        userOldPin: '1234',
        userNewPin: '56789',
      },
    ]);
  });
});

describe('resetting a PIN', () => {
  const withPinLengths = (minPinLen: number, maxPinLen: number): TokenRecord => ({
    ...softwareToken,
    tokenInfo: { ...softwareToken.tokenInfo, minPinLen, maxPinLen },
  });
  const INVALID = 'Invalid pin length, minimum valid length is 6 and maximum valid length is 8.';

  it('takes a new PIN only in the lengths that the token allows', async () => {
    await open('reset', withPinLengths(6, 8));
    window.answers.resetpin = {};
    expect(await page.$eval('#soPIN', (field) => (field as HTMLInputElement).placeholder)).toBe(
      'Current PIN',
    );
    await submit();
    await expectErrors({ 'Enter the admin token PIN *': REQUIRED, 'User PIN *': REQUIRED });
    await type({ soPIN: 'admin', resetPIN: '12345' });
    await submit();
    await expectErrors({ 'User PIN *': INVALID });
    await type({ resetPIN: '6789' });
    await submit();
    await expectErrors({ 'User PIN *': INVALID });
    expect(window.requests).toEqual([]);

    await page.focus('#resetPIN');
    await page.keyboard.press('Backspace');
    const { token } = window.answers;
    window.answers.token = () => new Promise((resolve) => setTimeout(resolve, 500, token));
    await submit();
    await expectToast('Reset PINPIN reset success');
    await expectClosed();
    // Not in the dialog, which would have closed over it.
    await window.expectTexts('.kit-visually-hidden [role=status]', 'Reset PIN: PIN reset success');
    const { id, tokenInfo } = softwareToken;
    expect(window.requests).toEqual([
      {
        name: 'resetpin',
        parameter: { tokenId: id, sopin: 'admin', pin: '12345678', label: tokenInfo.label, keyAlgo: '' },
      },
      { name: 'token' },
    ]);
    expect(await reloads()).toBe(1);
  });

  it('stays open with its PINs after a failure', async () => {
    await open('reset', card);
    window.answers.resetpin = { success: false, error: 'CKR_PIN_INCORRECT' };
    expect(await page.$eval('#soPIN', (field) => (field as HTMLInputElement).placeholder)).toBe('New PIN');
    await type({ soPIN: 'admin', resetPIN: '123456' });
    await submit();
    await expectToast('Reset PINFailed to reset pin with error "CKR_PIN_INCORRECT"');
    await expectIdle();
    expect([await pinIn('soPIN'), await pinIn('resetPIN')]).toEqual(['admin', '123456']);
    expect(sent('token')).toHaveLength(1);
    expect(await reloads()).toBe(1);
  });

  it('shows the new management key of a YubiKey until the user closes the dialog', async () => {
    window.answers['TokenCommand GetSupportedKeyAlgo'] = { data: ['TDES', 'AES192'] };
    const managementKey = '0123456789ABCDEF'.repeat(3);
    window.answers.resetpin = { managementKey };
    await open('reset', yubiKey);
    expect(await page.$('#soPIN')).toBeNull();
    await type({ resetPIN: '123456' });
    await submit();
    await expectErrors({ 'Management key algorithm *': REQUIRED });

    await page.locator('.dropdown-select button').click();
    await (await page.waitForSelector('::-p-xpath(//li[contains(., "AES192")])'))!.click();
    await soon(async () => expect(await textOf('.dropdown-select button')).toBe('AES192'));
    await submit();
    await soon(async () => expect(await textOf('.kit-copy-value')).toBe(managementKey));
    expect(sent('resetpin')).toMatchObject([{ sopin: '', pin: '123456', keyAlgo: 'AES192' }]);
    await expectIdle();
    expect(await page.$('.hkw-modal [type=submit]')).toBeNull();

    await page.focus('.hkw-modal');
    await page.keyboard.press('Enter');
    await page.click('.kit-copy');
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(managementKey);
    expect(await textOf('.kit-copy-value')).toBe(managementKey);
    await page.click('.hkw-modal-footer button');
    await expectClosed();
    expect(sent('resetpin')).toHaveLength(1);
  });

  it('shows the new management key also when the last step of the reset has failed', async () => {
    window.answers['TokenCommand GetSupportedKeyAlgo'] = { data: ['TDES'] };
    window.answers.resetpin = { success: false, error: 'Not protected.', managementKey: '0123456789ABCDEF' };
    await open('reset', yubiKey);
    await type({ resetPIN: '123456' });
    await page.locator('.dropdown-select button').click();
    await (await page.waitForSelector('::-p-xpath(//li[contains(., "TDES")])'))!.click();
    await submit();
    await soon(async () => expect(await textOf('.kit-copy-value')).toBe('0123456789ABCDEF'));
    expect(await textOf('.hkw-modal')).toContain('Failed to reset pin with error "Not protected."');
  });

  it("can't reset a YubiKey whose algorithms are unknown", async () => {
    window.answers['TokenCommand GetSupportedKeyAlgo'] = { success: false, error: 'Not there' };
    await open('reset', yubiKey);
    await type({ resetPIN: '123456' });
    await submit();
    await expectErrors({ 'Management key algorithm *': REQUIRED });
    expect(await page.$eval('.dropdown-select button', (button) => button.disabled)).toBe(true);
    expect(sent('resetpin')).toEqual([]);
  });
});

describe('initialising a token', () => {
  const newToken: TokenRecord = {
    ...softwareToken,
    status: 'UNINITIALIZED',
    tokenInfo: { ...softwareToken.tokenInfo, minPinLen: 4, maxPinLen: 16 },
  };

  it('refuses PINs of the wrong length, stays open after a failure, and follows the token to its new id', async () => {
    await open('init', newToken);
    await submit();
    await expectErrors({ 'New token administrator password *': REQUIRED, 'New PIN for user *': REQUIRED });
    await type({ initSoPIN: '123', initUserPIN: '1'.repeat(17) });
    await submit();
    await expectErrors({
      'New token administrator password *': 'This field is too short (min = 4)',
      'New PIN for user *': 'This field is too long (max = 16)',
    });
    expect(window.requests).toEqual([]);

    window.answers.initToken = { success: false, error: 'CKR_DEVICE_ERROR' };
    await type({ initSoPIN: '4' });
    await page.focus('#initUserPIN');
    await page.keyboard.press('Backspace');
    await submit();
    await expectToast('Initialize tokenFailed to initialize token with error: CKR_DEVICE_ERROR');
    await expectIdle();
    expect(window.requests.map(({ name }) => name)).toEqual(['initToken']);
    await page.click('.toast button');

    window.answers.initToken = { tokenId: 'HVSWKS-1' };
    window.answers.token = { tokens: [{ ...newToken, id: 'HVSWKS-1', status: 'ACTIVE' }] };
    await submit();
    await expectToast('Initialize tokenToken initialized');
    await expectClosed();
    const { id, path, tokenInfo } = newToken;
    expect(sent('initToken').at(-1)).toEqual({
      tokenId: id,
      sopin: '1234',
      pin: '1'.repeat(16),
      label: tokenInfo.label,
    });
    expect(new URL(page.url()).pathname).toBe(`/tokens/${path}/HVSWKS-1`);
  });
});

describe('deleting a certificate', () => {
  it.each([
    { name: 'success', answer: {}, toast: 'Certificate deleted.', loads: 1 },
    {
      name: 'a failure',
      answer: { success: false, error: 'User canceled' },
      toast: 'Failed to delete the certificate.',
      loads: 0,
    },
  ])('asks first, and closes after $name', async ({ answer, toast, loads }) => {
    await open('delete');
    expect(await textOf('.hkw-modal-body strong')).toBe('Alice Example');
    window.answers.deleteCert = answer;
    await submit();
    await expectToast(toast);
    await expectClosed();
    expect(sent('deleteCert')).toEqual([{ tokenId: 'HVSWKS-0', certId: 'x509-0000000000000005-a11ce001' }]);
    expect(sent('token')).toHaveLength(loads);
    expect(await reloads()).toBe(loads);
  });
});

it('logs no PIN and no management key', () => {
  expect(logged.length).toBeGreaterThan(0);
  expect(logged.filter((line) => /1234|56789|so-old|so-new|admin"|ABCDEF/.test(line))).toEqual([]);
});
