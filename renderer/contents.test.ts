/*
 * Opens one scripted window for the whole run and checks pages in it against scripted replies. A
 * test puts its replies into `window.answers`, goes to an address of the window, and then compares
 * the texts that a selector finds. The window and its answers are shared: what one test sets stays
 * for those after it, so a test sets each answer it relies on before it navigates.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { openScriptedWindow, type ScriptedWindow, soon } from '../testbed/harness/scripted-bridge';

const running = {
  index: 2,
  name: 'TokenMgmtService',
  type: 'Service',
  status: 'ACTIVE',
  error: '',
  startedAt: '2027-01-01T10:20:30',
};
/**
 * Its index and its name would both come second in ascending order. The tests list it first in the
 * reply and expect it first on the page, so a page that began to sort its rows would fail.
 */
const stopped = { ...running, index: 9, name: 'UpdateService', status: 'INACTIVE' };
const policy = {
  id: 'policy-1',
  name: 'Everybody',
  version: '3',
  valid: true,
  accountId: 'example',
  autoUpdate: false,
  createdAt: '2026-01-05',
  updatedAt: '2026-02-06',
};

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow();
  ({ page } = window);
});
// When opening has failed, `window` is still undefined, and the optional call keeps a second error
// from covering the first.
afterAll(() => window?.close());

// The texts of a row are its cells run together: "UpdateService", "Service", "01/01/2027,
// 10:20:30" and "Inactive" become one string.
it.each([
  {
    path: '/services',
    answers: { service: { services: [stopped, running] } },
    heading: 'Services',
    content: '.tableRow',
    texts: [
      'UpdateServiceService01/01/2027, 10:20:30Inactive',
      'TokenMgmtServiceService01/01/2027, 10:20:30Active',
    ],
  },
  {
    path: '/client-policy',
    answers: { clientPolicy: { clientPolicies: [policy, { ...policy, id: 'policy-2' }] } },
    heading: 'Client policy',
    content: 'main dd',
    texts: ['policy-1', 'Everybody', '3', 'true', 'example', 'false', '2026-01-05', '2026-02-06'],
  },
  {
    path: '/user',
    answers: { 'cert-profile': {} },
    heading: 'User',
    press: 'User information',
    content: 'main th',
    texts: ['Id', 'Name', 'Email'],
  },
])('$path shows what the main process tells', async ({ path, answers, heading, press, content, texts }) => {
  // Has to happen before the page opens, since the page may ask as soon as it is drawn.
  Object.assign(window.answers, answers);
  await page.goto(window.origin + path);
  await window.expectTexts('h1', heading);
  if (press) await page.locator(`main ::-p-text(${press})`).click();
  await window.expectTexts(content, ...texts);
});

it('/services shows the details of one', async () => {
  window.answers.service = { services: [stopped, running] };
  await page.goto(`${window.origin}/services`);
  await page.locator('.tableRow ::-p-text(TokenMgmtService)').hover();
  // The button is sought in the row under the pointer, so the hover has to come first. Without it
  // the selector matches no row.
  await page.locator('.tableRow:hover .kit-actions button').click();
  await page.locator('.kit-menu ::-p-text(Details)').click();
  // The details give status and start as the reply has them, "ACTIVE" and "2027-01-01T10:20:30",
  // where the table row shows "Active" and a formatted date.
  await window.expectTexts(
    '.hkw-modal dd',
    ...['2', 'TokenMgmtService', 'Service', 'ACTIVE', 'False', '2027-01-01T10:20:30'],
  );
});

describe('the window with the terms', () => {
  it.each([
    {
      type: 'auto-renew',
      texts: ['Your certificate is about to expire.', /^To proceed/, /^See Halvern terms/],
    },
    // The enrollment form has asked for it.
    { type: '', texts: [/^To proceed/, /^See Halvern terms/] },
  ])('says why it came up by itself, if it did: $type', async ({ type, texts }) => {
    await page.goto(`${window.origin}/?target=termsAndConditions&type=${type}`);
    await window.expectTexts('h1', 'Acceptance of terms and conditions');
    await window.expectTexts('p', ...texts.map((text) => expect.stringMatching(text)));
  });

  it.each([
    { button: 'Accept', tncAccepted: true },
    { button: 'Decline', tncAccepted: false },
  ])('tells the main process of "$button"', async ({ button, tncAccepted }) => {
    window.answers['Tnc AcceptDecline'] = {};
    await page.goto(`${window.origin}/?target=termsAndConditions`);
    // Drops what was recorded before the click, including the request of the row before, so that
    // exactly one may be found below.
    window.requests.length = 0;
    await page.locator(`::-p-aria([name="${button}"][role="button"])`).click();
    await soon(() => expect(window.asked('Tnc AcceptDecline')).toHaveLength(1));
    expect(window.asked('Tnc AcceptDecline')[0]!.parameter).toMatchObject({ tncAccepted });
  });
});
