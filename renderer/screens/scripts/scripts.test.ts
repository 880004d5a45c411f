/*
 * Exercises the dialog that reruns failed scripts, the token page that marks them, and the script
 * runner, against scripted answers in one shared window. Before each test the request log is
 * emptied and three failed runs are set up again. A notice from ActionManager opens the dialog;
 * the tests then pick rows, press Rerun and compare the status tags with the requests that went
 * out.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { exampleCertificates } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

/**
 * The hash ties the certificate to the runs below. Their certId doesn't match it, so they can be
 * found by the hash only.
 */
const certificate = { ...exampleCertificates[0]!, spkiHash: 'ab' };
const { tokenId } = certificate;

/**
 * Without an order a script comes before those that have one: the answer lists third, first,
 * second, and the table must show first, second, third.
 */
const failedRun = (id: string, order?: number, type: unknown = 'custom') => ({
  id: `run-${id}`,
  tokenId,
  certId: 'as it was',
  certSpkiHash: 'ab',
  scriptInfo: { id, name: id, version: '1', extension: 'sh', type, platform: 'mac', body: 'AA==', order },
  options: { timeout: 5 },
  lastSeenError: `${id} failed`,
});

let window: ScriptedWindow;
let page: ScriptedWindow['page'];

beforeAll(async () => {
  window = await openScriptedWindow();
  page = window.page;
});
afterAll(() => window?.close());
// Only these three answers are restored; an answer to postscript stays from test to test until one
// sets its own.
beforeEach(() => {
  window.requests.length = 0;
  Object.assign(window.answers, {
    certificate: { certificates: [certificate] },
    postscripts: [failedRun('third', 3), failedRun('first'), failedRun('second', 2)],
    'TokenCommand GetCertStatus': { data: { status: 'VALID', revocation: [] } },
  });
});

/**
 * The notice is sent only once the navigation is there, as a page still loading could miss it.
 */
async function open(): Promise<void> {
  await page.goto(`${window.origin}/dashboard`);
  await page.waitForSelector('.kit-nav');
  await offerScripts('ab');
  await page.waitForSelector('.hkw-modal .tableRow');
}
const offerScripts = (certSpkiHash: string) =>
  window.tell('ActionManager', {
    type: 'Action',
    actionType: 'RunScriptsAction',
    data: { certSpkiHash, tokenId },
  });
const press = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
const statuses = () => window.textsOf('.hkw-modal .kit-tag');
const banners = () => window.textsOf('.hkw-modal .kit-banner');

describe('the scripts of a certificate', () => {
  it('run one after the other, also past a failure, and only once with success', async () => {
    // Fails for the script in the middle, to show that the third still runs.
    window.answers.postscript = ({ scriptConfig }: { scriptConfig: { id: string } }) =>
      scriptConfig.id === 'second' ? { success: false, error: 'Still no disk' } : {};
    await open();
    expect(await window.textsOf('.hkw-modal .tableRow')).toEqual(
      ['first', 'second', 'third'].map((name) => expect.stringContaining(name)),
    );
    await page.locator('.hkw-modal ::-p-aria([name="Select all rows"][role="checkbox"])').click();
    await press('Rerun');
    await soon(async () => expect(await statuses()).toEqual(['Completed', 'Failed', 'Completed']));
    expect(await page.$$eval('.script-error', (marks) => marks.map((mark) => mark.ariaLabel))).toEqual([
      'Still no disk',
    ]);
    // The requests must carry the certificate's present id, not the certId stored with the run.
    expect(window.asked('postscript').map(({ parameter }) => parameter)).toMatchObject(
      ['first', 'second', 'third'].map((id) => ({
        tokenId,
        certId: certificate.id,
        scriptConfig: { id },
        options: { timeout: 5 },
      })),
    );
    // Selecting all now takes only the one that failed, since the two completed ones may not run
    // again.
    await page.locator('.hkw-modal ::-p-aria([name="Select all rows"][role="checkbox"])').click();
    await soon(async () => expect(await page.$$('.hkw-modal .kit-table-row-selected')).toHaveLength(1));
  });

  it.each([
    { status: 'EXPIRED', text: 'because the certificate has expired', canRun: false },
    { status: 'REVOKED', text: 'because the certificate is invalid', canRun: false },
    { status: 'UNAVAILABLE', text: 'Failed to retrieve the revocation status', canRun: true },
  ])('can be chosen for a certificate that is $status: $canRun', async ({ status, text, canRun }) => {
    window.answers['TokenCommand GetCertStatus'] = { data: { status, revocation: [] } };
    await open();
    await soon(async () => expect((await banners()).at(-1)).toContain(text));
    // Where nothing may run there are no checkboxes at all; a status that can't be retrieved
    // brings a warning but forbids nothing.
    expect((await page.$$('.hkw-modal .kit-table-check')).length > 0).toBe(canRun);
  });

  it('keep their dialog open while they run', async () => {
    // Gets the resolver of the pending answer, so that the test decides when the script ends.
    let finish = (_: object) => {};
    window.answers.postscript = () =>
      new Promise<object>((resolve) => {
        finish = resolve;
      });
    await open();
    await page.locator('.hkw-modal .tableRow [type=checkbox]').click();
    await press('Rerun');
    // The run must be under way before the attempts to close the dialog: by Escape, by the cross
    // and by Enter.
    await soon(() => expect(window.asked('postscript')).toHaveLength(1));
    await page.keyboard.press('Escape');
    await page.$eval('.hkw-modal .ant-modal-close', (cross) => (cross as HTMLElement).click());
    await page.focus('.hkw-modal');
    await page.keyboard.press('Enter');
    // Another notice offers other scripts.
    const run = { ...failedRun('later'), certSpkiHash: 'cd' };
    Object.assign(window.answers, {
      postscripts: [run],
      certificate: { certificates: [{ ...certificate, spkiHash: 'cd' }] },
    });
    // This offer must wait: its script may show only after the dialog of the running one has been
    // closed.
    await offerScripts('cd');
    // As long as a dialog takes to go.
    await new Promise((done) => setTimeout(done, 600));
    finish({});
    // Still the first three scripts, of which only the checked first row has run.
    await soon(async () => expect(await statuses()).toEqual(['Completed', 'Failed', 'Failed']));
    await page.keyboard.press('Escape');
    await soon(async () =>
      expect(await window.textsOf('.hkw-modal .tableRow')).toEqual([expect.stringContaining('later')]),
    );
  });

  it('stay as they are when the certificate has gone meanwhile', async () => {
    await open();
    // Changed after the dialog is open, so the loss is noticed only on Rerun, and before any
    // script is sent.
    window.answers.certificate = { success: false, error: 'Pulled out' };
    await page.locator('.hkw-modal .tableRow [type=checkbox]').click();
    await press('Rerun');
    await soon(async () =>
      expect(await window.textsOf('.toast')).toEqual([expect.stringContaining('It may have been deleted')]),
    );
    expect(await statuses()).toEqual(['Failed', 'Failed', 'Failed']);
    expect(window.asked('postscript')).toEqual([]);
  });
});

it('are marked on the page of the token, and offered there', async () => {
  const { keyStorePath } = certificate;
  // Taken before the answer is replaced; the timer hands them to resolve after 300 ms.
  const runs = window.answers.postscripts!;
  window.answers.postscripts = () => new Promise<object>((resolve) => setTimeout(resolve, 300, runs));
  await page.goto(`${window.origin}/tokens/${keyStorePath}/${tokenId}`);
  await page.waitForSelector('main .tableRow');
  // At once: the table isn't drawn a second time under the user's hands.
  expect(await window.textsOf('main .kit-tag')).toEqual(['Failed']);
  expect(await window.textsOf('main .kit-banner strong')).toContain('Some post-processing events failed');
  await page.locator('main .tableRow').hover();
  await page.locator('main .tableRow [aria-haspopup="menu"]').click();
  await page.locator('.kit-menu ::-p-text(Rerun failed action or script)').click();
  await soon(async () => expect(await statuses()).toEqual(['Failed', 'Failed', 'Failed']));
  // With no failed runs left, closing the dialog must also remove the mark from the table.
  window.answers.postscripts = [];
  await press('Close');
  await soon(async () => expect(await window.textsOf('main .kit-tag')).toEqual([]));
  // The keyboard is where it was.
  await page.waitForSelector('main .tableRow [aria-haspopup="menu"]:focus');
});

it('runs a typed script for a certificate, as one argument whatever is typed', async () => {
  window.answers.postscript = {};
  await page.goto(`${window.origin}/script-runner`);
  // The button is enabled only once the certificates have arrived.
  await page.locator('h1 + .dropdown-select button:enabled').click();
  await page.locator('.dropdown-select-list .ant-dropdown-menu-item').click();
  await press('Run Script');
  await soon(async () =>
    expect(await window.textsOf('.toast')).toEqual([expect.stringContaining('Script body cannot be empty')]),
  );
  await page.locator('#script-args').fill('two words');
  await page.locator('.script-body textarea').fill('Write-Output "Grüße"');
  await press('Run Script');
  // One request in all, so the attempt with the empty body sent none.
  await soon(() => expect(window.asked('postscript')).toHaveLength(1));
  expect(window.asked('postscript')[0]!.parameter).toMatchObject({
    tokenId,
    certId: certificate.id,
    scriptConfig: {
      type: 'custom',
      platform: 'mac',
      extension: 'ps1',
      args: ['two words'],
      body: Buffer.from('\uFEFFWrite-Output "Grüße"').toString('base64'),
    },
    options: { timeout: 30_000 },
  });
});
