/*
 * Tests the registration of a token with the operating system, and the credentials of the signing
 * agent, in a scripted browser window. Each test opens a window of its own with open(), gives the
 * answers to the requests that matter to it, works the page by its texts, and then compares the
 * toasts with the requests that were sent. Where the order of clicks and replies counts, the
 * answer is a function or a promise that the test settles itself.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { exampleCertificates, exampleTokens } from '../../../testbed/harness/example-state';
import {
  openScriptedWindow,
  type ScriptedWindow,
  type ScriptedWindowOptions,
  soon,
} from '../../../testbed/harness/scripted-bridge';

const [software] = exampleTokens as [(typeof exampleTokens)[0]];
/**
 * A copy of the software key store under the agent's ids; the rest of its data stays the same.
 */
const agent = { ...software, id: 'PWK-0', keyStoreId: 'PWK', loginSessionValidity: 0 };

let window: ScriptedWindow;
const open = async (token: typeof software, options: ScriptedWindowOptions = {}) => {
  const path = `/tokens/${token.keyStorePath}/${token.id}`;
  // The test's own answers come last, so they can also replace the token list. In the call below,
  // path and answers follow ...options, or the unmerged answers would win.
  const answers = { token: { tokens: [token] }, ...options.answers };
  window = await openScriptedWindow({ ...options, path, answers });
  await window.page.waitForSelector('.table-page');
};
let lastReply: object;
beforeEach(() => {
  // RegisterToken is answered with whatever this holds at the time of the request, so a test can
  // change the outcome between two tries.
  lastReply = {};
});
// The window is undefined if the first test fails before it has one.
afterEach(() => window?.close());

const press = (text: string, within = '') => window.page.locator(`${within} ::-p-text(${text})`).click();
/**
 * The parameters of the registrations sent so far, oldest first.
 */
const asked = () => window.asked('TokenCommand RegisterToken').map(({ parameter }) => parameter);

const openUpgrade = async () => {
  await press('Quick actions');
  // The provider's entry sits in a sub-menu, which opens while the pointer is over its title.
  await window.page.locator('.ant-dropdown-menu ::-p-text(Token management)').hover();
  await press('Upgrade provider', '.ant-dropdown-menu-sub');
};

it('an old provider on Windows is removed and installed anew, once the user knows what that takes', async () => {
  await open(software, {
    platform: 'Win32',
    answers: {
      'TokenCommand GetTokenRegStatus': { data: 'OUTDATED_REQ_CLEAN' },
      'TokenCommand RegisterToken': () => lastReply,
    },
  });
  const submit = async () => {
    await openUpgrade();
    await window.page.waitForSelector('.hkw-modal ::-p-text(enter the credentials twice)');
    await window.page.locator('.hkw-modal button[type=submit]').click();
  };
  await submit();
  const title = 'Unregister & Upgrade provider';
  await window.expectTexts('.toast', `${title}Provider unregistered and upgraded`);
  // toMatchObject also compares the length of an array, so this means exactly one request, and one
  // that removes before it installs.
  expect(asked()).toMatchObject([{ tokenId: software.id, regType: 'remove_install' }]);

  // The old toast is closed first, so that the next check meets the second one alone.
  await window.page.click('.toast button');
  lastReply = { success: false, error: 'Not for the user' };
  // The first dialog has to be gone, or submit() could find its text and press its button instead
  // of the new one's.
  await soon(async () => expect(await window.page.$('.hkw-modal')).toBeNull());
  await submit();
  // The error text of the reply, "Not for the user", must not be part of the toast.
  await window.expectTexts('.toast', `${title}Failed to unregister or upgrade the provider`);
});

it('the dialog explains the removal of the document-signing agent’s old provider too', async () => {
  const answers = { 'TokenCommand GetTokenRegStatus': { data: 'OUTDATED_REQ_CLEAN' } };
  await open(agent, { platform: 'Win32', answers });
  await openUpgrade();
  await window.page.waitForSelector('.hkw-modal ::-p-text(must be unregistered before)');
});

it('the banner beside an import registers once for two clicks, and stays until that has worked', async () => {
  // Replaced at each RegisterToken request by the resolve function of that request's promise.
  // Until the test calls it, the registration stays under way.
  let answer = (_reply: object) => {};
  await open(
    { ...software, loginUser: 1 },
    {
      answers: {
        'TokenCommand GetTokenRegStatus': { success: false },
        'TokenCommand RegisterToken': () =>
          new Promise((resolve) => {
            answer = resolve;
          }),
      },
    },
  );
  await press('Quick actions');
  await press('Import certificate', '.ant-dropdown-menu');
  const link = await window.page.waitForSelector('.hkw-modal .kit-text-button');
  await link!.click({ count: 2 });
  // The double click has landed while the first request is unanswered, so a single entry shows
  // that the second click was ignored.
  await soon(() => expect(asked()).toMatchObject([{ regType: 'register' }]));
  answer({ success: false });
  await window.expectTexts('.toast', 'Halvern Vaultline token registration failed.');
  await link!.click();
  // A failed try frees the link again: one more click makes the second request.
  await soon(() => expect(asked()).toHaveLength(2));
  answer({ success: true });
  // Without expected texts this waits until no banner is left in the dialog.
  await window.expectTexts('.hkw-modal .kit-banner');
});

it('a credential is unlocked only by its region and user', async () => {
  // Builds a credential on the agent from the first example certificate. The attributes given last
  // may overwrite the one made from the id.
  const credential = (id: string, certAttributes: Record<string, string>) => ({
    ...exampleCertificates[0]!,
    id,
    tokenId: agent.id,
    certAttributes: { 2147483652: id, ...certAttributes },
  });
  const certificates = [
    credential('locked', { 2147483651: 'LOCKED', 16: 'eu', 2147483653: 'user1' }),
    credential('nameless', { 16: 'eu' }),
  ];
  await open(agent, { answers: { certificate: { certificates }, login: {} } });
  // The second credential has no status attribute, so its tag is empty.
  await window.expectTexts('.tableRow .kit-tag', 'LOCKED', '');
  const unlock = async (name: string) => {
    await window.page.locator(`.tableRow ::-p-text(${name})`).hover();
    await window.page.locator('.tableRow:hover .kit-actions button').click();
    await press('Unlock credentials', '.kit-menu');
  };
  await unlock('nameless');
  await window.expectTexts('.toast', 'Internal errorMissing certificate attributes');
  await unlock('locked');
  // The login carries the region and the user as its pin: "eu" and "user1" become "eu/user1". The
  // single entry also shows that the nameless credential sent no login.
  await soon(() => expect(window.asked('login')).toMatchObject([{ parameter: { pin: 'eu/user1' } }]));
});

it('two clicks bring the credentials once', async () => {
  // The answer takes a second, so both clicks fall into the same run; setTimeout passes {} on to
  // resolve.
  await open(agent, { answers: { login: () => new Promise((resolve) => setTimeout(resolve, 1000, {})) } });
  const button = await window.page.waitForSelector('.credential-controls ::-p-text(Sync credentials)');
  await button!.click({ count: 2 });
  await window.expectTexts('.toast', 'Sync credentialsCredentials synced.');
  expect(window.asked('login')).toHaveLength(1);
});
