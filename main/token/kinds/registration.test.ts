/*
 * Tests how the status of the Windows providers follows from the installed versions, and which
 * installer commands each registration option runs. startWindows puts a simulated Windows behind
 * the shell: it answers queries from an Installed record, collects the other commands and changes
 * the record as they would, so a later query sees their effect. The setup before each test fixes
 * the packaged version at 1.10.0, creates the package files and empties the list of withdrawn
 * notices. The last test leaves installers aside and checks what the signing agent refuses.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TokenRegStatus, UserType } from '../../../common/enums';
import type { RegistrationOption } from '../../../common/token-results';
import { makeToken, PIN } from '../../../testbed/harness/tokens';
import { connectNotices } from '../../core/notices';
import { type ProgramCommand, type RunOptions, shellExec } from '../../core/shell-exec';
import { startTranslator } from '../../locales';
import { tokenHooks } from '../token-hooks';
import { TokenManager } from '../token-manager';
import type { HVLToken } from './hvl-token';
import type { HVQREToken } from './hvqre-token';

vi.mock(import('../../core/library-paths'), () => import('../../../testbed/harness/library-folder'));
// Just 1.0.2 gets a code, so it can be removed, while 1.0.3 plays the version that has to stay
// installed.
vi.mock(import('./provider-product-codes'), () => ({
  PROVIDER_PRODUCT_CODES: { '1.0.2': '{OLD}', '1.0.3': undefined },
}));

const { NOT_INSTALLED, INSTALLED_LATEST, INSTALLED_OUTDATED, OUTDATED_REQ_CLEAN } = TokenRegStatus;
const PACKAGES = join(homedir(), 'packages');
const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

/**
 * Filled by removeUnique below with the ids of notices that were taken back. It is emptied in
 * place before each test, since the closure keeps hold of this array.
 */
const withdrawn: string[] = [];
beforeEach(() => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'win');
  startTranslator('en');
  connectNotices({
    post() {},
    createAction() {
      throw new Error('Nobody asks for actions here');
    },
    removeUnique: (id) => void withdrawn.push(id),
  });
  // Newer than 1.9.0 when compared number by number, but older when compared as text, so the cases
  // with 1.9.0 also check the comparison.
  tokenHooks.getPackagedVersion = async () => '1.10.0';
  withdrawn.length = 0;
  mkdirSync(PACKAGES, { recursive: true });
  // Empty files are enough, because no installer really runs. Without them the operations fail, as
  // a test below shows.
  for (const name of ['hvlprovider', 'Penwick-Desktop-Signer-Agent']) {
    writeFileSync(join(PACKAGES, `${name}.msi`), '');
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/** What Windows has installed: for everybody, and by this user's own account. */
interface Installed {
  all: string[];
  own?: string[];
}

/** A Windows that knows the commands of the installer. Gives those that change something. */
function startWindows(installed: Installed, isCancelled = false): string[] {
  const changes: string[] = [];
  // Works on the record that the caller passed in, so what one command changes is there for the
  // next query, even if another token asks.
  vi.spyOn(shellExec, 'runCmd').mockImplementation(async (command, options: RunOptions = {}) => {
    const line = typeof command === 'string' ? command : (command as ProgramCommand).join(' ');
    const answer = (stdout: string) => ({ success: true, error: '', stdout, code: 0 });
    // The two queries are told apart by how they begin: this one gets the versions installed for
    // everybody, the next one the user's own. Both answers have one version per line, with Windows
    // line ends.
    if (line.startsWith('(Get-ItemProperty')) return answer(installed.all.join('\r\n'));
    if (line.startsWith('(Get-Package')) return answer((installed.own ?? []).join('\r\n'));
    // Whatever is no query counts as a change. It is noted before the cancellation, so a cancelled
    // command is in the list too.
    changes.push(line);
    // A cancelled installer fails without an error text and leaves the installed versions as they
    // were.
    if (isCancelled) return { success: false, error: '', stdout: '', code: 1602 };
    // Takes away 1.0.2 alone. A 1.0.3 beside it stays, which is how a removal comes to be
    // incomplete.
    if (line === 'msiexec -x {OLD}') {
      installed.own = installed.own?.filter((version) => version !== '1.0.2');
    } else {
      // The commands name the package without a folder, so they depend on being started in the one
      // that holds it.
      expect(options.options?.cwd).toBe(PACKAGES);
      // Removal leaves nothing for everybody; an installation or upgrade leaves the packaged
      // version as the single one.
      installed.all = line.includes('/x') ? [] : ['1.10.0'];
    }
    return answer('');
  });
  return changes;
}

// The highest version decides, wherever it is in the list: 1.9.0, 1.10.0 and 1.2.0 together count
// as the latest. A user's own 1.0.3 demands cleaning and 1.0.4 doesn't, which pins down the upper
// end of that range.
it.each([
  { all: [], status: NOT_INSTALLED },
  { all: ['1.9.0'], status: INSTALLED_OUTDATED },
  { all: ['1.9.0', '1.10.0', '1.2.0'], status: INSTALLED_LATEST },
  { all: ['1.5.0'], own: ['1.0.3'], status: OUTDATED_REQ_CLEAN },
  { all: ['1.5.0', '1.0.2'], own: ['1.5.0', '1.0.2'], status: OUTDATED_REQ_CLEAN },
  { all: ['1.5.0'], own: ['1.0.4'], status: INSTALLED_OUTDATED },
])(
  "the key store's provider is $status with $all installed, by the user $own",
  async ({ status, ...installed }) => {
    startWindows(installed);
    const token = (await makeToken(undefined, { id: 'HVSWKS' })) as HVLToken;
    expect(await token.getRegistrationStatus()).toBe(status);
  },
);

it.each(['HVSWKS', 'PWK'])('nothing is offered for %s where its component has not come along', async (id) => {
  startWindows({ all: [] });
  const token = await makeToken(undefined, { id });
  // Set after the token was made, in place of the version from the setup. With a packaged version,
  // the same empty Windows would give NOT_INSTALLED.
  tokenHooks.getPackagedVersion = async () => '';
  expect(await token.getRegistrationStatus()).toBe(TokenRegStatus.UNKNOWN);
});

interface Step extends Installed {
  option: RegistrationOption;
  runs: string[];
  /**
   * Left out when the step succeeds. An empty text is a failure too, one that has nothing to tell,
   * as after a cancelled installer.
   */
  error?: string;
  isCancelled?: boolean;
}

describe('Windows', () => {
  const old = (version: string) => ({ all: ['1.5.0'], own: [version], option: 'remove_install' as const });
  const incomplete = 'Uninstallation did not complete';

  // The list in runs ends where the operation stops. With 1.0.2 alone the old version goes and the
  // package is installed; with 1.0.3 beside it 1.0.2 still goes, but the package isn't started
  // because the removal is incomplete.
  it.each<Step>([
    { all: [], option: 'register', runs: ['hvlprovider.msi'] },
    { all: [], option: 'register', runs: ['hvlprovider.msi'], isCancelled: true, error: '' },
    { all: ['1.9.0'], option: 'upgrade', runs: ['msiexec /i hvlprovider.msi /passive'] },
    { all: ['1.10.0'], option: 'unregister', runs: ['msiexec /x hvlprovider.msi'] },
    {
      all: ['1.9.0'],
      option: 'unregister',
      runs: [],
      error: 'The Halvern Vaultline provider is already installed with an outdated version.',
    },
    { ...old('1.0.2'), runs: ['msiexec -x {OLD}', 'hvlprovider.msi'] },
    { ...old('1.0.2'), runs: ['msiexec -x {OLD}'], isCancelled: true, error: incomplete },
    { ...old('1.0.3'), runs: [], error: incomplete },
    { ...old('1.0.2'), own: ['1.0.2', '1.0.3'], runs: ['msiexec -x {OLD}'], error: incomplete },
    {
      ...old('0.9.0'),
      runs: [],
      error: 'Invalid operation [remove_install], provider version must be between 1.0.0 - 1.0.3',
    },
  ])(
    'lets the key store $option from $all, $own by $runs: $error',
    async ({ option, runs, error, ...rest }) => {
      const changes = startWindows(rest, rest.isCancelled);
      const token = await makeToken(undefined, { id: 'HVSWKS' });
      expect(await token.registerProvider(option)).toEqual(error === undefined ? succeeded : failed(error));
      expect(changes).toEqual(runs);
      // The offer to update is taken back after a success alone, so a user who cancelled still has
      // it.
      expect(withdrawn).toEqual(error === undefined ? ['UpdateHVLProviderAction'] : []);
    },
  );

  const file = 'Penwick-Desktop-Signer-Agent.msi';
  it.each<Step>([
    { all: [], option: 'register', runs: [file] },
    { all: ['1.9.0'], option: 'upgrade', runs: [`msiexec /i ${file} /passive`] },
    { all: ['1.10.0'], option: 'unregister', runs: [`msiexec /x ${file}`] },
    {
      all: ['1.10.0'],
      option: 'upgrade',
      runs: [],
      error: 'The Penwick Desktop Signer Key Store provider is already installed with the latest version.',
    },
  ])(
    'lets the signing agent $option from $all by $runs: $error',
    async ({ option, runs, error, ...rest }) => {
      const changes = startWindows(rest);
      const token = await makeToken(undefined, { id: 'PWK' });
      expect(await token.registerProvider(option)).toEqual(error === undefined ? succeeded : failed(error));
      expect(changes).toEqual(runs);
      // Unlike with the key store above, removing the signing agent takes back no notice.
      const isOffered = error !== undefined || option === 'unregister';
      expect(withdrawn).toEqual(isOffered ? [] : ['UpdateQREProviderAction']);
    },
  );

  it('leaves token and shell to everybody else while an installer waits for the user', async () => {
    startWindows({ all: ['1.5.0'], own: ['1.0.2'] });
    const token = (await makeToken(undefined, { id: 'HVSWKS' })) as HVLToken;
    const agent = await makeToken(undefined, { id: 'PWK' });
    const manager = new TokenManager();
    // Makes the manager work on the very token whose lock is watched below.
    vi.spyOn(manager, 'getHVLToken').mockReturnValue(token);
    const runCmd = vi.mocked(shellExec.runCmd);
    // Fetched before the next replacement, so that the wrapper can pass each command on to the
    // simulated Windows.
    const answer = runCmd.getMockImplementation()!;
    const held: unknown[] = [];
    runCmd.mockImplementation((command, options) => {
      // Each entry has to be false: the command came without a lock name, the manager's lock is
      // busy, one of the tokens' locks is busy.
      const locks = [
        options?.lockName === undefined,
        manager.lock.isBusy(manager.LOCK),
        token.lock.isBusy() || agent.lock.isBusy(),
      ];
      // The queries contain no "msi" and may run under a lock, as they don't wait for the user.
      if (`${command}`.match(/msi/)) held.push(locks);
      return answer(command, options);
    });
    expect(await manager.registerProvider('remove_install')).toEqual(succeeded);
    expect(await agent.registerProvider('unregister')).toEqual(succeeded);
    // Three commands: the key store's 1.0.2 is removed, its package is installed, and the agent is
    // removed. The agent's removal is allowed because the installation before it left 1.10.0 in
    // the shared record.
    expect(held).toEqual(Array(3).fill([false, false, false]));
  });

  it('installs and removes nothing without the package', async () => {
    const changes = startWindows({ all: ['1.5.0'], own: ['1.0.2'] });
    rmSync(PACKAGES, { recursive: true });
    const [store, agent] = [
      await makeToken(undefined, { id: 'HVSWKS' }),
      await makeToken(undefined, { id: 'PWK' }),
    ];
    // The package is looked for before the old version is removed. Otherwise the user would end up
    // with neither, and the list of changes wouldn't be empty.
    expect(await store.registerProvider('remove_install')).toEqual(failed(''));
    expect(await agent.registerProvider('upgrade')).toEqual(
      failed(`Path ${join(PACKAGES, file)} does not exist`),
    );
    expect(await agent.registerToken('register')).toEqual(failed('invalid operating system'));
    expect(changes).toEqual([]);
  });
});

it('the signing agent keeps its keys and PINs to itself, and opens no PIN window', async () => {
  const token = (await makeToken(undefined, { id: 'PWK' })) as HVQREToken;
  const refusal = failed('Not supported on QRE token');
  expect(await token.deleteCert()).toEqual(refusal);
  // Each refusal also carries, empty, the field that this operation's result has beyond success
  // and error.
  expect(await token.importCert()).toEqual({ ...refusal, warning: '' });
  expect(await token.exportCert()).toEqual({ ...refusal, exported: '' });
  expect(await token.generate()).toEqual({ ...refusal, csr: '' });
  expect(await token.login(UserType.USER, '')).toEqual(failed('Region information is required for login.'));

  // One credential after the other can be unlocked. To this library the region is a PIN.
  token.loginSessionValidity = 0;
  for (let click = 0; click < 2; click++) expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
});
