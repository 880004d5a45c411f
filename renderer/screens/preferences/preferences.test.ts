/*
 * Opens the preferences page on a configuration with two planted secrets and checks what is shown,
 * exported and fetched, and that a focused field isn't hidden by the top bar. The window is
 * shared, so a toast is closed before the next one is expected.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { exampleConfiguration } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  // A copy, since the shared example also serves as the expected value below and must not take on
  // the secrets.
  const config = structuredClone(exampleConfiguration);
  config.keystores[0]!.pin = 'pin-4711';
  config.setting.proxySettings.authInfo.password = 'proxy-4711';
  window = await openScriptedWindow({ path: '/preferences', answers: { 'Config Get': { data: config } } });
  ({ page } = window);
});
afterAll(() => window?.close());

const shownFor = (key: string) =>
  page
    .locator(`input[aria-label="${key}"]`)
    .map((field) => (field as HTMLInputElement).value)
    .wait();

it('shows all settings but no secret', async () => {
  expect(await shownFor('setting.diagnosis')).toBe(String(exampleConfiguration.setting.diagnosis));
  expect(await shownFor('keystores.0.id')).toBe('HVSWKS');
  for (const key of ['setting.proxySettings.authInfo.password', 'keystores.0.pin']) {
    expect(await shownFor(key)).toBe('********');
  }
  // Both secrets contain 4711, so one search over the fields finds either, wherever it might turn
  // up.
  const values = await page.$$eval('input', (fields) => fields.map(({ value }) => value));
  expect(values.join()).not.toContain('4711');
});

it('shows the exported overlay, which a later failure leaves there', async () => {
  const overlay = { setting: { autoUpdate: true } };
  window.answers['Config Export'] = { data: overlay };
  const button = page.locator('.preferences-buttons button');
  await button.click();
  await window.expectTexts('.toast .kit-banner-text', 'Export extra-conf.json success');
  await page.locator('.toast button').click();
  // This failure must reach the toast without emptying the text field, which still holds the first
  // export.
  window.answers['Config Export'] = { success: false, error: 'no disk' };
  await button.click();
  await window.expectTexts('.toast .kit-banner-text', 'no disk');
  await page.locator('.toast button').click();
  const text = await page.$eval('.preferences textarea', (field) => field.value);
  expect(text).toBe(JSON.stringify(overlay, undefined, 2));
});

it('tells the SID, or why there is none', async () => {
  const sid = 'S-1-5-21-101-202-303-500';
  window.answers['localInfo'] = { info: sid };
  const button = page.locator('.preferences-buttons button:last-child');
  await button.click();
  await window.expectTexts('.toast .kit-banner-text', sid);
  await page.locator('.toast button').click();
  window.answers['localInfo'] = { success: false, error: 'not joined' };
  await button.click();
  await window.expectTexts('.toast .kit-banner-text', 'not joined');
});

it('brings what the keyboard reaches out from under the top bar', async () => {
  const topOfFirst = () => page.$eval('.preferences input', (field) => field.getBoundingClientRect().top);
  const barEnd = await page.$eval('.app-header', (bar) => bar.getBoundingClientRect().bottom);
  // Puts the top of the first field at half the height of the bar: with the field at 200 and the
  // bar ending at 60, it scrolls by 170 and leaves the field at 30.
  await page.evaluate((distance) => scrollBy(0, distance), (await topOfFirst()) - barEnd / 2);
  expect(await topOfFirst()).toBeLessThan(barEnd);
  // Only the focus is moved here, so the scrolling has to come from the page itself.
  await page.focus('.preferences input');
  await soon(async () => expect(await topOfFirst()).toBeGreaterThan(barEnd));
});
