/*
 * Checks the devices page in a browser with scripted answers: first with two registrations, then
 * with a request that fails. Both tests use the same window, and each loads the page anew.
 */
import { afterAll, beforeAll, it } from 'vitest';
import { exampleCertificates } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow } from '../../../testbed/harness/scripted-bridge';

/**
 * Skips the second example. The two devices get different certificates, so that the serial number
 * in the modal tells whose was opened.
 */
const [cert, , otherCert] = exampleCertificates;
const oauth2setting = { clientId: 'keyward', issuer: 'https://id.example' };
/**
 * Only the first device has a sign-in setting, which is why the test looks at that tab before it
 * switches to the other.
 */
const deviceSettings = [
  { id: 'laptop', hostURL: 'https://a.example', valid: true, cert, authSetting: { id: 's1', oauth2setting } },
  { id: 'desk', hostURL: 'https://b.example', valid: true, cert: otherCert },
];

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({ answers: { deviceSetting: { deviceSettings, tokenId: 'HVSWKS-1' } } });
  ({ page } = window);
});
afterAll(() => window?.close());

it('shows one registration at a time with its certificate and its sign-in', async () => {
  await page.goto(`${window.origin}/devices`);
  await window.expectTexts('main dd', 'laptop', '', 'https://a.example', 'true', '', '');
  await page.locator('[role=tab] ::-p-text(Auth Setting)').click();
  await page.locator('main dd ::-p-text(https://id.example)').wait();

  await page.locator('main .dropdown-select button').click();
  await page.locator('.dropdown-select-list ::-p-text(desk)').click();
  // The sign-in tab was opened last, and the address of the device is expected under the basic
  // one.
  await page.locator('[role=tab] ::-p-text(Basic)').click();
  await page.locator('main dd ::-p-text(https://b.example)').wait();
  await page.locator('main ::-p-text(Show certificate)').click();
  await page.locator(`.hkw-modal ::-p-text(${otherCert!.serial})`).wait();
});

it('says that there is none when the program refuses', async () => {
  // Replaces the answer for the rest of the run, so a test that needs the registrations has to
  // come before this one.
  window.answers.deviceSetting = () => {
    throw new Error('Not registered');
  };
  await page.goto(`${window.origin}/devices`);
  await window.expectTexts('.toast', 'Caught exception: Not registered');
  await window.expectTexts('main p', 'No device setting found');
});
