import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { exampleConfiguration, exampleTokens } from '../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../testbed/harness/scripted-bridge';
import type { AppContextValue } from './app-context';
import type { Toast } from './toast-context';

declare const app: AppContextValue;
declare const pushToast: (toast: Toast) => void;
declare const failUnnoticed: () => void;

const ALL_TOKENS = 'Halvern Vaultline, My Computer, Work card';

let window: ScriptedWindow;
let answers: ScriptedWindow['answers'];
const lines: string[] = [];

beforeAll(async () => {
  window = await openScriptedWindow({ folder: 'foundation/fixture' });
  window.page.on('console', (line) => lines.push(line.text()));
  answers = { ...window.answers };
});
afterAll(() => window?.close());

async function open(path = '/', heading = 'h1'): Promise<void> {
  // The page before may still ask for something.
  await window.page.goto('about:blank');
  window.requests.length = 0;
  await window.page.goto(window.origin + path);
  await window.page.waitForSelector(heading);
}
beforeEach(() => {
  Object.assign(window.answers, answers);
});

const textOf = (selector: string) =>
  window.page.evaluate((found) => document.querySelector(found)?.textContent, selector);
const asked = () => window.requests.map(({ name }) => name);
const expectToast = (...texts: string[]) => window.expectTexts('.toast', ...texts);
/** On a busy machine it may be gone by itself, with the next one in its place. */
const closeToast = (text: string) =>
  window.page.evaluate((expected) => {
    const toast = document.querySelector('.toast');
    if (toast?.textContent === expected) toast.querySelector('button')!.click();
  }, text);

describe('a window', () => {
  it.each([
    {
      path: '/',
      heading: 'dashboard',
      loads: ['Config Get', 'token', 'userInfo', 'Notice Get', 'Window FinishLoad'],
    },
    { path: '/?target=enroll&type=renew', heading: 'enroll', loads: ['Config Get', 'token', 'userInfo'] },
    { path: '/?target=termsAndConditions', heading: 'terms', loads: ['Config Get'] },
    { path: '/?target=pinpad&locale=en', heading: 'pinpad', loads: [] },
    { path: '/tokens/etoken/ETOKEN-0', heading: 'token etoken ETOKEN-0', loads: expect.any(Array) },
    { path: '/?target=unknown', heading: 'Something went wrong', loads: [] },
  ])('opened with $path shows "$heading" and loads what that needs', async ({ path, heading, loads }) => {
    await open(path);
    expect(await textOf('h1')).toBe(heading);
    await soon(() => expect(asked()).toEqual(loads));
  });

  it("runs React's form for users, whatever NODE_ENV it was built under", async () => {
    const hook = await window.page.evaluateOnNewDocument(() => {
      const inject = ({ bundleType }: { bundleType: number }) => Object.assign(globalThis, { bundleType });
      Object.assign(globalThis, { __REACT_DEVTOOLS_GLOBAL_HOOK__: { supportsFiber: true, inject } });
    });
    await open();
    await window.page.removeScriptToEvaluateOnNewDocument(hook.identifier);
    // 1 stands for the form for developers, which takes twice as long for each page.
    expect(await window.page.evaluate(() => (globalThis as { bundleType?: number }).bundleType)).toBe(0);
  });

  it('reports its first load also when nothing could be loaded, and says why', async () => {
    for (const name of ['Config Get', 'token', 'userInfo']) {
      window.answers[name] = () => {
        throw new Error(`no ${name}`);
      };
    }
    await open();
    expect(asked()).toContain('Window FinishLoad');
    // They load side by side, so each can fail first.
    const told = new Set<string>();
    await soon(async () => {
      for (const text of await window.textsOf('.toast')) {
        told.add(text);
        await closeToast(text);
      }
      expect([...told].sort()).toEqual(['no Config Get', 'no token', 'no userInfo']);
    });
    await expectToast();
  });

  it('does not wait for a silent web service, and learns of the user when there is a network again', async () => {
    // Nobody wants to wait as long as a person would.
    const hook = await window.page.evaluateOnNewDocument(() => {
      const { setTimeout } = globalThis;
      Object.assign(globalThis, {
        setTimeout: (work: () => void, ms: number) => setTimeout(work, ms / 20),
      });
    });
    const usersAre = (...names: string[]) =>
      soon(async () =>
        expect(await window.page.evaluate(() => app.userInfos.map(({ name }) => name))).toEqual(names),
      );
    let fail = () => {};
    window.answers.userInfo = () =>
      new Promise((_, reject) => {
        fail = () => reject(new Error('Timed out'));
      });
    await open();
    await usersAre();
    window.answers.userInfo = { userInfos: [{ id: 'mara', name: 'Mara' }] };
    fail();
    await usersAre('Mara');
    await window.page.removeScriptToEvaluateOnNewDocument(hook.identifier);
  });

  it('shows an error page for a failure that nobody handles', async () => {
    await open('/user');
    expect(await textOf('main')).toContain('This page is broken');
    await open();
    await window.page.evaluate(() => void failUnnoticed());
    await window.expectTexts('h1', 'Something went wrong');
    expect(await textOf('main')).toContain('Nobody caught this');
  });

  it('goes only to paths that have a page', async () => {
    await open();
    await window.page.evaluate(() => app.navi('/elsewhere'));
    await window.page.evaluate(() => app.navi('/tokens/etoken/ETOKEN-0'));
    await window.expectTexts('h1', 'token etoken ETOKEN-0');
    await window.page.goBack();
    await window.expectTexts('h1', 'dashboard');
  });
});

it.each([
  { page: '/tokens/etoken/ETOKEN-0', heading: 'token etoken ETOKEN-0' },
  { page: '/tokens/etoken/ETOKEN-7', heading: 'dashboard' },
  { page: '/services', heading: 'dashboard' },
  { page: '//elsewhere.example', heading: 'dashboard' },
])('loaded anew on $page shows "$heading"', async ({ page, heading }) => {
  await open(`/?${new URLSearchParams({ page })}`);
  await window.expectTexts('h1', heading);
});

it('offers no page that it lacks, and leaves the path of one', async () => {
  const config = structuredClone(exampleConfiguration);
  config.setting.diagnosis = true;
  window.answers['Config Get'] = { data: config };
  await open('/sign-in');
  await window.expectTexts('h1', 'dashboard');
  await window.expectTexts('.kit-nav-link', 'Dashboard', 'Tokens');
  await window.page.click('.app-header [aria-label=Menu]');
  await window.page.waitForSelector('.header-menu [role=menuitem]');
  await window.expectTexts('.header-menu [role=menuitem]', 'Close');
});

describe('messages of the main process', () => {
  beforeEach(() => open());

  it('all arrive, in order, when several come at once', async () => {
    const tnc = { type: 'Tnc', event: 'AcceptDecline', tncAccepted: true };
    await window.tell('TncManager', tnc, tnc, tnc);
    await window.expectTexts('#heard', 'TncManager, TncManager, TncManager');
    // A page that opens later must not take the last one for news.
    await window.page.evaluate(() => app.navi('/tokens/etoken/ETOKEN-0'));
    await window.expectTexts('h1', 'token etoken ETOKEN-0');
    expect(await textOf('#heard')).toBe('');
  });

  it('about tokens load the tokens again and name those that came or went', async () => {
    window.answers.token = { tokens: exampleTokens.slice(0, 1) };
    const tokens = [
      { tokenLabel: 'Work card', event: 'removed' },
      { tokenLabel: 'Blue card', event: 'update' },
      { tokenLabel: 'Red card', event: 'inserted' },
    ];
    await window.tell('TokenManager', { type: 'Token', event: 'RemovableTokens', tokens });
    await expectToast('NotificationWork card has been removed. Red card has been inserted.');
    await window.expectTexts('#tokens', 'Halvern Vaultline');
  });

  describe('that bring two loads of the tokens', () => {
    const answers: ((reply: object) => void)[] = [];
    beforeEach(async () => {
      answers.length = 0;
      window.answers.token = () => new Promise<object>((resolve) => answers.push(resolve));
      const update = { type: 'Token', event: 'Update', tokens: [] };
      await window.tell('TokenManager', update);
      await window.tell('TokenManager', update);
      await soon(() => expect(answers).toHaveLength(2));
    });

    it('leave the newest tokens in place when the earlier load is answered last', async () => {
      answers[1]!({ tokens: exampleTokens.slice(1, 2) });
      await window.expectTexts('#tokens', 'My Computer');
      answers[0]!({ tokens: exampleTokens });
      await new Promise((resolve) => setTimeout(resolve, 100));
      expect(await textOf('#tokens')).toBe('My Computer');
    });

    it('show the tokens of the earlier load until the later one is answered', async () => {
      answers[0]!({ tokens: exampleTokens.slice(1, 2) });
      await window.expectTexts('#tokens', 'My Computer');
      answers[1]!({ tokens: exampleTokens.slice(0, 1) });
      await window.expectTexts('#tokens', 'Halvern Vaultline');
    });
  });

  it.each([
    { langCode: 'nl', language: 'nl', texts: 'Sluiten, Unlock credentials, 05 mrt 2025' },
    { langCode: 'de-CH', language: 'de', texts: 'Schließen, Unlock credentials, 05. März 2025' },
  ])('switch to $langCode, dates too; texts that it lacks stay English', async (row) => {
    expect(await textOf('#texts')).toBe('Close, Unlock credentials, Mar 05, 2025');
    await window.tell('Menu', { type: 'I18n', event: 'Update', langCode: row.langCode });
    await window.expectTexts('#texts', row.texts);
    expect(await window.page.$eval('html', ({ lang }) => lang)).toBe(row.language);
  });

  it('about tokens count also when they come before the window is drawn', async () => {
    const parameter = { type: 'Token', event: 'Update', tokens: [] };
    const news = [['render', JSON.stringify({ type: 'ipc', from: 'TokenManager', parameter })]];
    const hook = await window.page.evaluateOnNewDocument((text) => {
      const find = document.getElementById.bind(document);
      document.getElementById = (id) => {
        if (id === 'root') globalThis.window.pushToWindow(text);
        return find(id);
      };
    }, JSON.stringify(news));
    const replies = [{ tokens: exampleTokens }, { tokens: exampleTokens.slice(0, 1) }];
    window.answers.token = () => replies.shift()!;
    await open();
    await window.page.removeScriptToEvaluateOnNewDocument(hook.identifier);
    expect(await textOf('#tokens')).toBe('Halvern Vaultline');
  });

  it('switch the busy overlay', async () => {
    await window.push('recvoverlay', '{"parameter":{"overlay":true}}');
    await window.expectTexts('.app-overlay', '');
    await window.push('recvoverlay', '{"parameter":{"overlay":false}}');
    await window.expectTexts('.app-overlay');
  });

  it.each([
    { result: { success: true }, text: 'Sign in success' },
    { result: { success: true, useCase: 'REAUTH' }, text: 'Re-authentication successful' },
    { result: { success: true, useCase: 'SYNCUSER' }, text: 'User details updated' },
    { result: { success: false, error: 'refused' }, text: 'Error during sso sign in: refused' },
  ])('about a sign-in end in "$text"', async ({ result, text }) => {
    await window.page.evaluate(() => app.navi('/tokens/etoken/ETOKEN-0'));
    await window.push('recv-sso', result);
    await expectToast(text);
    await window.expectTexts('h1', result.success ? 'dashboard' : 'token etoken ETOKEN-0');
    expect(window.asked('userInfo')).toHaveLength(result.success ? 2 : 1);
  });

  it('offer an address that the browser could not open, until the sign-in has ended', async () => {
    const url = 'https://login.example/';
    await window.tell('AuthManager', { type: 'OpenLink', event: 'Failed', url, error: 'no browser' });
    await window.page.waitForSelector('.open-link-failed');
    expect(await textOf('.open-link-failed')).toMatch(/error: "no browser".*https:\/\/login\.example\//);
    await window.tell('AuthManager', { type: 'OpenLink', event: 'Finish' });
    await window.expectTexts('.open-link-failed');
  });
});

describe('the state of the window', () => {
  beforeEach(() => open());

  it('shows toasts one at a time, each for its own time', async () => {
    // Seen from within the page: on a busy machine a toast can be gone before the test looks.
    const seen = await window.page.evaluateHandle(() => {
      const texts: (string | null)[] = [];
      new MutationObserver(() => {
        const text = document.querySelector('.toast')?.textContent ?? null;
        if (text !== texts.at(-1)) texts.push(text);
      }).observe(document.body, { childList: true, subtree: true, characterData: true });
      pushToast({ message: 'first', delay: 300 });
      pushToast({ title: 'Second', message: new Error('with words'), delay: 0 });
      pushToast({ message: 'third', delay: 300 });
      return texts;
    });
    const shown = async () => (await seen.jsonValue()).filter((text) => text !== null);
    await expectToast('Secondwith words');
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(await shown()).toEqual(['first', 'Secondwith words']);
    await closeToast('Secondwith words');
    await soon(async () => expect(await shown()).toEqual(['first', 'Secondwith words', 'third']));
    await expectToast();
  });

  it('takes the toast away that something has begun when there is more to say', async () => {
    await window.page.evaluate(() => pushToast({ message: 'begun', delay: 0, isPassing: true }));
    await expectToast('begun');
    await window.page.evaluate(() => pushToast({ message: 'done', delay: 0 }));
    await expectToast('done');
  });

  it('keeps a new configuration only when the main process took it', async () => {
    const save = (locale: string) =>
      window.page.evaluate(async (language) => {
        const config = structuredClone(app.config!);
        config.setting.locale = language;
        return app.updateConfig(config);
      }, locale);
    const held = () => window.page.evaluate(() => app.config?.setting.locale);
    expect(await save('de')).toEqual({ success: true, error: '' });
    await soon(async () => expect(await held()).toBe('de'));
    window.answers['Config Update'] = { success: false, error: 'Cannot update' };
    expect(await save('fr')).toEqual({ success: false, error: 'Cannot update' });
    expect(await held()).toBe('de');
  });

  it('hands replies on without the request, PINs and all, that they repeat', async () => {
    window.answers['Config Export'] = { data: { setting: {} } };
    const reply = await window.page.evaluate(() => app.exportConfig());
    expect(reply).toEqual({ success: true, data: { setting: {} } });
  });

  it('hides the reason for a link that did not open when the caller wants that', async () => {
    window.answers['OpenLink Open'] = { success: false, error: 'no browser' };
    await window.page.evaluate(() => app.openLink('https://terms.example/', false));
    await window.page.waitForSelector('.open-link-failed');
    expect(await textOf('.open-link-failed')).not.toContain('no browser');
    await window.page.keyboard.press('Escape');
    await window.expectTexts('.open-link-failed');
  });

  it('saves the instruction that was asked for, but only data', async () => {
    const instruction = (externalId: string, dataUri?: string) => ({
      externalId,
      instructionFileName: `${externalId}.txt`,
      dataUri,
    });
    const instructions = [
      instruction('script', 'javascript:document.body.remove()'),
      instruction('damaged', 5 as never),
      instruction('first', 'data:text/plain;base64,QQ=='),
      instruction('second', 'data:text/plain;base64,Qg=='),
    ];
    window.answers.profileInstructions = { instructions };
    const saved = await window.page.evaluate(async () => {
      const names: string[] = [];
      document.addEventListener('click', (event) => {
        event.preventDefault();
        names.push((event.target as HTMLAnchorElement).download);
      });
      await app.dlInstruction('p1');
      await app.dlInstruction('p1', 'second');
      await app.dlInstruction('p1', 'script');
      return names;
    });
    expect(saved).toEqual(['first.txt', 'second.txt']);
    await expectToast('Instruction not found');
  });

  it('fills values into a text with markup as they are', async () => {
    const html = await window.page.$eval('#markup', (element) => element.innerHTML);
    expect(html).toContain(
      '<strong>&lt;strong&gt;R&amp;D&lt;/strong&gt; &lt;admin&gt;</strong> certificate?<br>',
    );
  });
});

it('never writes the proxy password to the console', async () => {
  const config = structuredClone(exampleConfiguration);
  config.setting.proxySettings.authInfo = { type: 'basic', userName: 'alice', password: 'proxy-4711' };
  window.answers['Config Get'] = { data: config };
  await open();
  await window.tell('ConfigManager', { type: 'Config', event: 'Update', config });
  await window.expectTexts('#heard', 'ConfigManager');
  expect(await textOf('#tokens')).toBe(ALL_TOKENS);
  expect(lines.join()).not.toContain('4711');
});
