import { afterAll, beforeAll, expect, it } from 'vitest';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({ folder: 'foundation/frame/fixture' });
  page = window.page;
  await page.evaluateOnNewDocument(recordFirstButton);
  await page.evaluateOnNewDocument(stopClock);
});
afterAll(() => window?.close());

const ASKER = 'https://keyward.example.a-long-name.example:8443';

/** Runs in the page. Later the button can be pressed. */
function recordFirstButton(): void {
  new MutationObserver(() => {
    const button = document.querySelector<HTMLButtonElement>('.window-buttons button');
    if (button) document.documentElement.dataset.first ??= String(button.disabled);
  }).observe(document, { childList: true, subtree: true });
}

/** Runs in the page. Only the test lets time pass between two keys, however busy the machine is. */
function stopClock(): void {
  performance.now = () => Number(document.documentElement.dataset.passedMs ?? 0);
}
const pause = (ms = 1_500) =>
  page.$eval(
    'html',
    ({ dataset }, passed) => {
      dataset.passedMs = String(performance.now() + passed);
    },
    ms,
  );

async function open(query: Record<string, string> = {}): Promise<void> {
  const common = { target: 'question', locale: 'en', wish: 'export-key', subject: 'CN=Ann', asker: ASKER };
  await page.goto(`${window.origin}/?${new URLSearchParams({ ...common, ...query })}`);
  await page.waitForSelector('.small-window');
  window.requests.length = 0;
}
const answers = () => window.requests.map(({ name, parameter }) => [name, parameter]);

it('names who asks for what, and takes a yes only from its button, after a moment', async () => {
  await open();
  expect(await window.textsOf('dt, dd')).toEqual([
    ...['Asked by', ASKER],
    ...['Request', 'Export a private key. Whoever has it can sign and decrypt in your name.'],
    ...['Concerns', 'CN=Ann'],
  ]);
  expect(await page.$eval('html', ({ dataset }) => dataset.first)).toBe('true');
  await pause();
  await page.locator('::-p-aria(Allow)').click();
  await soon(() => expect(answers()).toEqual([['question', true]]));
});

const allowButton = '.window-buttons button:first-child';

/** Back from "Decline", after a while. */
async function reachAllow(): Promise<void> {
  await pause(10_000);
  await page.waitForSelector(`${allowButton}:not(:disabled)`);
  await page.keyboard.down('Shift');
  await page.keyboard.press('Tab');
  await page.keyboard.up('Shift');
}

/** The window looks every now and then whether the pause is over. */
const nextLook = () => page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 150)));

it('is read out whole when it opens', async () => {
  await open();
  const button = await page.waitForSelector('.window-buttons :focus');
  const { name, description } = (await page.accessibility.snapshot({ root: button! }))!;
  const request = 'Export a private key. Whoever has it can sign and decrypt in your name.';
  expect([name, description]).toEqual(['Decline', `Do you allow this? ${ASKER} ${request} CN=Ann`]);
});

it('takes no yes from somebody who clicks elsewhere, again and again', async () => {
  await open();
  const button = (await page.waitForSelector(allowButton))!;
  for (let click = 0; click < 9; click++) {
    await button.click();
    await pause(400);
    await nextLook();
  }
  await page.keyboard.press('Escape');
  await soon(() => expect(answers()).toEqual([['close', undefined]]));
});

it('takes no yes from somebody who types and then clicks elsewhere', async () => {
  await open();
  await pause();
  await page.waitForSelector(`${allowButton}:not(:disabled)`);
  await page.keyboard.type('Ann');
  await pause();
  await nextLook();
  await (await page.waitForSelector(allowButton))!.click();
  await page.keyboard.press('Escape');
  await soon(() => expect(answers()).toEqual([['close', undefined]]));
});

it('takes no yes from somebody who fills in a form', async () => {
  // A number and a box to tick, two boxes, a box after some time.
  for (const [text, ...keys] of [
    ['10115', 'Tab'],
    ['', 'Tab', 'Tab'],
    ['', 'Tab'],
  ] as const) {
    await open();
    await reachAllow();
    await page.keyboard.press('Tab');
    await page.keyboard.type(text);
    for (const key of [...keys, 'Space'] as const) {
      await pause(10_000);
      await page.waitForSelector(`${allowButton}:not(:disabled)`);
      await page.keyboard.press(key);
    }
    await soon(() => expect(answers()).toEqual([['close', undefined]]));
  }
});

it('takes a yes from the keyboard after a pause', async () => {
  await open();
  await reachAllow();
  await page.keyboard.press('ArrowDown');
  await pause();
  await page.keyboard.press('Enter');
  await soon(() => expect(answers()).toEqual([['question', true]]));
});

it.each(['Enter', 'Space', 'Escape'] as const)('closes at the %s key, which means no', async (key) => {
  await open();
  await page.keyboard.press(key);
  await soon(() => expect(answers()).toEqual([['close', undefined]]));
});

it('says so when nobody knows who asks', async () => {
  await open({ locale: 'de', wish: 'sign-out', subject: '', asker: '' });
  expect(await window.textsOf('dd')).toEqual([
    'Unbekannte Seite oder unbekanntes Programm',
    'Sie auf diesem Computer abmelden.',
  ]);
});
