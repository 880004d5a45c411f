import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { PartialConfiguration } from '../../../common/configuration';
import { exampleConfiguration } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

const kim = { id: 'u1', name: 'Kim Meyer', email: 'kim@example.com', hksVersion: '1.4.0' };

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
let answers: ScriptedWindow['answers'];

beforeAll(async () => {
  window = await openScriptedWindow({ folder: 'foundation/frame/fixture' });
  page = window.page;
  answers = { ...window.answers };
});
afterAll(() => window?.close());

const configure = (change: (config: PartialConfiguration) => void) => {
  const config = structuredClone(exampleConfiguration);
  change(config);
  window.answers['Config Get'] = { data: config };
};
async function open(path = '/dashboard'): Promise<void> {
  await page.goto(window.origin + path);
  await page.waitForSelector('h1');
  window.requests.length = 0;
}
beforeEach(() => {
  for (const name of Object.keys(window.answers)) delete window.answers[name];
  Object.assign(window.answers, answers);
});

const path = () => page.evaluate(() => location.pathname);
const expectPath = (expected: string) => soon(async () => expect(await path()).toBe(expected));
const expectToast = (text: string) => window.expectTexts('.toast', text);

describe('the navigation', () => {
  const entries = () => window.textsOf('.kit-nav-link');
  const choose = (name: string) => page.click(`.kit-nav ::-p-text(${name})`);

  it('lists the tokens and says where the window is', async () => {
    await open();
    expect(await entries()).toEqual(['Dashboard', 'Tokens']);
    await choose('Tokens');
    expect(await entries()).toEqual(['Dashboard', 'Tokens', 'Halvern Vaultline', 'My Computer', 'Work card']);
    expect(await path()).toBe('/dashboard');
    await choose('Work card');
    await expectPath('/tokens/etoken/ETOKEN-0');
    expect(await window.textsOf('.breadcrumbs')).toEqual(['Tokens / Etoken / ETOKEN 0']);
    await choose('Tokens');
    expect(await path()).toBe('/tokens/etoken/ETOKEN-0');
  });

  it('opens the tokens beside any other page without leaving it', async () => {
    await open('/certificate-profiles/issued-certificates/p1');
    await choose('Tokens');
    expect(await entries()).toContain('Work card');
    expect(await path()).toBe('/certificate-profiles/issued-certificates/p1');
  });

  it('offers advanced pages in advanced mode, and those for support after five clicks on the icon', async () => {
    configure(({ setting }) => {
      setting.diagnosis = true;
    });
    window.answers.userInfo = { userInfos: [kim] };
    await open();
    await choose('Advanced');
    const advanced = ['Key stores', 'Services', 'Devices', 'Diagnostics', 'Settings'];
    expect(await entries()).toEqual(['Dashboard', 'Tokens', 'Certificate profiles', 'Advanced', ...advanced]);
    await page.click('.kit-nav-app-icon img', { count: 4 });
    expect(await entries()).not.toContain('Preferences');
    await page.click('.kit-nav-app-icon img');
    await choose('Advanced');
    expect(await entries()).toEqual(expect.arrayContaining([...advanced, 'Preferences', 'Script runner']));
  });
});

describe('the user menu', () => {
  const openMenu = async () => {
    await page.click('.app-header [aria-label=Menu]');
    await page.waitForSelector('.header-menu [role=menuitem]');
  };
  const choose = async (name: string) => {
    await openMenu();
    await page.click(`.header-menu ::-p-text(${name})`);
  };

  it.each([
    { name: 'nobody is signed in', users: [], entries: ['Sign in', 'Enable advanced mode', 'Close'] },
    {
      name: 'nobody can sign in without the software key store',
      users: [],
      isOff: true,
      entries: ['Enable advanced mode', 'Close'],
    },
    {
      name: 'somebody is signed in',
      users: [kim],
      entries: ['Sync user', 'Sign out', 'Enable advanced mode', 'Close'],
    },
    {
      name: 'the record of the user is damaged',
      users: [{ ...kim, name: {}, email: {} }],
      entries: ['Sync user', 'Sign out', 'Enable advanced mode', 'Close'],
    },
    {
      name: 'the web service is too old to sign out',
      users: [{ ...kim, hksVersion: '1.3.9' }],
      entries: ['Sync user', 'Enable advanced mode', 'Close'],
    },
  ])('offers what is possible: $name', async ({ users, isOff, entries }) => {
    configure(({ keystores }) => {
      keystores.find(({ id }) => id === 'HVSWKS')!.enable = !isOff;
    });
    window.answers.userInfo = { userInfos: users };
    await open();
    await openMenu();
    expect(await window.textsOf('.header-menu [role=menuitem]')).toEqual(entries);
  });

  it('leads to the sign-in page, whose entry goes with it', async () => {
    await open();
    await choose('Sign in');
    await expectPath('/sign-in');
    expect(await window.textsOf('.kit-nav-link')).toEqual(['Dashboard', 'Tokens', 'Sign in']);
    await page.click('.kit-nav ::-p-text(Dashboard)');
    await window.expectTexts('.kit-nav-link', 'Dashboard', 'Tokens');
  });

  it('switches the advanced mode and nothing else', async () => {
    await open('/services');
    await choose('Enable advanced mode');
    await expectToast('Enabled advanced mode');
    await expectPath('/dashboard');
    const [update] = window.asked('Config Update');
    const { setting, ...rest } = exampleConfiguration;
    expect(update?.parameter).toMatchObject({
      config: { ...rest, setting: { ...setting, diagnosis: true } },
    });

    window.answers['Config Update'] = { success: false, error: 'The disk is full' };
    await open('/services');
    await choose('Enable advanced mode');
    await expectToast('Failed to update config with error: The disk is full');
    expect(await path()).toBe('/services');
  });

  it('signs out after a question, and says why when that fails', async () => {
    window.answers.userInfo = { userInfos: [kim] };
    window.answers.signOut = { success: false, error: 'No connection' };
    await open('/services');
    await choose('Sign out');
    await page.waitForSelector('.hkw-modal');
    await page.click('.hkw-modal [type=submit]');
    await expectToast('Failed to sign out with error "No connection"');
    await page.click('.toast button');

    window.answers.signOut = {};
    window.answers.userInfo = { userInfos: [] };
    await page.click('.hkw-modal [type=submit]');
    await expectToast('Logged out');
    await expectPath('/dashboard');
    expect(window.asked('signOut').map(({ parameter }) => parameter)).toEqual([
      { userId: 'u1' },
      { userId: 'u1' },
    ]);
  });

  it.each([
    { reply: {}, toasts: ['Redirecting to your browser to sign in...'] },
    { reply: { url: 'https://id.example' }, toasts: [] },
    {
      reply: { success: false, error: 'Offline' },
      toasts: ['Failed to sync user information with error "Offline"'],
    },
  ])('tells how a sync began: $reply', async ({ reply, toasts }) => {
    window.answers.userInfo = { userInfos: [kim] };
    window.answers.syncUser = reply;
    await open();
    await choose('Sync user');
    await soon(async () => {
      expect(window.asked('syncUser')).toHaveLength(1);
      expect(await window.textsOf('.toast')).toEqual(toasts);
    });
  });

  it('closes the window', async () => {
    await open();
    await choose('Close');
    await soon(() => expect(window.asked('close')).toHaveLength(1));
  });
});

it('opens the user guide in the browser', async () => {
  await open();
  await page.click('.app-header [aria-label=Help]');
  await page.locator('.header-menu ::-p-text(User guide)').click();
  await soon(() =>
    expect(window.asked('OpenLink Open')[0]?.parameter).toMatchObject({
      url: expect.stringMatching(/^https:.*user-guide$/),
    }),
  );
});
