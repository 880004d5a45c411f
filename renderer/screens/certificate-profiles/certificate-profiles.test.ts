import { afterAll, beforeAll, expect, it } from 'vitest';
import { exampleCertificates, exampleTokens } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';
import { exampleProfiles } from '../../../testbed/world/example/profiles';

const [profile] = exampleProfiles([]);
const hkwCert = { ...exampleCertificates[0]!, tokenId: exampleTokens[0]!.id };
const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();

const issued = {
  id: 'c1',
  serialNumber: 'AB12',
  subjectMap: { CN: ['Mara', 'M.'] },
  status: 'VALID',
  notBefore: inDays(-300),
  notAfter: inDays(10),
};
const onDevice = { ...issued, hkwCert };
const recovery = { hkwRecover: { enable: true, auto: false } };

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({ answers: { keystore: { keystores: [] } } });
  ({ page } = window);
});
afterAll(() => window?.close());

it.each([
  { name: 'a certificate that ends soon', certs: [onDevice], status: 'Renewable', own: ['Renewable'] },
  {
    name: 'one that ends after the window',
    certs: [onDevice],
    policy: { renewalWindowDays: 5 },
    status: 'No action',
    own: ['No action'],
  },
  {
    name: 'one that was renewed',
    certs: [{ ...onDevice, isRenewed: true }],
    status: 'No action',
    own: ['No action'],
  },
  {
    name: 'one here and one elsewhere, with recovery',
    certs: [onDevice, { ...issued, id: 'c2', needResume: true }],
    policy: recovery,
    status: 'Renewable, Recoverable',
    own: ['Renewable', 'Recoverable'],
  },
  {
    name: 'one that waits, though keys are escrowed',
    certs: [{ ...issued, needResume: true }],
    policy: { keyEscrowed: true },
    status: 'No action',
    own: ['Resumable'],
  },
  {
    name: 'one that waits for import',
    certs: [{ ...issued, needResume: true }],
    isForImport: true,
    status: 'No action',
    own: ['No action'],
  },
])('says what can be done about $name', async ({ certs, policy, isForImport, status, own }) => {
  const certProfile = {
    ...profile!,
    isForImport,
    policy: { ...profile!.policy, ...policy },
    hksCerts: certs,
  };
  window.answers.certProfile = { certProfile, certProfiles: [certProfile] };
  await page.goto(`${window.origin}/certificate-profiles`);
  await window.expectTexts('.tableRow .kit-tag', status);
  const cutOff = await page.$$eval('.kit-table-content', (cells) =>
    cells.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth).map((cell) => cell.textContent),
  );
  expect(cutOff).toEqual([]);
  await page.locator('.tableRow a').click();
  await window.expectTexts('.tableRow .kit-tag', ...own);
});

it('names the token of each certificate and leads to it', async () => {
  const certProfile = { ...profile!, hksCerts: [onDevice, { ...issued, id: 'c2' }] };
  window.answers.certProfile = { certProfile };
  await page.goto(`${window.origin}/certificate-profiles/issued-certificates/${profile!.id}`);
  await page.waitForSelector('.tableRow');
  await window.expectTexts('[data-column=tokenLabel] .wrapped-cell', 'Does not exist on device');
  await page.locator('.tableRow .kit-text-button').click();
  await window.expectTexts('h1', exampleTokens[0]!.tokenInfo.label);
});

it('shows a certificate of a profile that says nothing of a format', async () => {
  const { id, name, version } = profile!;
  const certProfile = { id, name, version, isForImport: true, policy: {}, hksCerts: [issued] };
  window.answers.certProfile = { certProfile };
  await page.goto(`${window.origin}/certificate-profiles/issued-certificates/${id}`);
  await (await page.waitForSelector('.tableRow'))!.hover();
  await page.locator('.tableRow [aria-haspopup=menu]').click();
  await page.locator('[role=menuitem]').click();
  await window.expectTexts('.hkw-modal .map-data > div:first-child dd', 'CN="Mara", CN="M."');
});

it('shows all profiles when some hold what nobody expects, and the details of each', async () => {
  const odd = [
    { name: {} },
    { instructions: 5, x509: { signature: { name: 5 }, extensions: [{ alias: 'KU', value: 'x' }] } },
    {
      instructions: [{ instructionFileName: {} }],
      policy: { renewalWindowDays: {}, allowedUserGroups: ['x'], deleteInactiveCerts: { enable: true } },
    },
  ].map((members, position) => ({ ...profile!, name: `Odd ${position}`, ...members, id: `odd-${position}` }));
  window.answers.certProfile = { certProfiles: [...odd, profile!] };
  await page.goto(`${window.origin}/certificate-profiles`);
  const names = ['[object Object]', 'Odd 1', 'Odd 2', profile!.name];
  await window.expectTexts('.tableRow [data-column=name]', ...names);
  for (const [row, name] of names.entries()) {
    await (await page.$$('.tableRow'))[row]!.hover();
    await (await page.$$('.tableRow [aria-haspopup=menu]'))[row]!.click();
    await page.locator('[role=menuitem]').click();
    await window.expectTexts('.hkw-modal .map-data:first-of-type > div:first-child dd', name);
    await page.reload();
    await page.waitForSelector('.tableRow');
  }
});

it('leaves the keyboard at the button that brings the profiles anew', async () => {
  window.answers.certProfile = { certProfiles: [profile] };
  await page.goto(`${window.origin}/certificate-profiles`);
  await page.waitForSelector('.profiles-sync button');
  await page.focus('.profiles-sync button');
  await page.keyboard.press('Enter');
  await window.expectTexts('.toast', 'Profiles synced');
  await page.waitForSelector('.profiles-sync button:focus');
});

it('leaves for the dashboard when the web service no longer knows this computer', async () => {
  window.answers.certProfile = { success: false, error: 'Sign in again', errorCode: 'UnauthorizedError' };
  await page.goto(`${window.origin}/certificate-profiles`);
  await window.expectTexts('.toast', 'Sign in again');
  await window.expectTexts('h1', 'Dashboard');
});

it('stays where the user has gone when the web service says so late', async () => {
  let answer = (_: object) => {};
  window.answers.certProfile = () =>
    new Promise<object>((resolve) => {
      answer = resolve;
    });
  window.requests.length = 0;
  await page.goto(`${window.origin}/certificate-profiles`);
  await soon(() => expect(window.asked('certProfile').length).toBeGreaterThan(0));
  await page.locator('.kit-nav ::-p-text(Tokens)').click();
  await page.locator('.kit-nav ::-p-text(Work card)').click();
  await page.waitForSelector('.table-page');
  answer({ success: false, error: 'Sign in again', errorCode: 'UnauthorizedError' });
  await window.expectTexts('.toast', 'Sign in again');
  await window.expectTexts('h1', 'Work card');
});
