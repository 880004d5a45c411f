import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Configuration } from '../../../common/configuration';
import { ActionStatus, ActionType, TokenRegStatus } from '../../../common/enums';
import type { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { Service } from '../../core/service';
import { startTranslator } from '../../locales';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import '../notices/notice-surface.fixture';
import { NotifyManager } from '../notices/notify-manager';
import { registerActions } from '.';
import { ActionFactory } from './action-factory';
import { CertificateAction } from './certificate-action';
import { ReauthenticateAction } from './reauthenticate-action';
import { SignInAction } from './sign-in-action';
import { UpdateAppAction } from './update-app-action';

const HOUR_MS = 3_600_000;
const { SUCCESS, FAIL, CANCELLED, NONE } = ActionStatus;
const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

beforeEach(() => {
  startTranslator('en');
  vi.useFakeTimers();
  administer([{ accountId: 'a1', hostUrl: 'https://a.example' }]);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Has the administrator name accounts to sign in to. */
function administer(signIn: object[]): void {
  const config = { ...ConfigManager.getInstance().getConfig(), signIn } as Configuration;
  vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue(config);
}

/** A service in whose window the user is busy for a while. */
class BusyService extends Service {
  expired = 0;
  opened: unknown[] = [];
  opening: Result = succeeded;

  constructor(
    private readonly end: ActionStatus,
    private readonly endsAfterMs: number,
  ) {
    super({ index: 1, name: 'Busy', enable: true, setting: { authenticate: false } });
  }

  async open(parameter: unknown): Promise<Result> {
    this.opened.push(parameter);
    if (!this.opening.success || this.endsAfterMs === 0) return this.opening;
    this.actionStatus = ActionStatus.RUNNING;
    setTimeout(() => {
      this.actionStatus = this.end;
    }, this.endsAfterMs);
    return this.opening;
  }
  enroll = this.open;
  renew = this.open;
  recover = this.open;
  reauth = this.open;
  signin = this.open;
  checkForUpdates = this.open;
  sessionTimeout = () => {
    this.expired++;
    this.actionStatus = NONE;
  };
  expireSession = this.sessionTimeout;
  showPage = async () => {};
}

const enroll = (service: BusyService) =>
  Object.assign(new CertificateAction('enroll', 'u1', service), { actionParm: { profileId: 'p1' } });
const reauthenticate = (service: BusyService) =>
  Object.assign(new ReauthenticateAction('u1', service), { actionParm: { deviceId: 'd1' } });
const CERTIFICATE = { profileId: 'p1', hksCertId: 'c1' };
const renew = (service: BusyService) =>
  Object.assign(new CertificateAction('renew', 'u1', service), { actionParm: CERTIFICATE });
const recover = (service: BusyService) =>
  Object.assign(new CertificateAction('recover', 'u1', service), { actionParm: CERTIFICATE });
const signIn = (service: BusyService) =>
  Object.assign(new SignInAction(service), { actionParm: { accountId: 'a1' } });
const update = (service: BusyService) => new UpdateAppAction(service);

describe('An action that leaves the work to the user', () => {
  it.each([
    { make: enroll, end: SUCCESS, afterMs: 60_000, result: succeeded },
    { make: enroll, end: FAIL, afterMs: 60_000, result: failed('Enrollment failed') },
    { make: enroll, end: CANCELLED, afterMs: 60_000, result: failed('Enrollment cancelled') },
    { make: enroll, end: NONE, afterMs: 0, result: failed('Unknown ActionStatus') },
    {
      make: enroll,
      end: SUCCESS,
      afterMs: 2 * HOUR_MS,
      result: failed('Enrollment action timeout'),
      expired: 1,
    },
    { make: reauthenticate, end: SUCCESS, afterMs: 60_000, result: succeeded },
    { make: reauthenticate, end: FAIL, afterMs: 60_000, result: failed('Re-authentication failed') },
    { make: reauthenticate, end: NONE, afterMs: 60_000, result: succeeded },
    {
      make: reauthenticate,
      end: SUCCESS,
      afterMs: HOUR_MS,
      result: failed('Login session expired'),
      expired: 1,
    },
    { make: renew, end: SUCCESS, afterMs: 60_000, result: succeeded },
    { make: renew, end: CANCELLED, afterMs: 60_000, result: failed('Renewal cancelled') },
    { make: recover, end: FAIL, afterMs: 60_000, result: failed('Key recovery failed') },
    { make: signIn, end: SUCCESS, afterMs: 60_000, result: succeeded },
    { make: signIn, end: FAIL, afterMs: 60_000, result: failed('Sign in failed') },
    { make: update, end: SUCCESS, afterMs: 5 * HOUR_MS, result: succeeded },
    { make: update, end: CANCELLED, afterMs: 1_000, result: failed('Halvern Keyward update cancelled') },
  ])('$make.name $end after $afterMs ms: $result', async ({ make, end, afterMs, result, expired = 0 }) => {
    const service = new BusyService(end, afterMs);
    const answer = make(service).execute();
    await vi.advanceTimersByTimeAsync(6 * HOUR_MS);
    expect(await answer).toEqual(result);
    expect(service.expired).toBe(expired);
  });

  it('says that somebody has to approve the request', async () => {
    const service = Object.assign(new BusyService(SUCCESS, 1_000), { isWaiting: true });
    const answer = enroll(service).execute();
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(await answer).toEqual({ ...succeeded, isWaiting: true });
  });

  it('hears how its own operation has ended, though the next begins at once', async () => {
    const service = new BusyService(SUCCESS, 1_000);
    const first = enroll(service).execute();
    await vi.advanceTimersByTimeAsync(1_000);
    service.actionStatus = ActionStatus.RUNNING;
    expect(await first).toMatchObject(succeeded);
  });

  it('does not wait for a window that did not open, or open one for nothing', async () => {
    const service = new BusyService(SUCCESS, 1_000);
    service.opening = failed('No window');
    expect(await enroll(service).execute()).toEqual(failed('No window'));
    expect(await new CertificateAction('enroll', 'u1', service).execute()).toEqual(
      failed('profileId is not set'),
    );
    expect(await new ReauthenticateAction('u1', service).execute()).toEqual(failed('deviceId is not set'));
    expect(await recover(service).execute()).toEqual(failed('No window'));
    expect(await new CertificateAction('renew', 'u1', service).execute()).toEqual(
      failed('hksCertId or profileId is not set'),
    );
    expect(service.opened).toEqual([
      { operation: 'open', profileId: 'p1', hksCertId: '' },
      { operation: 'open', ...CERTIFICATE },
    ]);
  });

  it('signs in only where the administrator has said so', async () => {
    const service = new BusyService(SUCCESS, 0);
    const run = (entries: object[], accountId = 'a1') => {
      administer(entries);
      return Object.assign(new SignInAction(service), { actionParm: { accountId } }).execute();
    };
    expect(await run([], '')).toEqual(failed('accountId is not set'));
    expect(await run([])).toEqual(failed(expect.stringContaining('required fields are missing')));
    expect(await run([{ accountId: 'a2' }])).toEqual(failed(expect.stringContaining('a1 not found')));
    expect(await run([{ accountId: 'a1' }])).toEqual(failed(expect.stringContaining('not have hostUrl')));
    expect(service.opened).toEqual([]);
    expect(await run([{ accountId: 'a1', hostUrl: 'https://a.example' }])).toEqual(succeeded);
    expect(service.opened).toMatchObject([{ type: 'sso', hostUrl: 'https://a.example', accountId: 'a1' }]);
  });

  it('is stored without the service behind it, and comes back whole', () => {
    const service = new BusyService(SUCCESS, 1_000);
    ActionFactory.register(
      ActionType.EnrollCertAction,
      (userId) => new CertificateAction('enroll', userId, service),
    );
    expect(ActionFactory.create('EnrollCertAction')).toMatchObject({ userId: 'unknown', isRead: false });
    const stored: Action = JSON.parse(
      JSON.stringify(Object.assign(enroll(service), { uniqueId: 'EnrollCertAction-p1', isRead: true })),
    );
    expect(JSON.stringify(stored)).not.toContain('endsAfterMs');
    expect(JSON.parse(JSON.stringify(ActionFactory.fromJSON(stored)))).toEqual(stored);
  });
});

describe("The registration of the software key store's provider", () => {
  const { INSTALLED_LATEST, NOT_INSTALLED, OUTDATED_REQ_CLEAN } = TokenRegStatus;

  it.each([
    { statuses: [INSTALLED_LATEST], result: succeeded, calls: 0 },
    { statuses: [NOT_INSTALLED], registered: succeeded, result: succeeded },
    { statuses: [NOT_INSTALLED], registered: failed('No rights'), result: failed('No rights') },
    { statuses: [NOT_INSTALLED], registered: failed(' '), result: failed('Failed to register the provider') },
    {
      statuses: [OUTDATED_REQ_CLEAN, OUTDATED_REQ_CLEAN],
      registered: failed(''),
      result: failed('Failed to unregister the provider'),
    },
    {
      statuses: [OUTDATED_REQ_CLEAN, NOT_INSTALLED],
      registered: failed(''),
      result: failed('Failed to register the provider'),
      told: [{ uniqueId: 'UpdateHVLProviderAction', messageParm: { version: '2.0' } }],
    },
  ])('from $statuses, answered $registered: $result', async (row) => {
    const { statuses, registered = succeeded, result, calls = 1, told = [] } = row;
    registerActions();
    const getRegistrationStatus = vi.fn();
    for (const status of statuses) getRegistrationStatus.mockResolvedValueOnce(status);
    vi.spyOn(TokenManager.getInstance(), 'getHVLToken').mockReturnValue({ getRegistrationStatus } as never);
    const register = vi
      .spyOn(TokenMgmtService.getInstance(), 'registerProvider')
      .mockResolvedValue(registered);
    const notifyMessage = vi.spyOn(NotifyManager, 'notifyMessage').mockReturnValue();
    expect(await ActionFactory.create('RegisterHVLProviderAction').execute()).toEqual(result);
    expect(register).toHaveBeenCalledTimes(calls);
    expect(notifyMessage.mock.calls).toMatchObject(told.map((notice) => [notice]));
  });
});

describe('The update of what registers a key store', () => {
  const { INSTALLED_LATEST, INSTALLED_OUTDATED, NOT_INSTALLED, OUTDATED_REQ_CLEAN } = TokenRegStatus;

  it.each([
    { statuses: [INSTALLED_LATEST], result: succeeded },
    { statuses: [INSTALLED_OUTDATED], option: 'upgrade', registered: succeeded, result: succeeded },
    {
      statuses: [INSTALLED_OUTDATED],
      option: 'upgrade',
      registered: failed(' '),
      result: failed('Failed to upgrade the provider'),
    },
    {
      statuses: [OUTDATED_REQ_CLEAN, OUTDATED_REQ_CLEAN],
      option: 'remove_install',
      registered: failed(''),
      result: failed('Failed to unregister the provider'),
    },
    {
      statuses: [OUTDATED_REQ_CLEAN, NOT_INSTALLED],
      option: 'remove_install',
      registered: failed(''),
      result: failed('Failed to upgrade the provider'),
      told: [{ titleId: 'notice.title.qre-prov-upg-failed', uniqueId: 'UpdateQREProviderAction' }],
    },
  ])(
    'from $statuses, answered $registered: $result',
    async ({ statuses, option, registered, result, told = [] }) => {
      const getRegistrationStatus = vi.fn();
      for (const status of statuses) getRegistrationStatus.mockResolvedValueOnce(status);
      const registerProvider = vi.fn(async () => registered);
      const agent = { getRegistrationStatus, registerProvider };
      vi.spyOn(TokenManager.getInstance(), 'getQREToken').mockReturnValue(agent as never);
      const notifyMessage = vi.spyOn(NotifyManager, 'notifyMessage').mockReturnValue();
      expect(await ActionFactory.create('UpdateQREProviderAction').execute()).toEqual(result);
      expect(registerProvider.mock.calls).toEqual(option ? [[option]] : []);
      expect(notifyMessage.mock.calls).toMatchObject(told.map((notice) => [notice]));
    },
  );

  it('fails while the key store is switched off', async () => {
    expect(await ActionFactory.create('UpdateQRETokenAction').execute()).toEqual(failed('Token not found.'));
  });
});
