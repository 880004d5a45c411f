import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { ActionStatus } from '../../../common/enums';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import { appVersion } from '../../../platform/host';
import { type RunningWorld, startWorld } from '../../../testbed/world';
import { ConfigManager } from '../../core/config/config-manager';
import { Misc } from '../../core/misc';
import { connectNotices } from '../../core/notices';
import { shellExec } from '../../core/shell-exec';
import { startTranslator } from '../../locales';
import { registerActions } from '../actions';
import { ActionFactory } from '../actions/action-factory';
import '../notices/notice-surface.fixture';
import { UpdateService } from './update-service';

const [YES, NO] = [0, 1];

let world: RunningWorld;
let desktop: RecordingDesktop;
let service: UpdateService;
const install = vi.fn(async (_path: string, _isSilent: boolean) => {});
/** `uniqueId` or title of each notice. */
let notices: (string | undefined)[] = [];

beforeAll(async () => {
  startTranslator('en');
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('PATH', join(import.meta.dirname, '../../../testbed/mac-tools') + delimiter + process.env.PATH);
  vi.spyOn(Misc, 'sleep').mockResolvedValue();
  world = await startWorld({ folder: join(homedir(), 'world') });
  registerActions();
  connectNotices({
    post: ({ uniqueId, titleId }) => void notices.push(uniqueId ?? titleId),
    createAction: ActionFactory.create,
    removeUnique: (uniqueId) => {
      notices = notices.filter((notice) => notice !== uniqueId);
    },
  });
});
afterAll(async () => {
  await world?.stop();
  vi.unstubAllEnvs();
});
beforeEach(() => {
  desktop = new RecordingDesktop();
  useDesktop(desktop);
  service = start(`${world.address}/updates`);
  world.overrides = [];
  world.state.update.version = '99.0.0';
  notices = [];
  install.mockClear();
});

function start(address: string): UpdateService {
  return new UpdateService(ConfigManager.getInstance().getServiceConfig('UpdateService'), address, install);
}

const titles = () => desktop.boxes.map(({ title }) => title.replace('Halvern Keyward - ', ''));
const { SUCCESS, FAIL, CANCELLED, NONE } = ActionStatus;

describe('a newer version', () => {
  it('is downloaded and handed to the installer when the user agrees', async () => {
    const quit = vi.spyOn(desktop, 'quit');
    desktop.answers.push(YES);
    await service.checkForUpdates(true);
    expect(service.getActionStatus()).toBe(SUCCESS);
    expect(titles()).toEqual(['Found Updates', 'Install Updates']);
    await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
    const [path, isSilent] = install.mock.calls[0]!;
    expect(readFileSync(path, 'base64')).toBe(world.state.update.content);
    expect(isSilent).toBe(true);
  });

  it('stays where it is when the user declines', async () => {
    desktop.answers.push(NO);
    await service.checkForUpdates(true);
    expect(service.getActionStatus()).toBe(CANCELLED);
    expect(world.calls.at(-1)!.path).toBe('/updates/latest.json');
  });

  it('is offered by a notice when the daily check finds it, until it is there', async () => {
    await service.autoUpdateCheck();
    expect(notices).toEqual([]);
    ConfigManager.getInstance().update({ setting: { autoUpdate: true, autoUpdateSource: 'config' } });
    await service.start();
    await service.autoUpdateCheck();
    expect(notices).toEqual(['UpdateAppAction']);
    expect(desktop.boxes).toEqual([]);
    world.state.update.version = appVersion();
    await service.checkForUpdates(true);
    expect(notices).toEqual([]);
    expect(titles()).toEqual(['No Updates']);
    expect(service.getActionStatus()).toBe(NONE);
  });
});

describe('is never started:', () => {
  const feed = (change: object) => ({
    path: '/updates/latest.json',
    body: { version: '99.0.0', file: 'keyward-update.sh', sha512: '0'.repeat(128), ...change },
  });

  it.each([
    {
      name: 'an installer with another digest',
      override: feed({}),
      text: /not the one that the feed describes/,
    },
    {
      name: 'an installer that is missing',
      override: { path: '/updates/keyward-update.sh', status: 404 },
      title: 'File Not Found on Update Server',
      text: /./,
    },
    { name: 'one whose name leads elsewhere', override: feed({ file: '../x.sh' }), text: /names no file/ },
    { name: 'one of no version', override: feed({ version: 'new' }), text: /names no version/ },
    { name: 'one without a digest', override: feed({ sha512: '' }), text: /names no digest/ },
    {
      name: 'one from a server that is down',
      override: { path: '/updates', isDown: true },
      title: 'Update Server Connection Reset',
      text: /localhost/,
    },
  ])('$name', async ({ override, title = 'Error', text }) => {
    world.overrides = [override];
    desktop.answers.push(YES);
    await service.checkForUpdates(true);
    expect(service.getActionStatus()).toBe(FAIL);
    expect(desktop.boxes.at(-1)).toMatchObject({ type: 'error', message: expect.stringMatching(text) });
    expect(titles().at(-1)).toBe(title);
    expect(install).not.toHaveBeenCalled();
  });

  it('an installer that the system does not trust', async () => {
    const judge = vi
      .spyOn(shellExec, 'runCmd')
      .mockResolvedValue({ success: false, stdout: '', error: 'rejected', code: 3 });
    desktop.answers.push(YES);
    await service.checkForUpdates(true);
    judge.mockRestore();
    expect(titles().at(-1)).toBe('New Installer Not Signed Properly');
    expect(install).not.toHaveBeenCalled();
  });

  it('an older version', async () => {
    world.state.update.version = '0.9.0';
    await service.checkForUpdates(true);
    expect(titles()).toEqual(['No Updates']);
    expect(install).not.toHaveBeenCalled();
  });
});

it('tells of the daily check from its fifth failure on, until one succeeds', async () => {
  const failed = 'notice.title.auto-update-check-failed';
  const now = vi.spyOn(performance, 'now');
  let hours = 0;
  const check = async (days: number) => {
    // One that gets no answer is repeated each hour.
    for (const end = hours + days * 24; hours < end; hours++) {
      now.mockReturnValue(hours * 3_600_000);
      await service.checkForUpdates(false);
    }
  };
  world.overrides = [{ path: '/updates', isDown: true }];
  await check(4);
  expect(notices).toEqual([]);
  await check(2);
  expect(notices).toEqual([failed, failed]);
  world.overrides = [];
  world.state.update.version = '0.9.0';
  await check(1);
  world.overrides = [{ path: '/updates', isDown: true }];
  await check(4);
  expect(notices).toHaveLength(2);
  expect(desktop.boxes).toEqual([]);
  now.mockRestore();
});

it.each([
  { name: 'the server is down', override: { isDown: true }, isAnswered: false },
  { name: 'there is no feed', override: { status: 404 }, isAnswered: true },
])('tells whether there was an answer: $isAnswered when $name', async ({ override, isAnswered }) => {
  await service.start();
  world.overrides = [{ path: '/updates', ...override }];
  expect(await service.autoUpdateCheck()).toBe(isAnswered);
});

it('checks once at a time, and says when there is no server to ask', async () => {
  desktop.answers.push(NO);
  await Promise.all([service.checkForUpdates(true), service.checkForUpdates(true)]);
  expect(titles()).toEqual(['Found Updates']);
  await start('').checkForUpdates(true);
  expect(desktop.boxes.at(-1)?.message).toBe('The settings name no update server');
});
