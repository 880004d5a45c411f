/*
 * Drives the page of a token in a browser window with a scripted main process: window.answers
 * holds what each request gets, window.requests what was asked. The window is shared by the file,
 * so each test starts from the initial answers and open() loads the page anew. Tests then act as
 * the user or send news with window.tell, and wait for the result, because the page draws later
 * than the news arrives. What lives outside the answers, such as the viewport or localStorage,
 * must be put back by the test that changes it.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { CertificateRecord } from '../../../common/certificate';
import { UserType } from '../../../common/enums';
import type { TokenRecord } from '../../../common/token';
import { exampleCertificates, exampleTokens } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

/**
 * The tests rely on this order of the example tokens: the software key store, the system's key
 * store, the card.
 */
const [software, system, card] = exampleTokens as [TokenRecord, TokenRecord, TokenRecord];
const unlocked = { ...software, loginUser: UserType.USER };
/**
 * Only the ids differ from the card. Its label is still "Work card", the name by which later news
 * speak of it.
 */
const yubiKey = { ...card, id: 'YUBIKEY-0', keyStoreId: 'YUBIKEY' };

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
let answers: ScriptedWindow['answers'];

beforeAll(async () => {
  window = await openScriptedWindow();
  ({ page } = window);
  // A shallow copy, made before the first test. Tests may replace a whole answer, but a change
  // inside one of these objects would stay for the tests that follow.
  answers = { ...window.answers };
});
afterAll(() => window?.close());
beforeEach(() => {
  // Names that a test has added must go first. Object.assign alone would leave an answer such as
  // deleteCert behind for the next test.
  for (const name of Object.keys(window.answers)) delete window.answers[name];
  Object.assign(window.answers, answers);
});

/**
 * Loads the page of a token, with the others listed before it, and returns once the sign is there.
 * A test that holds an answer back has to pass another sign than the table, such as the spinner.
 */
async function open(token: TokenRecord, sign = '.table-page', others: TokenRecord[] = []): Promise<void> {
  window.answers.token = { tokens: [...others, token] };
  await page.goto(`${window.origin}/tokens/${token.keyStorePath}/${token.id}`);
  await page.waitForSelector(sign);
  // Emptied last, so that later counts such as toHaveLength(1) leave out what the loading itself
  // has asked for.
  window.requests.length = 0;
}
const press = (text: string, within = '') => page.locator(`${within} ::-p-text(${text})`).click();
const expectToast = (text: string) => window.expectTexts('.toast', text);

const NAMES = '.cert-cn .cut-text';
/**
 * Entries right below the root, and those one element further down, where the titles of sub-menus
 * stand. The entries inside a sub-menu don't match.
 */
const TOP_ENTRIES =
  '.ant-dropdown-menu-root > [role=menuitem], .ant-dropdown-menu-root > * > [role=menuitem]';
const openMenu = async () => {
  await page.locator('.quick-actions button').click();
  await page.waitForSelector('.ant-dropdown-menu');
};
const chooseInRow = async (name: string, action: string) => {
  // The text may be a part of the name: "Alice Example" also fits "Alice Example (old)", and the
  // first match in the table is taken.
  const row = await page.waitForSelector(`.tableRow ::-p-text(${name})`);
  await row!.hover();
  // The pointer rests on the row found above, so :hover picks its button from those of all rows.
  await page.locator('.tableRow:hover .kit-actions button').click();
  await press(action, '.kit-menu');
};

describe('the page of a token', () => {
  it.each([
    {
      name: 'the locked software key store',
      token: software,
      lock: ['Locked'],
      entries: ['Login token', 'View info', 'PIN management', 'Token management'],
    },
    {
      name: 'the unlocked software key store',
      token: unlocked,
      lock: ['Unlocked'],
      entries: [
        'Logout token',
        'Import certificate',
        'Generate CSR',
        'View info',
        'PIN management',
        'Token management',
      ],
    },
    {
      name: 'a new software key store',
      token: { ...software, status: 'UNINITIALIZED' } as const,
      lock: [],
      entries: ['Initialize token', 'Restore token'],
    },
    {
      name: "the system's key store",
      token: system,
      lock: [],
      entries: ['Import certificate', 'Generate CSR', 'View info'],
    },
    {
      name: 'a locked card',
      token: card,
      lock: ['Locked'],
      entries: ['Login token', 'View info', 'PIN management'],
    },
  ])('offers for $name: $entries', async ({ token, lock, entries }) => {
    await open(token);
    expect(await window.textsOf('h1')).toEqual([token.tokenInfo.label]);
    expect(await window.textsOf('.token-lock')).toEqual(lock);
    // The answer holds the certificates of several tokens. Counting the own ones by tokenId shows
    // that the others are kept out of the table.
    const own = exampleCertificates.filter(({ tokenId }) => tokenId === token.id);
    expect((await window.textsOf(NAMES)).length).toBe(own.length);
    await openMenu();
    await window.expectTexts(TOP_ENTRIES, ...entries);
  });

  it.each([
    { name: 'at once', delayMs: 0 },
    { name: 'late', delayMs: 200 },
  ])('opens its actions at the first one, also after one of a sub-menu drawn $name', async ({ delayMs }) => {
    const expectActive = (name: string) => window.expectTexts('.ant-dropdown-menu-item-active', name);
    await open(card);
    // React draws when it gets its own message.
    await page.evaluate((ms) => {
      // The original is kept and called later with the port as its this, which the arrow function
      // takes from the function around it. Even 0 ms goes through a timer. The change belongs to
      // the loaded document and ends with the next page.goto.
      const { postMessage } = MessagePort.prototype;
      MessagePort.prototype.postMessage = function (message) {
        setTimeout(() => postMessage.call(this, message), ms);
      };
    }, delayMs);
    await page.focus('.quick-actions button');
    await page.keyboard.press('Enter');
    await expectActive('Login token');
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('ArrowRight');
    await expectActive('Module info');
    // The control kit marks entries until some frames after the key.
    await page.evaluate(async () => {
      // Ten frames pass before the entry is checked a second time, so a mark that jumps away late
      // is noticed.
      for (let count = 0; count < 10; count++) await new Promise(requestAnimationFrame);
    });
    await expectActive('Module info');
    await page.keyboard.press('Enter');
    await page.waitForSelector('.info-table');
    await page.keyboard.press('Escape');
    // The closed dialog has to give the focus back to the button first, or the next Enter would go
    // elsewhere.
    await soon(async () => expect(await page.$('.quick-actions button:focus')).not.toBeNull());
    await page.keyboard.press('Enter');
    // The last choice was made in a sub-menu, yet the reopened menu begins at its first entry.
    await expectActive('Login token');
  });

  it.each([
    { name: 'at once', delayMs: 0 },
    { name: 'once it has closed', delayMs: 1000 },
  ])('leaves the keyboard in its row when a dialog changes the certificates $name', async ({ delayMs }) => {
    await open(unlocked);
    const names = await window.textsOf(NAMES);
    window.answers.deleteCert = {};
    await page.focus('.tableRow:nth-child(2) .kit-actions button');
    await page.keyboard.press('Enter');
    await press('Delete', '.kit-menu');
    // The list without its second certificate, the one whose row has the keyboard.
    const certificates = exampleCertificates.filter(({ id }) => id !== exampleCertificates[1]!.id);
    // setTimeout hands its third argument to resolve, so the shorter list arrives after delayMs:
    // at once while the dialog is still closing, or after a second when it has gone.
    window.answers.certificate = () =>
      new Promise<object>((resolve) => setTimeout(resolve, delayMs, { certificates }));
    await page.locator('.hkw-modal [type=submit]').click();
    await soon(async () => expect(await window.textsOf(NAMES)).toEqual([names[0], names[2]]));
    // The third certificate has moved up into second place, and its button must have the focus
    // that the deleted row had.
    await page.waitForSelector('.tableRow:nth-child(2) .kit-actions button:focus');
  });

  it('keeps its state, its actions and the heads of a long table in view, also behind a message', async () => {
    // Copies with different ids, enough of them to make the table scroll.
    const certificates = Array.from({ length: 100 }, (_, index) => ({
      ...exampleCertificates[0]!,
      id: `certificate-${index}`,
      tokenId: unlocked.id,
    }));
    window.answers.certificate = { certificates };
    window.answers.logout = {};
    await open(unlocked);
    await openMenu();
    await press('Logout token');
    await page.waitForSelector('.toast');
    // At the last row, heads that scrolled along with the table would be out of view.
    await page.$$eval('.tableRow', (rows) => rows.at(-1)!.scrollIntoView());
    const covered = await page.evaluate(
      (...selectors) =>
        selectors.filter((selector) => {
          const element = document.querySelector(selector)!;
          const { left, top, width, height } = element.getBoundingClientRect();
          // The element on top at the middle must be the selected one or lie inside it. With left
          // 100, top 20, width 40 and height 10 the point is (120, 25). Outside the view there is
          // no element, contains(null) is false, and the selector counts as covered.
          return !element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
        }),
      ...['.header-button', '.token-lock', '.quick-actions', '.kit-table-heads', '.ant-pagination'],
    );
    expect(covered).toEqual([]);
  });

  it('asks three times for the certificates, then shows none and stays quiet', async () => {
    let failures = 2;
    window.answers.certificate = () => {
      // The old value is compared before it is lowered: 2 and 1 throw, 0 doesn't. The third
      // request therefore gets the certificates, which is the last attempt that the page makes.
      if (failures-- > 0) throw new Error('The token is busy');
      return { certificates: exampleCertificates };
    };
    await open(card);
    await window.expectTexts(NAMES, 'Alice on card');

    // Now all three attempts fail. Without names, expectTexts waits for a table that has none.
    failures = 3;
    await open(card);
    await window.expectTexts(NAMES);
    expect(await window.textsOf('.toast')).toEqual([]);
  });
});

it('keeps its certificates within reach below several warnings in a small window', async () => {
  const [{ tokenId, spkiHash }] = exampleCertificates as [CertificateRecord];
  // A script for the first certificate and a PIN that has to be changed: each brings one warning,
  // and the two banners awaited below take up most of the small window.
  window.answers.postscripts = [{ tokenId, certSpkiHash: spkiHash }];
  window.answers['TokenCommand GetTokenPinStatus'] = {
    data: { isChangePinRequired: true, remainingDays: 12 },
  };
  // Kept for the finally block, because a window 400 pixels high would otherwise stay for the
  // tests that follow, even after a failure here.
  const viewport = page.viewport();
  await page.setViewport({ width: 1000, height: 400 });
  try {
    await open(software);
    await soon(async () => expect(await page.$$('.kit-banner')).toHaveLength(2));
    await chooseInRow('Alice Example', 'Details');
    await page.waitForSelector('.hkw-modal');
  } finally {
    await page.setViewport(viewport);
  }
});

it.each([
  {
    name: 'the credentials of the signing agent',
    token: { ...software, id: 'PWK-0' },
    request: 'certificate',
  },
  { name: 'the scripts that failed', token: software, request: 'postscripts' },
])('says why $name are unknown', async ({ token, request }) => {
  // The card above shows no toast when its certificates can't be read; here the reason must reach
  // the user. The answer throws at each request, so trying again doesn't help.
  window.answers[request] = () => {
    throw new Error('The disk is gone');
  };
  await open(token);
  await expectToast('Internal errorThe disk is gone');
});

it.each([
  { system: 'macOS', platform: 'MacIntel', banner: /may not be used/ },
  { system: 'an old Windows', platform: 'Win32', banner: /cannot be used/ },
])('post-quantum certificates on $system come with the warning $banner', async ({ platform, banner }) => {
  // Runs in each new document before the page's own scripts, which therefore see this platform
  // from the start. It has to be registered before open() loads the page.
  const script = await page.evaluateOnNewDocument((name) => {
    Object.defineProperty(Navigator.prototype, 'platform', { get: () => name });
  }, platform);
  window.answers.certificate = { certificates: [{ ...exampleCertificates[0]!, keyType: 'ML-DSA' }] };
  // Build 22631 is below the minimum of 26100, so the Windows case warns. On a Mac the banner
  // doesn't ask for these data.
  window.answers['diagnostics/data'] = {
    diagnosisInfo: { osName: 'Microsoft Windows 11 Pro', osBuildVersion: '10.0.22631.1' },
  };
  await open(software);
  // Stops the script for later documents, as the page is shared. The document that is open keeps
  // its platform.
  await page.removeScriptToEvaluateOnNewDocument(script.identifier);
  await soon(async () => expect((await window.textsOf('.kit-banner'))[0]).toMatch(banner));
});

describe('login', () => {
  it.each([
    { name: 'a card as its user', token: card, userType: UserType.USER },
    { name: 'a YubiKey as its security officer', token: yubiKey, userType: UserType.SO },
  ])('unlocks $name, and logout locks it again', async ({ token, userType }) => {
    await open(token);
    // Returns an answer, not a result: it runs when the login or logout is requested, and replaces
    // the token before that request is answered.
    const setUser = (loginUser: UserType) => async () => {
      window.answers.token = { tokens: [{ ...token, loginUser }] };
      // The news holds no tokens itself. It makes the window ask for the list again, which then
      // gives the token with its new login state.
      await window.tell('TokenManager', { type: 'Token', event: 'Update', tokens: [] });
      return {};
    };
    window.answers.login = setUser(userType);
    window.answers.logout = setUser(UserType.UNKNOWN);

    await openMenu();
    await press('Login token');
    await expectToast(
      'Login tokenLogged into token. It will be logged out if there is no operation for 300 sec.',
    );
    await window.expectTexts('.token-lock', 'Unlocked');
    expect(window.asked('login')[0]?.parameter).toEqual({ tokenId: token.id, userType, pin: '' });

    // The first toast has to go, or the check of the logout would find two.
    await page.click('.toast button');
    await openMenu();
    await press('Logout token');
    await expectToast('Logout tokenLogged out successfully');
    await window.expectTexts('.token-lock', 'Locked');
    expect(window.asked('logout')[0]?.parameter).toEqual({ tokenId: token.id, userType: UserType.USER });
  });

  it('that the user cancels leaves the token locked and says so', async () => {
    await open(card);
    window.answers.login = () => {
      // The words come back unchanged in the toast, so this error is treated as a refusal with a
      // text of its own, not as an internal error.
      throw new Error('User canceled the login operation.');
    };
    await openMenu();
    await press('Login token');
    await expectToast('Login tokenUser canceled the login operation.');
    await window.expectTexts('.token-lock', 'Locked');
  });

  it('begins once, however often the keyboard asks for it', async () => {
    // A login that never ends, so the second round of keys comes while the first login is still
    // under way.
    window.answers.login = () => new Promise<object>(() => {});
    await open(software);
    for (let time = 0; time < 2; time++) {
      await page.focus('.quick-actions button');
      await page.keyboard.press('Enter');
      await window.expectTexts('.ant-dropdown-menu-item-active', 'Login token');
      await page.keyboard.press('Enter');
      // The menu must have closed before the next round, which opens it with the same key.
      await page.waitForSelector('.ant-dropdown-menu', { hidden: true });
    }
    expect(window.asked('login')).toHaveLength(1);
  });
});

it('offers a new PIN before the login to a token that wants one first', async () => {
  // The bit is added with |, so the card's other flags stay as they are. The token is still locked
  // when the dialog for the new PIN is opened.
  const flags = card.tokenInfo.flags | 0x80000;
  await open({ ...card, tokenInfo: { ...card.tokenInfo, flags } });
  await openMenu();
  await press('PIN management');
  await press('Change PIN', '.ant-dropdown-menu-submenu-popup');
  await page.waitForSelector('.hkw-modal input');
});

describe('a certificate in the table', () => {
  // Opens the menu of one row and returns the texts of the entries that show; those marked as
  // hidden are left out.
  const rowActions = async (token: TokenRecord, name: string) => {
    await open(token);
    const row = await page.waitForSelector(`.tableRow ::-p-text(${name})`);
    await row!.hover();
    await page.locator('.tableRow:hover .kit-actions button').click();
    await page.waitForSelector('.kit-menu');
    return window.textsOf('.kit-menu > :not([hidden])');
  };

  it.each([
    {
      name: 'Alice Example',
      token: unlocked,
      actions: ['Details', 'Export', 'Delete', 'Generate signature', 'Certificate status'],
    },
    {
      name: 'Alice Example',
      token: software,
      actions: ['Details', 'Export', 'Delete', 'Certificate status'],
    },
    {
      name: 'Halvern Example CA',
      token: unlocked,
      actions: ['Details', 'Export', 'Delete', 'Certificate status'],
    },
    { name: 'Alice Example (old)', token: software, actions: ['Details', 'Export', 'Delete'] },
  ])('$name, login $token.loginUser, offers $actions', async ({ name, token, actions }) => {
    expect(await rowActions(token, name)).toEqual(actions);
  });

  it('is marked when it has expired', async () => {
    await open(software);
    // The selector takes the names of marked rows only, so a mark on a valid certificate would add
    // a name and fail the test.
    await window.expectTexts('.tableRow:has([aria-label=Expired]) .cert-cn .cut-text', 'Alice Example (old)');
  });

  it('shows every value of its names, and what only a login tells', async () => {
    await open(unlocked);
    await chooseInRow('Alice Example', 'Details');
    await page.waitForSelector('.map-data');
    const details = await window.textsOf('.map-data > div');
    // A row's label and value run together in its text, hence "SubjectC=". Both OU values must be
    // there, and the & must show as itself.
    expect(details[0]).toBe(
      'SubjectC="CH", O="Halvern Example", OU="Research", OU="Team & Co", CN="Alice Example"',
    );
    expect(details.slice(-3)).toEqual([
      'Signature algorithmecdsa-with-SHA256 (1.2.840.10045.4.3.2)',
      'Private keyYes',
      'ExtractableYes',
    ]);
  });

  it('goes from the table once it is deleted', async () => {
    await open(unlocked);
    const [first, ...others] = exampleCertificates;
    // The certificate leaves the list when its deletion is requested and not before, so an early
    // disappearance can't come from this answer.
    window.answers.deleteCert = () => {
      window.answers.certificate = { certificates: others };
      return {};
    };
    await chooseInRow('Alice Example', 'Delete');
    await page.locator('.hkw-modal-footer .kit-button-destructive').click();
    await window.expectTexts(NAMES, 'Alice Example (old)', 'Halvern Example CA');
    expect(window.asked('deleteCert')[0]?.parameter).toEqual({ tokenId: first!.tokenId, certId: first!.id });
  });
});

it('shows the token that is chosen after a dialog of another one', async () => {
  // The card is listed beside the opened token, so that it can be chosen in the navigation without
  // loading the page anew.
  await open(unlocked, '.table-page', [card]);
  await chooseInRow('Alice Example', 'Certificate status');
  await press('Cancel', '.hkw-modal-footer');
  // The dialog's last words.
  await soon(() => expect(window.asked('Window EndCheck')).toHaveLength(1));
  await press('Work card', '.kit-nav');
  await window.expectTexts('h1', 'Work card');
  // Heading and table are both checked, as each could still show the token before.
  await window.expectTexts(NAMES, 'Alice on card');
});

it('closes a dialog when the user goes on to another token', async () => {
  await open(unlocked, '.table-page', [card]);
  await press('Work card', '.kit-nav');
  await window.expectTexts('h1', 'Work card');
  await openMenu();
  await press('PIN management');
  await press('Reset PIN', '.ant-dropdown-menu-submenu-popup');
  await page.waitForSelector('.hkw-modal');
  await page.goBack();
  await window.expectTexts('h1', unlocked.tokenInfo.label);
  // Checked without waiting: once the heading has changed to the other token, the dialog must
  // already be gone.
  expect(await page.$('.hkw-modal')).toBeNull();
});

it.each([
  {
    name: 'a program has the window load anew',
    // A function, because this table is built before beforeAll has opened the window.
    happen: () => window.tell('AppContext', { type: 'Window', event: 'Reload' }),
    next: '.table-page',
  },
  {
    name: 'a sign-in ends in the browser',
    happen: () => window.push('recv-sso', { success: true }),
    next: '.dashboard',
  },
])('leaves an open dialog to the user when $name', async ({ happen, next }) => {
  await open(unlocked);
  await chooseInRow('Alice Example', 'Delete');
  await page.waitForSelector('.hkw-modal');
  await happen();
  // There is no event for a reload that is held back, so half a second is given for one that would
  // come too early. The Close button pressed next must still exist after it.
  await new Promise((done) => setTimeout(done, 500));
  await press('Close', '.hkw-modal-footer');
  // The window as a whole, or its state.
  await soon(() => expect(window.asked('userInfo')).toHaveLength(1));
  // What was put off while the dialog was open happens after it has closed, and leads to a
  // different page in each case.
  await page.waitForSelector(next);
});

describe('"Back" from the dashboard', () => {
  // Leaves for the dashboard, waits until it stands, then goes one step back in the browser's
  // history.
  const goBackTo = async (heading: string) => {
    await press('Dashboard', '.kit-nav');
    await page.waitForSelector('.dashboard');
    await page.goBack();
    await window.expectTexts('h1', heading);
  };

  it('leads to the token that was open, also after a click on all tokens', async () => {
    await open(card);
    // This adds a step between the card's page and the dashboard, which "Back" must not end on.
    await press('Tokens', '.kit-nav');
    await goBackTo('Work card');
  });

  it('leads to the token also when the window has loaded anew', async () => {
    await open(card);
    await press('Dashboard', '.kit-nav');
    await page.waitForSelector('.dashboard');
    // Cleared so that the single FinishLoad awaited below belongs to the reload and not to
    // anything before it.
    window.requests.length = 0;
    await window.tell('AppContext', { type: 'Window', event: 'Reload' });
    await soon(() => expect(window.asked('Window FinishLoad')).toHaveLength(1));
    await page.waitForSelector('.dashboard');
    await page.goBack();
    await window.expectTexts('h1', 'Work card');
  });

  it('stays there when the token is gone', async () => {
    await open(card);
    window.answers.token = { tokens: [] };
    await window.tell('TokenManager', { type: 'Token', event: 'Update', tokens: [] });
    // The navigation must have lost the token before "Back" is tried, or the page could still find
    // it.
    await window.expectTexts('.kit-nav-sub');
    await goBackTo('Dashboard');
  });
});

it('opens a dialog again that still fades', async () => {
  await open(unlocked);
  await chooseInRow('Alice Example', 'Delete');
  await press('Close', '.hkw-modal-footer');
  // Opened while the first dialog is still on its way out. After the wait exactly one must be
  // left: the old one gone, the new one not taken with it.
  await chooseInRow('Alice Example', 'Delete');
  // As long as a dialog takes to go.
  await new Promise((done) => setTimeout(done, 600));
  expect(await page.$$('.hkw-modal')).toHaveLength(1);
});

describe('while its page is open, a token', () => {
  const path = () => page.evaluate(() => location.pathname);
  // News of removable tokens. Another card always stands first, so the page has to look through
  // the whole list for its own label instead of taking the first entry.
  const plugged = (event: 'inserted' | 'removed', tokenLabel: string) => ({
    type: 'Token',
    event: 'RemovableTokens',
    tokens: [
      { tokenLabel: 'Some card', event: 'inserted' },
      { tokenLabel, event },
    ],
  });
  // This says that something has changed, but not what; the window has to ask for the tokens
  // itself.
  const update = { type: 'Token', event: 'Update', tokens: [] };

  it.each([
    { name: 'of the same name', own: card.tokenInfo, other: { serialNumber: 'another' } },
    {
      name: 'without a number',
      own: { ...card.tokenInfo, serialNumber: '' },
      other: { serialNumber: '', label: 'Other card' },
    },
  ])('that is pulled out leads back to the dashboard, another one $name does not', async ({ own, other }) => {
    const token = { ...card, tokenInfo: own };
    // Each case leaves the two cards one thing to tell them apart besides the id: the serial
    // number where the labels are equal, the label where the numbers are empty.
    const second = { ...card, id: 'ETOKEN-1', tokenInfo: { ...own, ...other } };
    await open(token, '.table-page', [second]);
    window.answers.token = { tokens: [token] };
    // In the first case both cards are called "Work card", so the news can't tell which one went.
    // The list, which still holds the open token, has to decide.
    await window.tell('TokenManager', plugged('removed', second.tokenInfo.label));
    // Proof that the page has dealt with the news. Without it the path would be compared before
    // anything could have changed.
    await soon(() => expect(window.asked('certificate')).toHaveLength(1));
    await page.waitForSelector('.table-page');
    expect(await path()).toBe('/tokens/etoken/ETOKEN-0');
    // This time the open token is missing from the list and the other one remains, so the page has
    // nothing left to show.
    window.answers.token = { tokens: [second] };
    await window.tell('TokenManager', plugged('removed', 'Work card'));
    await page.waitForSelector('.dashboard');
    expect(await path()).toBe('/dashboard');
  });

  it('whose card moves up, as one before it is pulled out, stays open', async () => {
    const named = (label: string) => ({ ...card.tokenInfo, label, serialNumber: label });
    const second = { ...card, tokenInfo: named('Second') };
    await open({ ...second, id: 'ETOKEN-1' }, '.table-page', [{ ...card, tokenInfo: named('First') }]);
    // With the first card gone, the second one is listed under its id: opened as ETOKEN-1, it is
    // now ETOKEN-0. Label and serial number stay "Second", and the path must follow the card.
    window.answers.token = { tokens: [second] };
    await window.tell('TokenManager', plugged('removed', 'First'));
    await window.expectTexts(NAMES, 'Alice on card');
    await window.expectTexts('h1', 'Second');
    expect(await path()).toBe('/tokens/etoken/ETOKEN-0');
  });

  it.each([
    {
      name: 'all tokens are chosen in the navigation',
      happen: async () => {
        await press('Tokens', '.kit-nav-link');
        // Choosing all tokens makes the page ask for the certificates again, while the request
        // before is still waiting.
        await soon(() => expect(window.asked('certificate')).toHaveLength(1));
      },
    },
    {
      name: 'it leaves the list',
      happen: async () => {
        window.answers.token = { tokens: [] };
        await window.tell('TokenManager', update);
        await window.expectTexts('.kit-nav-sub');
      },
    },
  ])('shows its certificates even if $name while they load', async ({ happen }) => {
    let finish = () => {};
    // A gate for the certificates: the requests wait on the same promise until the test calls
    // finish().
    const isFinished = new Promise<void>((resolve) => {
      finish = resolve;
    });
    const answer = vi.fn(async () => {
      await isFinished;
      return { certificates: exampleCertificates };
    });
    window.answers.certificate = answer;
    // The table can't appear while the answer is held back, so the spinner is the sign to wait
    // for.
    await open(card, '.app-page .hkw-spinner');
    await soon(() => expect(answer).toHaveBeenCalledTimes(1));
    // The first request may have reached the log after open() had emptied it. Cleared again, the
    // log counts from zero for what happens next.
    window.requests.length = 0;
    await happen();
    finish();
    await window.expectTexts(NAMES, 'Alice on card');
  });

  it('that changes leaves a dialog in which the user has begun to type', async () => {
    await open(unlocked);
    await openMenu();
    await press('PIN management');
    await press('Change PIN', '.ant-dropdown-menu-submenu-popup');
    await page.locator('.hkw-modal input').fill('1234');
    await window.tell('TokenManager', update);
    await soon(() => expect(window.asked('token')).toHaveLength(1));
    // The request shows that the news has arrived. The extra time lets a redraw that would empty
    // the field take place before the field is read.
    await new Promise((done) => setTimeout(done, 300));
    expect(await page.$eval('.hkw-modal input', (field) => (field as HTMLInputElement).value)).toBe('1234');
    await press('Close', '.hkw-modal-footer');
    await soon(() => expect(window.asked('certificate').length).toBeGreaterThan(0));
    await page.waitForSelector('.table-page');
  });

  it('that gets another certificate leaves its table in the order that the user has chosen', async () => {
    await open(unlocked);
    const names = await window.textsOf(NAMES);
    await page.click('[aria-label^="Sort Subject (CN)"]');
    // One click sorts downwards. toSorted() returns a copy, so names keeps the first order for the
    // comparison further down.
    await window.expectTexts(NAMES, ...names.toSorted().toReversed());
    window.answers.certificate = {
      certificates: [...exampleCertificates, { ...exampleCertificates[0]!, id: 'new' }],
    };
    await window.tell('TokenManager', update);
    // The new certificate is a copy of the first, so its name is expected twice, and at its place
    // in the chosen order, not at the end.
    await window.expectTexts(NAMES, ...[...names, names[0]!].toSorted().toReversed());
    // localStorage outlives the loading of a page, so the order chosen here could otherwise reach
    // the tests that follow.
    await page.evaluate(() => localStorage.clear());
  });

  it('that loses a certificate leaves the keyboard at the one where it was', async () => {
    await open(unlocked);
    await page.focus('.tableRow:nth-child(2) .kit-actions button');
    // The certificate above the focused one goes, so the focused row moves from second to first
    // place. The focus has to follow the certificate, not the position.
    window.answers.certificate = { certificates: exampleCertificates.slice(1) };
    await window.tell('TokenManager', update);
    await window.expectTexts(NAMES, 'Alice Example (old)', 'Halvern Example CA');
    await window.expectTexts('.tableRow:has(:focus) .cert-cn .cut-text', 'Alice Example (old)');
  });

  it('that loses a certificate far down leaves the keyboard there in view', async () => {
    const certificates = Array.from({ length: 90 }, (_, at) => ({ ...exampleCertificates[0]!, id: `${at}` }));
    window.answers.certificate = { certificates };
    await open(unlocked);
    await page.focus('.tableRow:nth-child(60) .kit-actions button');
    // Index 59 is the sixtieth row, the one with the keyboard. The certificate with the id "60"
    // moves into its place, and 89 are left.
    window.answers.certificate = { certificates: certificates.toSpliced(59, 1) };
    await window.tell('TokenManager', update);
    await soon(async () => expect(await page.$$('.tableRow')).toHaveLength(89));
    const isInView = () =>
      page.$eval('.tableRow:nth-child(60) :focus', (button) => {
        const table = button.closest('.kit-table')!.getBoundingClientRect();
        const { top, bottom } = button.getBoundingClientRect();
        // The focused button must lie wholly between the edges of the table, which scrolls by
        // itself. Being inside the window would not be enough.
        return top > table.top && bottom < table.bottom;
      });
    await soon(async () => expect(await isInView()).toBe(true));
  });

  describe('with more certificates than a page of its table holds', () => {
    // A page holds 100 rows, so these make a full page and a second one of 50.
    const certificates = Array.from({ length: 150 }, (_, at) => ({
      ...exampleCertificates[0]!,
      id: `${at}`,
    }));
    const expectRows = (count: number) =>
      soon(async () => expect(await page.$$('.tableRow')).toHaveLength(count));
    // Shortens or lengthens the list while the page stays open, as a token that changes would.
    const change = async (count: number) => {
      window.answers.certificate = { certificates: certificates.slice(0, count) };
      await window.tell('TokenManager', update);
    };

    it('shows the next page from its beginning', async () => {
      window.answers.certificate = { certificates };
      await open(unlocked);
      // The first page is scrolled to its end, so that a position carried over to the second page
      // would show as a scrollTop above 0.
      await page.$eval('.kit-table', (table) => table.scrollTo(0, table.scrollHeight));
      await page.click('.ant-pagination-item-2');
      await expectRows(50);
      expect(await page.$eval('.kit-table', ({ scrollTop }) => scrollTop)).toBe(0);
    });

    it('stays on the first page once the second one has gone', async () => {
      // 101 certificates put a single row on the second page. At 100 that page is gone and the
      // first one shows. At 102 it exists again, but the table must stay where it is, hence
      // "Showing 100 of 102".
      window.answers.certificate = { certificates: certificates.slice(0, 101) };
      await open(unlocked);
      await page.click('.ant-pagination-item-2');
      await expectRows(1);
      await change(100);
      await expectRows(100);
      await change(102);
      await window.expectTexts('.kit-table-footer > span', 'Showing 100 of 102');
    });
  });

  it('that is exchanged for another card stays the one that an open dialog speaks of', async () => {
    await open(card);
    await chooseInRow('Alice on card', 'Delete');
    await page.locator('.hkw-modal p').click();
    // Same id, same label, another serial number: a different card in the same place.
    const tokenInfo = { ...card.tokenInfo, serialNumber: 'another' };
    window.answers.token = { tokens: [{ ...card, tokenInfo }] };
    await window.tell('TokenManager', update);
    await soon(() => expect(window.asked('token')).toHaveLength(1));
    await page.click('.hkw-modal-footer [type=submit]');
    await soon(() => expect(window.asked('deleteCert')).toHaveLength(1));
    const { serialNumber } = card.tokenInfo;
    // The request names the card by the serial number it had when the dialog was opened, although
    // the list meanwhile gives another number for that id.
    expect(window.asked('deleteCert')[0]!.card).toEqual({ tokenId: card.id, serialNumber });
  });

  describe('whose place another card has taken', () => {
    const other = { ...card, tokenInfo: { ...card.tokenInfo, label: 'Other card', serialNumber: 'another' } };
    const openDialogOf = async (token: TokenRecord) => {
      await open(token);
      await chooseInRow('Alice on card', 'Delete');
      await page.waitForSelector('.hkw-modal');
    };
    // Sets the list and sends all the news in one call. Each piece makes the window ask for the
    // tokens once, so the count must rise by exactly their number before the test goes on.
    const readAnew = async (tokens: TokenRecord[], ...news: object[]) => {
      const before = window.asked('token').length;
      window.answers.token = { tokens };
      await window.tell('TokenManager', ...news);
      await soon(() => expect(window.asked('token').length).toBe(before + news.length));
    };

    it('shows again when it is put back while a dialog is open', async () => {
      await openDialogOf(card);
      await readAnew([other], plugged('removed', 'Work card'));
      // The card comes back under a new id, as the other one now holds ETOKEN-0. The path moves to
      // ETOKEN-1 while the dialog is still open.
      await readAnew([other, { ...card, id: 'ETOKEN-1' }], plugged('inserted', 'Work card'));
      await soon(async () => expect(await path()).toBe('/tokens/etoken/ETOKEN-1'));
      await press('Close', '.hkw-modal-footer');
      await window.expectTexts('h1', 'Work card');
      await window.expectTexts('.kit-nav-sub[aria-current=page]', 'Work card');
    });

    it('leads back to the dashboard after the dialog, also if nobody tells that it is gone', async () => {
      await openDialogOf(card);
      // A plain update doesn't mention a removal; the changed list is the only hint. The
      // navigation already shows the other card, while the heading stays with the old one until
      // the dialog is closed.
      await readAnew([other], update);
      await window.expectTexts('.kit-nav-sub', 'Other card');
      await window.expectTexts('h1', 'Work card');
      await press('Close', '.hkw-modal-footer');
      await page.waitForSelector('.dashboard');
    });

    it('shows nothing of it while the certificates of the other one load', async () => {
      const second = { ...other, id: 'ETOKEN-1', tokenInfo: { ...other.tokenInfo, label: 'Second card' } };
      await open(card, '.table-page', [second]);
      // From here on no certificates arrive, so the page can't get past the spinner, and a heading
      // could only be a leftover.
      window.answers.certificate = () => new Promise<object>(() => {});
      await press('Second card', '.kit-nav-sub');
      await page.waitForSelector('.app-page .hkw-spinner');
      await readAnew([other, second], update);
      // The other card has the id of the card opened first, and so the same path. What was loaded
      // for that path belongs to the old card and must not show.
      await press('Other card', '.kit-nav-sub');
      await soon(async () => expect(await path()).toBe('/tokens/etoken/ETOKEN-0'));
      await page.waitForSelector('.app-page .hkw-spinner');
      expect(await window.textsOf('h1')).toEqual([]);
    });
  });

  it('that changes shows its new certificates behind an open dialog', async () => {
    await open(unlocked);
    await chooseInRow('Alice Example', 'Certificate status');
    // One certificate is left, so the change can be seen in the table while the dialog stays in
    // front of it.
    window.answers.certificate = { certificates: exampleCertificates.slice(0, 1) };
    await window.tell('TokenManager', update);
    await window.expectTexts(NAMES, 'Alice Example');
    expect(await page.$('.hkw-modal')).not.toBeNull();
    // Its servers can take longer than the next news.
    expect(window.asked('TokenCommand GetCertStatus')).toHaveLength(1);
  });

  it.each([
    { name: 'goes', events: ['removed'], next: '.dashboard' },
    { name: 'goes and comes back', events: ['removed', 'inserted'], next: '.table-page' },
  ] as const)(
    'that $name leaves its new management key in view until the user closes it',
    async ({ events, next }) => {
      await open(yubiKey);
      window.answers['TokenCommand GetSupportedKeyAlgo'] = { data: ['AES256'] };
      // The token is taken out, and in the second case put back, before the reset is answered. The
      // new key thus reaches a page whose token has already gone or changed.
      window.answers.resetpin = async () => {
        window.answers.token = { tokens: events.length === 1 ? [] : [yubiKey] };
        // One call with the update first: the second case tells update, removed, inserted, in this
        // order.
        await window.tell('TokenManager', update, ...events.map((event) => plugged(event, 'Work card')));
        return { managementKey: '0badc0ffee' };
      };
      await openMenu();
      await press('PIN management');
      await press('Reset PIN', '.ant-dropdown-menu-submenu-popup');
      await page.locator('.hkw-modal .dropdown-select button').click();
      await press('AES256', '.dropdown-select-list');
      await page.locator('#resetPIN').fill('12345678');
      await page.locator('.hkw-modal-footer [type=submit]').click();

      // Gives undefined when there is no dialog, so the checks compare with true instead of just
      // looking for a value.
      const showsKey = () =>
        page.evaluate(() => document.querySelector('.hkw-modal')?.textContent?.includes('0badc0ffee'));
      await soon(async () => expect(await showsKey()).toBe(true));
      await window.tell('TokenManager', update);
      // Where the token only goes, two pieces of news came with the reset, so a third request
      // answers the one just told. The key must still be there after it.
      await soon(() => expect(window.asked('token').length).toBeGreaterThan(2));
      expect(await showsKey()).toBe(true);
      await press('Close', '.hkw-modal-footer');
      await soon(async () => expect(await page.$('.hkw-modal')).toBeNull());
      // Closing the dialog lets the page catch up: to the dashboard without the token, to its
      // table if it is back.
      await page.waitForSelector(next);
    },
  );
});
