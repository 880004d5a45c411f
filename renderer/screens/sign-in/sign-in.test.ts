/*
 * Drives the sign-in screen through one page that isn't opened anew between tests. A test goes on
 * with what the one before left in the fields, so their order matters: the host and account typed
 * in the first are what the second expects to be sent.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { exampleConfiguration } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({ path: '/sign-in' });
  ({ page } = window);
});
afterAll(() => window?.close());

const SUBMIT = 'main form button';
const isEnabled = () => page.$eval(SUBMIT, (button) => !(button as HTMLButtonElement).disabled);
const waitUntilEnabled = (expected: boolean) => soon(async () => expect(await isEnabled()).toBe(expected));
const type = (name: string, text: string) => page.locator(`input[name=${name}]`).fill(text);

it('sends nothing before host and account are complete, and says what is missing', async () => {
  await page.waitForSelector(SUBMIT);
  // The account is still empty, and that alone keeps the button disabled: with the account filled
  // in, the host it starts with is enough.
  await waitUntilEnabled(false);
  await type('account', 'example');
  await waitUntilEnabled(true);
  // The first lacks a scheme; the second is blank once trimmed, which has its own message.
  for (const [host, error] of [
    ['abc', 'Invalid URL format'],
    [' ', 'Enter host URL'],
  ] as const) {
    await type('host', host);
    await page.$eval('input[name=host]', (field) => (field as HTMLInputElement).blur());
    await window.expectTexts('main [role=alert]', error);
    expect(await isEnabled()).toBe(false);
  }
  await type('host', 'https://keyward.example');
  await waitUntilEnabled(true);
});

it('starts the sign-in once, also after two clicks, and keeps what was typed when that fails', async () => {
  window.answers.signin = () => {
    throw new Error('User is already signed in');
  };
  await page.click(SUBMIT);
  await window.expectTexts('.toast', 'User is already signed in');
  await page.click('.toast button');
  // Does nothing until a request comes in and puts its resolve here, so the test decides when the
  // answer arrives.
  let answer = (_reply: object) => {};
  window.answers.signin = () => new Promise<object>((resolve) => (answer = resolve));
  window.requests.length = 0;
  await page.click(SUBMIT, { count: 2 });
  // The answer is held back until here, so the second click meets a sign-in that is still pending.
  await soon(() => expect(window.asked('signin')).not.toEqual([]));
  answer({});
  await window.expectTexts('.toast', 'Opening default browser to sign in...');
  expect(window.asked('signin').map(({ parameter }) => parameter)).toEqual([
    { type: 'sso', hostUrl: 'https://keyward.example', systemType: 'HVNEXUS', accountId: 'example' },
  ]);
});

it('lets a corrected host take the place of one that does not answer', async () => {
  const answers = new Map<unknown, () => void>();
  window.answers.signin = ({ hostUrl }) =>
    new Promise<object>((resolve, reject) =>
      answers.set(hostUrl, () =>
        hostUrl === 'https://wrong.example' ? reject(new Error('Late')) : resolve({}),
      ),
    );
  for (const host of ['https://wrong.example', 'https://right.example']) {
    await type('host', host);
    await page.click(SUBMIT);
    await soon(() => expect([...answers.keys()]).toContain(host));
  }
  // A map keeps the order of insertion, so the wrong host fails first, while the corrected one is
  // under way. Its error must not be shown; the success of the second must.
  for (const answer of answers.values()) answer();
  await window.expectTexts('.toast', 'Opening default browser to sign in...');
});

it('shows what the administrator has set, for reading only', async () => {
  const signIn = [{ hostUrl: 'https://a.example', accountId: 'a1', description: 'Use your badge.' }];
  await window.tell('ConfigManager', {
    type: 'Config',
    event: 'Update',
    config: { ...exampleConfiguration, signIn },
  });
  await soon(async () =>
    expect(
      await page.$$eval('main input', (fields) =>
        (fields as HTMLInputElement[]).map(({ value, readOnly }) => [value, readOnly]),
      ),
    ).toEqual([
      ['https://a.example', true],
      ['a1', true],
    ]),
  );
  await window.expectTexts('main h1 + p', 'Use your badge.');
  // The preset values take the place of the typed ones and pass the same checks.
  expect(await isEnabled()).toBe(true);
});
