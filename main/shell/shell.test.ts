/*
 * Takes the shell from a refused start to its end and reads the evidence from the windows, boxes,
 * tray and log lines that were recorded. The first group checks what stops a start. The second
 * starts the program once in beforeAll and shares that instance among its tests, so they depend on
 * order and must put back what they change, such as the language or a mocked lookup; the last one
 * quits. Requests and PINs enter by the channels that windows use, and tokens made by the harness
 * stand behind the PIN tests.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { join } from 'node:path';
import { beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { CertProfileRecord } from '../../common/cert-profile';
import type { PartialConfiguration } from '../../common/configuration';
import { UserType } from '../../common/enums';
import { IPCMessage } from '../../common/ipc-message';
import { useDesktop } from '../../platform/desktop';
import {
  ExitError,
  RecordingDesktop,
  RecordingDock,
  type RecordingWindow,
} from '../../platform/desktop/fixture/recording';
import type { MenuItem } from '../../platform/desktop/types';
import { appVersion } from '../../platform/host';
import { configure, keyStore } from '../../testbed/harness/key-stores';
import { makeToken, PIN, SO_PIN } from '../../testbed/harness/tokens';
import { NotifyManager } from '../automation/notices/notify-manager';
import type { Cached } from '../core/cache';
import { ConfigManager } from '../core/config/config-manager';
import { TOKEN_DIR } from '../core/context-utils';
import { Logger } from '../core/logger';
import { type CmdResponse, ShellExec } from '../core/shell-exec';
import { dispatcherPort, LOCAL_PORTS, listen } from '../localapi/server/ports';
import { ProfileManager } from '../server/records/profile-manager';
import { AuthMgmtService } from '../server/sign-in/auth-mgmt-service';
import { DeviceToken } from '../token/kinds/device-token';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import { handleError } from './critical-error';
import { IPCClient } from './ipc-client';
import { loadSequence } from './load-sequence';
import { PINDialog } from './pin-dialog';
import { requirePowerShell } from './start-checks';

/** The whole shell on a desktop that only records. The test plays the user, the windows and the system. */

vi.mock(import('../../platform/cryptoki/load'), async (original) =>
  (await import('../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
// The shell takes its platform from this variable, so the tests can play several systems on one
// machine.
vi.stubEnv('HKW_PLATFORM', 'mac');

const desktop = new RecordingDesktop();
desktop.dock = new RecordingDock();
// Must come before the shell opens a window, box or tray, since it takes its desktop from here.
useDesktop(desktop);
const context = () => AppContext.getInstance();
/**
 * Much of the shell works on after an event has returned, so a state is polled every 10 ms for up
 * to 10 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 10 });

/**
 * Grows over the whole run at the most detailed level. The tests that no PIN or code is logged
 * search all of it.
 */
const lines: string[] = [];
function recordLog(): void {
  Logger.getInstance().setTarget({
    level: 'silly',
    write: (level, name, line) => lines.push(`${level} ${name}.${line}`),
  });
}

/**
 * The opening is awaited last, since the test itself plays the window that reports its loading:
 * awaiting it at once would leave nobody to send FinishLoad. The window has to exist before that
 * request can be sent in its name.
 */
async function openDashboard(): Promise<RecordingWindow> {
  const opening = context().openWaitFocusDashboard();
  await eventually(() => expect(context().dashboard).toBeDefined());
  const window = context().dashboard as RecordingWindow;
  await request('Window', { event: 'FinishLoad' });
  await opening;
  return window;
}

/**
 * The request goes out from the window at index 0 whatever name `from` carries, so a test can
 * claim to be another window.
 */
const request = (type: string, parameter: object, from = 'Dashboard') =>
  desktop.invoke('main', { from, parameter: { type, ...parameter } }, desktop.windows[0]);

describe('The program refuses to start', () => {
  // Empties the boxes first, so that what it returns was shown by this start alone. Leaving the
  // program appears as a thrown ExitError, which lets the test process live on.
  const refusal = async () => {
    desktop.boxes.length = 0;
    await expect(loadSequence()).rejects.toThrow(ExitError);
    expect(desktop.exitCode).toBe(1);
    return desktop.boxes.map(({ message }) => message);
  };

  it('beside a running instance, and says so except on Windows and for an address that it has handed over', async () => {
    desktop.isSecondInstance = true;
    expect(await refusal()).toEqual([expect.stringContaining('already running')]);
    // An address among the arguments is left to the running instance, so no box is due.
    process.argv = ['node', 'main.js', 'hvkeyward:/oauth2/callback?code=x'];
    expect(await refusal()).toEqual([]);
    // The address goes again, so that the silence checked next is owed to Windows alone.
    process.argv.pop();
    vi.stubEnv('HKW_PLATFORM', 'win');
    expect(await refusal()).toEqual([]);
    // Put back, or the later starts on this desktop would count as second instances too.
    desktop.isSecondInstance = false;
  });

  // Each row changes part of a good answer with code 0. The outputs 7, nothing and 5.1 are
  // refused, and so is 5 with exit code 1; 5 with code 0 passes even beside an error text.
  it.each<Partial<CmdResponse> & { isRefused?: boolean }>([
    { stdout: '7\r\n' },
    { stdout: '' },
    { stdout: '5', code: 1 },
    { stdout: '5.1' },
    // So it answers where a company limits its language.
    { stdout: '5\r\n', error: 'Impossible de définir la propriété.', isRefused: false },
  ])('when the probe for PowerShell 5 answers %j', async ({ isRefused = true, ...answer }) => {
    const response = { success: true, error: '', stdout: '', code: 0, ...answer };
    const run = vi.spyOn(ShellExec.getInstance(), 'runCmd').mockResolvedValue(response);
    // Runs even if an expectation fails, as the spied instance is shared with the rest of the
    // tests.
    onTestFinished(() => run.mockRestore());
    desktop.boxes.length = 0;
    const check = requirePowerShell();
    // Returned to the runner, so that a rejection fails the one row that has to pass.
    if (!isRefused) return check;
    await expect(check).rejects.toThrow(ExitError);
    expect(desktop.boxes).toMatchObject([{ message: expect.stringContaining('PowerShell') }]);
  });

  it('while something else holds the ports of the local API', async () => {
    const servers = new Map<number, Server>();
    const hold = async (port: number) => {
      // Answers 404 to everything, so the port is taken by something that does not behave like the
      // local API.
      const server = createServer((_, response) => response.writeHead(404).end());
      servers.set(port, server);
      // A program that runs on this machine may hold it already.
      await listen(server, port, 'localhost').catch(() => {});
    };
    vi.stubEnv('HKW_PLATFORM', 'lin');
    await hold(dispatcherPort());
    expect(await refusal()).toEqual([expect.stringContaining('old version')]);
    // This port is freed first, or the start would stop at it again and not get as far as the
    // other ports.
    servers.get(dispatcherPort())?.close();
    await Promise.all(LOCAL_PORTS.map(hold));
    expect(await refusal()).toEqual([expect.stringContaining('PORT')]);
    for (const server of servers.values()) server.close();
  });
});

describe('The running program', () => {
  // Starts the program once for the whole group. loadSequence prepares it and desktop.start sets
  // the rest going, so the spies on single steps are placed between the two.
  beforeAll(async () => {
    vi.stubEnv('HKW_PLATFORM', 'mac');
    vi.stubEnv('NODE_EXTRA_CA_CERTS', '/absent/ca.pem');
    configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false }));
    process.argv = ['node', 'main.js'];
    await loadSequence();
    // Lines are gathered from here on; the message of readiness awaited below is one of them.
    recordLog();
    // One step fails, and the later ones run all the same.
    vi.spyOn(context(), 'initialize').mockRejectedValueOnce(new Error('no memory'));
    // Spied on without being replaced: the promise of the real call is read below.
    const checkDeviceToken = vi.spyOn(DeviceToken.prototype, 'verifyLoginAndUpdatePin');
    // Only p1 is for import, so only its offer may be withdrawn. With p2 beside it, a start that
    // withdraws them all would be noticed.
    const profiles = [{ id: 'p1', isForImport: true }, { id: 'p2' }] as Cached<CertProfileRecord>[];
    vi.spyOn(ProfileManager.getInstance(), 'getAll').mockResolvedValue(profiles);
    const withdraw = vi.spyOn(NotifyManager.getInstance(), 'removeUnique');
    desktop.start();
    await eventually(() => expect(lines.join('\n')).toContain('Now Application is ready'));
    // Awaits what the first call returned: no success, but no error text either, so there is
    // nothing to tell the user.
    expect(await checkDeviceToken.mock.results[0]?.value).toEqual({ success: false, error: '' });
    expect(desktop.boxes.at(-1)).toMatchObject({ type: 'error', message: 'no memory' });
    // The start may withdraw other notices too, so only ids with this prefix count.
    const offers = withdraw.mock.calls.flat().filter((id) => id.startsWith('EnrollCertAction'));
    expect(offers).toEqual(['EnrollCertAction-p1']);
    // The planned failure was good for one call, so this reload leaves a working program to the
    // tests that follow.
    await context().reload();
  });

  const labels = (menu: MenuItem[]) => menu.map((item) => ('label' in item ? item.label : '-'));
  // Walks the tray menu along the labels and clicks the last one. The menu is read anew on each
  // call, because a change of language replaces its labels. The click's result is returned, so
  // that a test can await it or expect its rejection.
  const click = (...path: string[]) => {
    let items = desktop.trays[0]!.menu;
    for (const label of path) {
      const item = items.find((each) => 'label' in each && each.label === label);
      // A submenu is entered, not clicked, so a path that ends at one runs out of labels and
      // throws below.
      if (item?.type === 'submenu') items = item.items;
      else if (item && 'click' in item) return item.click();
    }
    throw new Error(`No entry ${path}`);
  };

  it('waits in the tray, registered with the system, without a window', () => {
    expect(context().activated).toBe(true);
    expect(desktop.opens).toMatchObject({ scheme: 'hvkeyward', extension: 'smpb' });
    expect(desktop.opensAtLogin).toBe(true);
    expect(desktop.trays).toMatchObject([{ toolTip: 'Halvern Keyward' }]);
    expect(desktop.windows).toEqual([]);
  });

  it('opens one dashboard, however it is asked, and lives on when it closes', async () => {
    const window = await openDashboard();
    expect(window.options).toMatchObject({
      title: `Halvern Keyward (V${appVersion()})`,
      width: 1024,
      height: 768,
    });
    // Lowered by hand, so that the wait below proves that the second start brought the window to
    // the front.
    window.isFocused = false;
    desktop.emit('second-instance', ['node', 'main.js', 'hvkeyward://dashboard/'], '/', undefined);
    await eventually(() => expect(window.isFocused).toBe(true));
    expect(desktop.openWindows).toHaveLength(1);

    window.close();
    // Both must be reset on closing: openDashboard waits for a dashboard to be there and would
    // otherwise take the closed one.
    expect([context().dashboard, context().dashboardLoaded, desktop.exitCode]).toEqual([undefined, false, 1]);
    // Counted beforehand, since only the difference matters. A second start without an address
    // pops up the tray menu and opens no window.
    const { popUps } = desktop.trays[0]!;
    desktop.emit('second-instance', ['node', 'main.js'], '/', undefined);
    await eventually(() => expect(desktop.trays[0]!.popUps).toBe(popUps + 1));
  });

  it('shows no dashboard of another version than its own', async () => {
    // The package names version 0.0.1 once, line break included, which is not the program's own.
    vi.spyOn(context(), 'getPackagedVersion').mockResolvedValueOnce('0.0.1\n');
    await context().openWaitFocusDashboard();
    expect(context().dashboard).toBeUndefined();
    expect(desktop.boxes.at(-1)).toMatchObject({ type: 'warning' });
  });

  it('ignores addresses that mean nothing, and keeps what they carry out of the log', async () => {
    const [boxes, windows] = [desktop.boxes.length, desktop.windows.length];
    // One address that can't be parsed, one with an unknown path and a query, and one with a
    // fragment. The last two carry the code that must stay out of the log.
    for (const address of ['hvkeyward://[', 'hvkeyward:/unknown?code=c0de-4711', 'hvkeyward:x#c0de-4711']) {
      // Both ways in are tried: the arguments of a second start and the system's open-url event.
      // Awaiting what the listeners return means that the handling is over before the checks.
      await Promise.all(desktop.emit('second-instance', ['node', address], '/', undefined));
      await Promise.all(desktop.emit('open-url', address));
    }
    expect([desktop.boxes.length, desktop.windows.length]).toEqual([boxes, windows]);
    // The path may be logged, which also proves that the address was handled at all; what follows
    // the ? or # may not.
    expect(lines.join('\n')).toContain('hvkeyward:/unknown');
    expect(lines.join('\n')).not.toContain('c0de-4711');
  });

  it('follows a link to sign in only once the tokens are there', async () => {
    const follow = vi.spyOn(AuthMgmtService.getInstance(), 'processUrl').mockResolvedValueOnce();
    // Plays the time in which the tokens are still being loaded.
    context().activated = false;
    const opening = Promise.all(desktop.emit('open-url', 'hvkeyward://signin?type=sso'));
    // Checked while the program is still inactive; the count at the end alone would not show a
    // link followed too early.
    expect(follow).not.toHaveBeenCalled();
    context().activated = true;
    await opening;
    expect(follow).toHaveBeenCalledOnce();
  });

  it('speaks the language chosen in its menu, and tells the windows', async () => {
    expect(labels(desktop.trays[0]!.menu)).toEqual(['Dashboard', 'Update', 'Language', 'About', '-', 'Exit']);
    const window = await openDashboard();
    // The first choice fails while it is saved. The rejection must reach the click, and the menu,
    // built again by updateMenu, must still be in English.
    vi.spyOn(ConfigManager.getInstance(), 'update').mockImplementationOnce(() => {
      throw new Error('No space left on device');
    });
    await expect(click('Language', 'Deutsch')).rejects.toThrow('No space left');
    context().updateMenu();
    expect(labels(desktop.trays[0]!.menu)).toContain('Language');
    await click('Language', 'Deutsch');
    expect(labels(desktop.trays[0]!.menu)).toContain('Sprache');
    const news = window.sent.map(({ args }) => JSON.parse(String(args[0])));
    // The two senders name the language in different places, so either is taken. Exactly two
    // messages are due, which means that the failed attempt has sent none.
    expect(
      news.map(({ from, parameter }) => [from, parameter.langCode ?? parameter.config?.setting.locale]),
    ).toEqual([
      ['ConfigManager', 'de'],
      ['Menu', 'de'],
    ]);
    // The label is German by now, so the way back starts at 'Sprache'. Later tests look for
    // English labels again.
    await click('Sprache', 'English');
    await click('Update', 'Enable Auto Update');
    expect(ConfigManager.getInstance().getConfig().setting).toMatchObject({ locale: 'en', autoUpdate: true });
    window.close();
  });

  it('leaves it to the dashboard when to load anew for a command', async () => {
    const window = await openDashboard();
    await request('Command', { command: '{"command":"/api/v1/reload"}' });
    const { from, parameter } = JSON.parse(String(window.sent.at(-1)?.args[0]));
    expect([from, parameter]).toEqual(['AppContext', { type: 'Window', event: 'Reload' }]);
    // Still the one load of the opening: the shell has only asked for a reload and not loaded the
    // page itself.
    expect(window.loads).toHaveLength(1);
    window.close();
  });

  it('loads the dashboard anew after a change of key stores, even when a manager fails', async () => {
    const window = await openDashboard();
    vi.spyOn(TokenManager.getInstance(), 'start').mockRejectedValueOnce(new Error('broken library'));
    // Another friendly name is change enough to set off a reload, in which the token manager then
    // fails once.
    configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false, friendlyName: 'Another' }));
    await eventually(() => expect(window.loads).toHaveLength(2));
    expect(window.sent.map(({ channel }) => channel)).toContain('recvoverlay');
    expect(context().activated).toBe(false);
    // The failure is used up, so a second reload makes the program active again for the tests that
    // follow.
    await context().reload();
    expect(context().activated).toBe(true);
    window.close();
  });

  // Each row holds a type, a parameter and the part of the reply that counts. Refusals here are
  // replies with an error or without success; the table after this one holds those that reject.
  it.each([
    ['Command', { command: '{"command":"/api/v1/none"}' }, { data: { success: true, error: '' } }],
    ['Config', { event: 'Get' }, { data: { setting: { locale: 'en' } } }],
    ['Config', { event: 'Update', config: { setting: { locale: 'en' } } }, { success: true }],
    ['Config', { event: 'Update', config: { setting: { locale: 5 } } }, { error: 'Invalid language' }],
    ['Config', { event: 'Update' }, { success: false, error: 'No config found in parameter.' }],
    ['Config', { event: 'Drop' }, { success: false, error: 'Invalid event: Drop' }],
    ['OpenLink', { url: 'https://example.org/a' }, { success: true }],
    ['OpenLink', { url: 'file:///etc/passwd' }, { success: false }],
    ['OpenLink', { url: 'hvkeyward://dashboard' }, { success: false }],
    ['Window', { event: 'Resize' }, { success: true }],
    ['KeyStoreCommand', { event: 'EnableKeyStore', keyStoreId: ' ' }, { error: 'Invalid keyStoreId' }],
    ['KeyStoreCommand', { event: 'Drop', keyStoreId: 'HVSWKS' }, { error: 'Unsupported event' }],
    ['TokenCommand', { tokenId: 'HVSWKS-0' }, { error: 'Invalid parameter' }],
    [
      'TokenCommand',
      { event: 'GetTokenPinStatus', tokenId: 'X-0' },
      { error: expect.stringContaining('No token found for X-0') },
    ],
  ])('answers the request %s %j', async (type, parameter, reply) => {
    const answer = await request(type, parameter);
    expect(answer).toMatchObject({ orgMsg: { parameter: { type, ...parameter } }, ...reply });
    // Checked after each row: the file and hvkeyward addresses must not have reached the system,
    // whatever the reply says.
    expect(desktop.openedLinks.filter((link) => !link.startsWith('https:'))).toEqual([]);
  });

  // These reject instead of replying. Broken JSON throws inside the command, and the other rows
  // name a pair of window and type that is not registered, such as Config for EnrollWindow.
  it.each([
    ['Dashboard', { type: 'Command', command: 'no JSON' }, /JSON/],
    ['Dashboard', { type: 'Unknown' }, 'Command not yet implemented'],
    ['EnrollWindow', { type: 'Config', event: 'Get' }, 'Command not yet implemented'],
    ['PinPad', { type: 'Window' }, 'Command not yet implemented'],
  ])('fails a request of %s for %j', async (from, { type, ...parameter }, error) => {
    await expect(request(type, parameter, from)).rejects.toThrow(error);
  });

  it('takes its own settings back from a window, but no library of its choice', async () => {
    const { data: config } = (await request('Config', { event: 'Get' })) as { data: PartialConfiguration };
    const update = (keystores: unknown) =>
      request('Config', { event: 'Update', config: { ...config, keystores } });
    const driver = { osx: '/home/user/Downloads/library.dylib' };
    const [known] = config.keystores;
    // Four values to refuse: a good entry beside one with an unknown id, a known id with another
    // driver, an entry that is null, and a number in place of a list.
    for (const keystores of [[known, { ...known, id: 'NEW' }], [{ ...known, driver }], [null], 5]) {
      expect(await update(keystores)).toMatchObject({ success: false, error: 'Invalid key stores' });
    }
    // The refused updates have left no trace, not even of the valid settings sent along with them.
    expect(ConfigManager.getInstance().getPartial()).toEqual(config);
    // The same list unchanged is accepted, because each id and driver equals the stored one.
    expect(await update(config.keystores)).toMatchObject({ success: true });
  });

  it('repeats a request without its PINs', async () => {
    // No token has this id, so the request fails, and even the failed reply must leave out the
    // PIN.
    const reply = await request('TokenCommand', { event: 'ChangePin', tokenId: 'X-0', userOldPin: PIN });
    expect(reply).toMatchObject({ orgMsg: { parameter: { event: 'ChangePin', tokenId: 'X-0' } } });
    expect(JSON.stringify(reply)).not.toContain(PIN);
  });

  it('fails an invocation without a message', async () => {
    await expect(desktop.invoke('main', undefined, desktop.windows[0])).rejects.toThrow('Argument not found');
  });

  it('registers a token, and passes on why it did not', async () => {
    const token = await makeToken();
    // Registration is refused unless the id contains HVSWKS or PWK, so the token gets a fitting
    // one.
    vi.spyOn(TokenManager.getInstance(), 'getToken').mockReturnValue(
      Object.assign(token, { id: 'HVSWKS-9' }),
    );
    // The stubbed platform is a Mac, where this method does the registration and not
    // registerProvider.
    const register = vi.spyOn(token, 'registerToken');
    for (const result of [
      { success: true, error: '' },
      { success: false, error: 'Installed already' },
    ]) {
      register.mockResolvedValueOnce(result);
      const reply = await request('TokenCommand', { event: 'RegisterToken', regType: 'register' });
      // The outcome appears twice: on the reply itself and in its data.
      expect(reply).toMatchObject({ ...result, data: result });
    }
    // The manager is shared, and a lookup left mocked would hand this token to the tests that
    // follow.
    vi.mocked(TokenManager.getInstance().getToken).mockRestore();
  });

  it('changes both PINs of a token only when both present ones are right', async () => {
    const token = await makeToken();
    vi.spyOn(TokenManager.getInstance(), 'getToken').mockReturnValue(token);
    const change = {
      event: 'ChangePin',
      userType: 'UserAndSO',
      soUserOldPin: SO_PIN,
      soUserNewPin: 'officer-5678',
      userOldPin: 'wrong-5678',
      userNewPin: 'user-5678',
    };
    // The administrator's PIN is right and the user's wrong. Nothing may change here, or the last
    // try below would fail with the same SO_PIN.
    expect(await request('TokenCommand', change)).toMatchObject({ success: false });
    expect(await request('TokenCommand', { ...change, userOldPin: undefined })).toMatchObject({
      error: 'User old and new PINs are required',
    });
    // Both are to be changed, and one would stay as it is.
    const status = join(TOKEN_DIR, 'HVL-Test-token.txt');
    mkdirSync(TOKEN_DIR, { recursive: true });
    // A status file left from before: it has to outlast the refused changes and go only with the
    // one that succeeds.
    writeFileSync(status, 'Date: 2025-02-28');
    expect(await request('TokenCommand', { ...change, userOldPin: PIN, userNewPin: PIN })).toMatchObject({
      error: 'The new PIN must differ from the current one.',
    });
    expect(existsSync(status)).toBe(true);
    expect(await request('TokenCommand', { ...change, userOldPin: PIN })).toMatchObject({ success: true });
    expect(existsSync(status)).toBe(false);
    // A login with the new PIN shows that the change reached the token and not just the reply.
    expect(await token.login(UserType.USER, 'user-5678')).toMatchObject({ success: true });
    // Old, new and wrong PINs alike must be absent from all that was logged so far.
    for (const pin of [SO_PIN, PIN, 'officer-5678', 'user-5678', 'wrong-5678']) {
      expect(lines.join('\n')).not.toContain(pin);
    }
    vi.mocked(TokenManager.getInstance().getToken).mockRestore();
  });

  it.each([
    { name: 'takes back the new PIN of the administrator', isUndone: true },
    { name: 'says that the administrator has a new PIN, which the token keeps', isUndone: false },
  ])("$name when the user's new one is refused", async ({ isUndone }) => {
    const token = await makeToken();
    vi.spyOn(TokenManager.getInstance(), 'getToken').mockReturnValue(token);
    // Kept because the mock below still needs the real method, which it calls with the token as
    // `this`.
    const { changePIN } = token;
    // Only the undoing has SO_PIN as its new value. In the second case that one call is refused,
    // so the administrator's PIN can't be put back.
    vi.spyOn(token, 'changePIN').mockImplementation(async (pin, newPin, userType) =>
      isUndone || newPin !== SO_PIN
        ? changePIN.call(token, pin, newPin, userType)
        : { success: false, error: 'Used before' },
    );
    // The administrator's PIN is changed first and succeeds; then the user's new value abc is
    // refused for its length. That leaves the first change to be undone.
    const reply = await request('TokenCommand', {
      event: 'ChangePin',
      userType: 'UserAndSO',
      soUserOldPin: SO_PIN,
      soUserNewPin: 'officer-5678',
      userOldPin: PIN,
      userNewPin: 'abc',
    });
    const consequence = isUndone ? '' : ' The administrator PIN has its new value already.';
    const error = `Failed to change User PIN: The specified PIN is too long or too short.${consequence}`;
    expect(reply).toMatchObject({ success: false, error });
    // Ends a login that may be left over, so that the next one really tests the PIN.
    await token.logout();
    // The token itself tells which PIN holds: the old one after the undoing, otherwise the new
    // one.
    expect(await token.login(UserType.SO, isUndone ? SO_PIN : 'officer-5678')).toMatchObject({
      success: true,
    });
    vi.mocked(TokenManager.getInstance().getToken).mockRestore();
  });

  it('proves the present PIN only when the work on the token is done', async () => {
    const token = await makeToken();
    vi.spyOn(TokenManager.getInstance(), 'getToken').mockReturnValue(token);
    await token.login(UserType.USER, PIN);
    // Replaced by the promise's resolver once the work has the lock; calling it ends the work.
    let finish = () => {};
    const work = token.withLock(
      () =>
        new Promise<void>((resolve) => {
          finish = resolve;
        }),
    );
    const change = { event: 'ChangePin', userType: 'User', userOldPin: PIN, userNewPin: 'user-5678' };
    const reply = request('TokenCommand', change);
    // Gives the request a turn of the event loop, in which it could touch the token if it did not
    // wait for the lock.
    await new Promise(setImmediate);
    // The login that the work relies on must still stand, since the lock is not yet free.
    expect(token.loginUser).toBe(UserType.USER);
    finish();
    await work;
    expect(await reply).toMatchObject({ success: true });
    vi.mocked(TokenManager.getInstance().getToken).mockRestore();
  });

  describe('asks for a PIN', () => {
    // Starts a login with an empty PIN, which makes the shell open its PIN window, and waits until
    // that has loaded. The login is still pending then. Its promise gives the success flag or the
    // error as a value, so a cancelled login causes no unhandled rejection while a test does other
    // things.
    const ask = async () => {
      const token = await makeToken();
      const login = token.login(UserType.USER, '').then(
        ({ success }) => success,
        (error) => error,
      );
      await eventually(() => expect([...PINDialog.windows][0]).toBeDefined());
      const window = [...PINDialog.windows][0] as RecordingWindow;
      await eventually(() => expect(window.loads).toHaveLength(1));
      // The sender's name and window can each be replaced, to play a message that does not come
      // from the PIN window.
      const type = (parameter: object, from = 'PinPad', sender = window) =>
        desktop.receive(
          'pin',
          { from, event: 'authentication', parameter: { type: 'Pin', ...parameter } },
          sender,
        );
      return { token, login, window, type };
    };

    it('until one is right, under the overlay of the dashboard, where the user finds the window again', async () => {
      const dashboard = await openDashboard();
      PINDialog.setInfoMsg('For the signature');
      const { login, window, type } = await ask();
      expect(window.options).toMatchObject({ title: 'Token Logon', width: 580, height: 430, dialog: true });
      expect(window.loads[0]).toMatchObject({ target: 'pinpad', locale: 'en', infoMsg: 'For the signature' });
      // Another program may lie over it.
      window.isFocused = false;
      dashboard.emit('focus');
      expect(window.isFocused).toBe(true);
      // The PIN is right, but one message bears another name and the other comes from another
      // window. Both must be ignored: if either counted, the login would succeed and the wrong PIN
      // after them would get no answer.
      type({ pin: PIN }, 'Dashboard');
      type({ pin: PIN }, 'PinPad', dashboard);
      type({ pin: 'wrong-5678' });
      await eventually(() => expect(window.sent).toHaveLength(1));
      const [failure, flags] = window.sent[0]!.args;
      expect(JSON.parse(String(failure)).message).toContain('CKR_PIN_INCORRECT');
      expect(flags).toEqual(expect.any(Number));
      type({ pin: PIN });
      expect(await login).toBe(true);
      expect(window.isDestroyed).toBe(true);
      // The dashboard is covered once while the PIN is asked for and uncovered once afterwards;
      // the wrong try in between changes nothing.
      const overlays = dashboard.sent.filter(({ channel }) => channel === 'recvoverlay');
      expect(overlays.map(({ args }) => JSON.parse(String(args[0])).parameter.overlay)).toEqual([
        true,
        false,
      ]);
      // One update of the tokens for the whole login: the failed try must not send another.
      const news = dashboard.sent.filter(({ channel }) => channel === 'render');
      expect(news.map(({ args }) => JSON.parse(String(args[0])).parameter)).toEqual([
        { type: 'Token', event: 'Update', tokens: [] },
      ]);
      dashboard.close();
    });

    it('in the language that the user chooses meanwhile', async () => {
      const { login, window } = await ask();
      await click('Language', 'Español');
      // The open window is loaded again in the new language, so the user need not start the login
      // anew.
      expect(window.loads.at(-1)).toMatchObject({ target: 'pinpad', locale: 'es' });
      expect(labels(desktop.dock!.menu)).toEqual(['Tablero']);
      await click('Idioma', 'English');
      // Closing without a PIN settles the login, which is awaited so that nothing is left pending
      // for the next test.
      window.close();
      await login;
    });

    it('and tells after each wrong one how near the token is to being locked', async () => {
      const { token, login, window, type } = await ask();
      // No info text is set this time, and the window is 360 high instead of 430.
      expect(window.options.height).toBe(360);
      // The state before any wrong try, to compare with that of a window opened after the lock.
      const state = Number(window.loads[0]!.tokenState);
      for (let tries = 1; tries <= 10; tries++) {
        type({ pin: 'wrong-5678' });
        // Waits for each answer, so that the tries reach the token one after another.
        await eventually(() => expect(window.sent).toHaveLength(tries));
      }
      // Wrong once, one try left, locked.
      const flags = window.sent.map(({ args }) => Number(args[1]) & 0x70000);
      expect(flags).toEqual([...Array(8).fill(0x10000), 0x30000, 0x50000]);
      type({ cancel: true });
      // The window was cancelled, yet the caller learns of the lock, which is the reason that
      // matters.
      expect(String(await login)).toContain('PIN is locked');
      const again = token.login(UserType.USER, '').catch(() => 'cancelled');
      await eventually(() =>
        expect(([...PINDialog.windows][0] as RecordingWindow | undefined)?.loads).toHaveLength(1),
      );
      // A window opened later gets the token's present state and not the one from before the wrong
      // tries.
      expect(Number(([...PINDialog.windows][0] as RecordingWindow).loads[0]!.tokenState)).not.toBe(state);
      [...PINDialog.windows][0]!.close();
      expect(await again).toBe('cancelled');
    });

    it("of the administrator, whatever became of the user's", async () => {
      const token = await makeToken();
      // Ten wrong tries lock the user's PIN, as the test above shows.
      for (let tries = 1; tries <= 10; tries++)
        await token.login(UserType.USER, 'wrong-5678').catch(() => {});
      const login = PINDialog.loginPinPad(token.crypto!.session, UserType.SO, token.tokenInfo, token.id);
      await eventually(() =>
        expect(([...PINDialog.windows][0] as RecordingWindow | undefined)?.loads).toHaveLength(1),
      );
      // The lock concerns the user's PIN, so none of its flags may reach a window that asks for
      // the administrator's.
      expect(Number(([...PINDialog.windows][0] as RecordingWindow).loads[0]!.tokenState) & 0x70000).toBe(0);
      [...PINDialog.windows][0]!.close();
      // The window was closed without a PIN, so true does not stand for a login here.
      expect(await login).toBe(true);
    });

    it('and says what no other PIN can mend', async () => {
      const { token, login, type } = await ask();
      // The first login is already waiting for its window, so this failure meets the attempt made
      // with the typed PIN. The window must then close instead of asking again.
      vi.spyOn(token, 'login').mockRejectedValueOnce(new Error('CKR_DEVICE_REMOVED raised by C_Login'));
      type({ pin: PIN });
      expect(String(await login)).toContain('CKR_DEVICE_REMOVED');
      expect([...PINDialog.windows][0]).toBeUndefined();
    });

    // An empty PIN ends the login just as the cancel flag does.
    it.each([
      { cancel: true, pin: '' },
      { cancel: false, pin: '' },
    ])('and gives up at %j', async (answer) => {
      const { login, type } = await ask();
      type(answer);
      expect(await login).toContain('canceled');
    });
  });

  it('sends news to the windows that are meant', async () => {
    const news = IPCMessage.create('Menu', { type: 'I18n', event: 'Update', langCode: 'nl' });
    const window = await openDashboard();
    // The name matches no open window, so the dashboard must get nothing until it is named itself.
    await IPCClient.send(news, ['enroll']);
    expect(window.sent).toEqual([]);
    await IPCClient.send(news, ['dashboard']);
    expect(window.sent).toMatchObject([{ channel: 'render' }]);
  });

  it("lives on when a failure can't even be shown", async () => {
    vi.spyOn(desktop, 'showMessageBox').mockRejectedValueOnce(new Error('no browser'));
    // Must resolve although showing the box fails, since a rejection from the error handler would
    // be one more failure to handle.
    await handleError('broken');
    for (const text of ['broken', 'no browser']) expect(lines.join('\n')).toContain(text);
  });

  it('stops what it has started when it quits, with code 1', async () => {
    // Cleared first, because the refused starts have left a 1 here that would satisfy the wait
    // below at once.
    desktop.exitCode = undefined;
    desktop.quit();
    await eventually(() => expect(desktop.exitCode).toBe(1));
    // The test of the news leaves its dashboard open, so the empty list means that quitting has
    // closed it.
    expect([context().activated, desktop.openWindows]).toEqual([false, []]);
  });
});
