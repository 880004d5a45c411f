/*
 * Drives the settings screen in a browser page whose requests get scripted answers. One window
 * serves all tests; before each, a fresh configuration and the answers that read and replace it
 * are put in place. A test sets the record up, opens the screen, works it by its visible names and
 * then checks the messages, the stored record or the requests that were sent.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { PartialConfiguration, ProxySettings } from '../../../common/configuration';
import { exampleConfiguration } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow();
  ({ page } = window);
});
// The window is undefined if opening it failed, and the closing must not hide that error.
afterAll(() => window?.close());

let config: PartialConfiguration;
beforeEach(() => {
  // A copy, since the tests write into it and the example is shared.
  config = structuredClone(exampleConfiguration);
  // Without this, requests of earlier tests would count in the checks that nothing was sent.
  window.requests.length = 0;
  // As in the program, what was stored is what is read next.
  window.answers['Config Get'] = () => ({ data: config });
  window.answers['Config Update'] = ({ config: sent }: { config: PartialConfiguration }) => {
    config = sent;
    // An answer without a success flag counts as success here; a test that wants a failure says
    // so.
    return {};
  };
});

async function open(proxy: Partial<ProxySettings> = {}): Promise<void> {
  // Written before the page is opened, since the forms read the record as they start.
  Object.assign(config.setting.proxySettings, { source: 'config' }, proxy);
  await page.goto(`${window.origin}/settings`);
  await page.waitForSelector('main form');
}
const press = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
const choose = (name: string) => page.locator(`main label ::-p-text(${name})`).click();
const type = (name: string, text: string) => page.locator(`main input[name="${name}"]`).fill(text);
const typePassword = (text: string) => page.locator('#proxy-password').fill(text);
const canSave = (expected: boolean) =>
  soon(async () =>
    expect(await page.$eval('main [type=submit]', (button) => !(button as HTMLButtonElement).disabled)).toBe(
      expected,
    ),
  );
/**
 * Read at each call, as an update puts another object in the place of config.
 */
const savedProxy = () => config.setting.proxySettings;
async function message(text: string): Promise<void> {
  await window.expectTexts('.toast', text);
  await page.click('.toast button');
}

it('stores a custom proxy with its login, and leaves all other settings as they are by then', async () => {
  await open();
  await canSave(false);
  await choose('Custom');
  await type('server', 'proxy.example');
  await canSave(false);
  await type('port', '8080');
  await choose('Require authentication');
  await canSave(false);
  await type('proxy-user-name', 'kim');
  await typePassword('s3cret');
  await canSave(true);
  // Changed elsewhere while the form was open.
  config.setting.locale = 'fr';
  await press('Save');
  await message('Proxy settings updated successfully.');
  expect(savedProxy()).toMatchObject({
    type: 'custom',
    authInfo: { type: 'basic', userName: 'kim', password: 's3cret' },
    customProxy: { type: 'http', server: 'proxy.example', port: '8080' },
  });
  // The save reads the record again and changes the proxy in it, so the locale set in the meantime
  // survives.
  expect(config.setting.locale).toBe('fr');
  // Saving has cleared the marks of a change, so Save is disabled although the fields are valid.
  await canSave(false);
});

it('says what is wrong with an address, and keeps it while another kind is shown', async () => {
  await open({ type: 'custom' });
  await type('server', '999.1.1.1');
  await type('port', '65536');
  // 65535 is the highest port, so 65536 is just past the range; 999 is too large for a part of an
  // IPv4 address.
  await window.expectTexts('main [role=alert]', 'Invalid server', 'Invalid server port');
  await choose('PAC');
  await type('pacFileURL', 'proxy.pac');
  await window.expectTexts('main [role=alert]', 'Invalid PAC file URL');
  await canSave(false);
  await type('pacFileURL', 'http://a.example/proxy.pac');
  await canSave(true);
  await choose('HTTPS');
  // The errors were kept while the PAC field was shown, and count again now.
  await window.expectTexts('main [role=alert]', 'Invalid server', 'Invalid server port');
  await canSave(false);
});

it('takes a login for the kind of proxy alone that it was made for', async () => {
  const authInfo = { type: 'basic', userName: 'kim', password: 's3cret' } as const;
  await open({ type: 'system', authInfo });
  await soon(async () =>
    expect(await page.$eval('#proxy-password', (field) => (field as HTMLInputElement).value)).toBe('s3cret'),
  );
  // Blanks look like a password until it is saved.
  await typePassword('  ');
  // Save can be pressed, as two blanks aren't empty; the check on saving trims them and stops
  // before a request.
  await press('Save');
  await window.expectTexts('main [role=alert]', 'This field is required');
  expect(window.asked('Config Update')).toEqual([]);
  await choose('Custom');
  await window.expectTexts('main h2', 'Custom proxy');
  // The stored login belongs to the system proxy, so the custom form starts with none and doesn't
  // show the field.
  expect(await page.$('#proxy-password')).toBeNull();
});

it('keeps what was typed when saving fails, and says why', async () => {
  await open({ type: 'custom' });
  await type('server', 'proxy.example');
  await type('port', '1');
  window.answers['Config Update'] = { success: false, error: 'The disk is full' };
  await press('Save');
  await message('Error: The disk is full');
  // A failed save doesn't load the record again, which would have replaced the typed text.
  expect(await page.$eval('input[name=server]', (field) => (field as HTMLInputElement).value)).toBe(
    'proxy.example',
  );
});

it("shows an administrator's proxy for reading only, and still exports it", async () => {
  await open({ type: 'custom', source: 'extra-conf' });
  await soon(async () =>
    expect(await page.$$eval('main input:enabled', (fields) => fields.map(({ id }) => id))).toEqual([]),
  );
  await press('Export proxy settings');
  window.answers['Config Export'] = { success: false };
  await page.locator('.hkw-modal [type=submit]').click();
  await message('Failed to retrieve configuration for export.');
  window.answers['Config Export'] = { data: { setting: {} } };
  await page.locator('.hkw-modal [type=submit]').click();
  await message('Export successful.');
  expect(window.asked('Config Update')).toEqual([]);
});

it('saves no log settings that it could not read', async () => {
  const readConfig = window.answers['Config Get']!;
  window.answers['Config Get'] = { success: false };
  await open();
  await page.locator('[role=tab] ::-p-text(Log)').click();
  await page.waitForSelector('.log-form');
  const before = window.asked('Config Get').length;
  window.answers['Config Get'] = readConfig;
  await press('Save');
  await window.expectTexts('main .dropdown-select button', 'Basic - Info level');
  // The one more read is the load after the click. A save would have read the record once itself,
  // and made it two at least.
  expect(window.asked('Config Get').length).toBe(before + 1);
  expect(window.asked('Config Update')).toEqual([]);
});

it('offers the most talkative log only where it is set', async () => {
  config.logger.format.level = 'silly';
  await open();
  const levels = async () => {
    await page.locator('main .dropdown-select button').click();
    await page.waitForSelector('.dropdown-select-list:not(.ant-dropdown-hidden)');
    return window.textsOf('.dropdown-select-list:not(.ant-dropdown-hidden) [role=menuitem]');
  };
  await page.locator('[role=tab] ::-p-text(Log)').click();
  // The two levels that are always offered, and "silly" because it is stored.
  expect(await levels()).toHaveLength(3);
  await page.locator('.dropdown-select-list ::-p-text(Detailed - Debug level)').click();
  await press('Save');
  await message('Log settings saved successfully.');
  expect(config.logger.format.level).toBe('debug');
  expect(await levels()).toEqual(['Basic - Info level', 'Detailed - Debug level']);
});
