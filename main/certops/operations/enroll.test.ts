import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyStoreIds } from '../../../common/enums';
import type { Notice } from '../../../common/notice';
import { createCryptoki } from '../../../companions/hvswkeystore';
import { signInAs, startComputer, startService } from '../../../testbed/harness/computer';
import { makeDevice } from '../../../testbed/harness/key-stores';
import { initializeToken, loadToken, openModule, PIN, typePins } from '../../../testbed/harness/tokens';
import type { RunningWorld } from '../../../testbed/world';
import { issue, toDer } from '../../../testbed/world/certificates';
import type { Profile } from '../../../testbed/world/state';
import type { Override } from '../../../testbed/world/world';
import { registerActions } from '../../automation/actions';
import { ActionFactory } from '../../automation/actions/action-factory';
import { connectNotices } from '../../core/notices';
import { Certificate } from '../../pki/certificate';
import { DeviceManager } from '../../server/device/device-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import { connectCertificateOperations } from '../../shell/connect-certops';
import { connectDeviceRegistrations } from '../../shell/connect-registrations';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { CertManager } from '../cert-manager';
import { CertMgmtService } from '../cert-mgmt-service';
import { certOpsHooks } from '../certops-hooks';

vi.mock(import('../../core/library-paths'), () => import('../../../testbed/harness/library-folder'));
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

let world: RunningWorld;
let token: BaseToken;
const posted: Notice[] = [];
const registry = CertManager.getInstance();

beforeAll(async () => {
  world = await startService();
  connectDeviceRegistrations();
  connectCertificateOperations();
  registerActions();
  connectNotices({
    post: (notice) => void posted.push(notice),
    createAction: ActionFactory.create,
    removeUnique() {},
  });
  const { module } = await startComputer();
  token = await plugIn(await loadToken(module!, initializeToken(module!, 'Halvern Vaultline')));
  const { error } = await DeviceManager.getInstance().register(signInAs(world, 'mara'));
  expect(error).toBe('');
  return () => world.stop();
});

beforeEach(() => {
  posted.length = 0;
  world.overrides = [];
  world.state.enrollments = [];
  world.state.certificates = [];
  typePins(PIN);
});

async function plugIn(found: BaseToken): Promise<BaseToken> {
  found.hash = found.calcHash();
  TokenManager.getInstance().tokens.set(found.id, found);
  return found;
}

const profileNamed = (name: string) => world.state.profiles.find((profile) => profile.name === name)!;

/** The user's certificates of the profile "Sign-in" that the program has, each with whether its key is there. */
function holdings(): Map<string, boolean> {
  const own = registry.getAll().filter(({ isCA }) => !isCA);
  return new Map(own.map(({ thumbprintSha256, privateKeyId }) => [thumbprintSha256, privateKeyId !== '']));
}

const noticesFor = (name: string) =>
  posted
    .filter(({ uniqueId }) => uniqueId === `EnrollCertAction-${profileNamed(name).id}`)
    .map(({ titleId, messageParm }) => [titleId, messageParm?.error]);

const SUCCESS = ['notice.title.auto-enroll-success', undefined];

it('gets the certificate of an automatic profile, offers the others, and then has nothing to do', async () => {
  await CertMgmtService.getInstance().enrollCheck();
  expect(noticesFor('Sign-in')).toEqual([SUCCESS]);
  expect(noticesFor('Documents')).toEqual([['action.title.enroll-cert', undefined]]);
  const { thumbprintSha256 } = world.state.certificates[0]!.record;
  expect(holdings().get(thumbprintSha256)).toBe(true);

  posted.length = 0;
  const before = world.calls.length;
  await CertMgmtService.getInstance().enrollCheck();
  expect(noticesFor('Sign-in')).toEqual([]);
  expect(world.calls.slice(before).map(({ method }) => method)).not.toContain('POST');
});

/** For somebody else's key. */
async function foreignCertificate(): Promise<object> {
  const { certificate } = await issue({ subject: [['CN', 'Somebody else']] });
  return { certType: 'X509', cert: Buffer.from(toDer(certificate)).toString('base64') };
}

const enroll = (profile: string, tokenId = token.id) =>
  registry.enroll({ tokenId, profileId: profileNamed(profile).id, nvp: new Map() });

async function logIn(): Promise<void> {
  typePins(PIN);
  await token.loginByPinPad('test');
  await registry.load();
}

/** The profile "Sign-in" with another policy, for both sides. */
async function withPolicy(changes: Partial<Profile['policy']>, work: () => Promise<void>): Promise<void> {
  const profile = profileNamed('Sign-in');
  const { policy } = profile;
  profile.policy = { ...policy, ...changes };
  try {
    await work();
  } finally {
    profile.policy = policy;
    await ProfileManager.getInstance().getAll(true);
  }
}

describe('When', () => {
  it.each<{ name: string; error: string | RegExp; obstacle: Override | (() => Promise<Override>) }>([
    {
      name: 'the web service is down',
      error: /^Cannot connect to server http:..localhost/,
      obstacle: { path: '/api/v1/health', isDown: true },
    },
    {
      name: 'it goes down before the request',
      error: 'socket hang up',
      obstacle: { path: '/api/v1/cert/enrollment', method: 'POST', isDown: true },
    },
    {
      name: 'it goes down before the certificate',
      error: 'socket hang up',
      obstacle: { path: '/api/v1/cert/issuance', isDown: true },
    },
    {
      name: 'it sends one for another key',
      error: "Certificate issued but failed to import certificate because 'Failed to find private key.'",
      obstacle: async () => ({ path: '/api/v1/cert/issuance', body: await foreignCertificate() }),
    },
  ])('$name, nothing is lost and the next check succeeds', async ({ error, obstacle }) => {
    await logIn();
    const before = holdings();
    world.overrides = [typeof obstacle === 'function' ? await obstacle() : obstacle];
    expect(await enroll('Sign-in')).toMatchObject({ success: false, error: expect.stringMatching(error) });
    await registry.load();
    expect(holdings()).toEqual(before);

    world.overrides = [];
    await CertMgmtService.getInstance().enrollCheck();
    expect(noticesFor('Sign-in')).toEqual([SUCCESS]);
    expect([...holdings().values()]).toEqual(Array(before.size + 1).fill(true));
  });

  it('the user gives up at the PIN window, the notice says so and no request goes out', async () => {
    await token.logout();
    typePins();
    await CertMgmtService.getInstance().enrollCheck();
    expect(noticesFor('Sign-in')).toEqual([
      ['action.title.auto-enroll-failure', 'User canceled the login operation.'],
    ]);
    expect(world.state.enrollments).toEqual([]);
  });

  it('the web service goes down once the certificate is issued, the user has it all the same', async () => {
    await logIn();
    world.overrides = [{ path: '/api/v1/cert', method: 'GET', isDown: true }];
    expect(await enroll('Sign-in')).toMatchObject({ success: true, error: '', hkwWebStatus: 'UNKNOWN' });
  });

  it('somebody has to approve the request, it waits', async () => {
    await logIn();
    await withPolicy({ manualApproval: true }, async () => {
      const { enrollmentId, ...result } = await enroll('Sign-in');
      expect(result).toMatchObject({ success: false, error: '', status: 'PENDING' });
      await CertMgmtService.getInstance().enrollCheck();
      expect(world.state.enrollments.map(({ id }) => id)).toEqual([enrollmentId]);
    });
  });

  it('the user declines the terms, the notice says so and no request goes out', async () => {
    vi.spyOn(certOpsHooks.terms, 'openDialog').mockImplementationOnce(async (_id, _type, onClosed) => {
      onClosed?.(false);
      return true;
    });
    await withPolicy({ requireAdobeTnc: true }, () => CertMgmtService.getInstance().enrollCheck());
    expect(noticesFor('Sign-in')).toEqual([
      ['action.title.auto-enroll-failure', 'Terms and conditions declined'],
    ]);
    expect(world.state.enrollments).toEqual([]);
  });
});

it('takes back the key that the web service keeps, in place of a new one', async () => {
  await logIn();
  const first = await enroll('Email encryption');
  expect(first).toMatchObject({ success: true, certType: 'PKCS12', issueRecovery: false });
  await token.deleteCert(first.certId);
  const { size } = holdings();
  const second = await enroll('Email encryption');
  expect(second).toMatchObject({ success: true, issueRecovery: true });
  expect(second.cert?.thumbprintSha256).toBe(first.cert?.thumbprintSha256);
  expect(holdings().get(first.cert!.thumbprintSha256)).toBe(true);
  expect(holdings().size).toBe(size);
});

describe('While the web service issues the certificate', () => {
  const waitForIssuance = () =>
    vi.waitFor(() => expect(world.state.enrollments).toHaveLength(1), { timeout: 30_000 });

  it('the token is pulled out: its key can still get the certificate', async () => {
    const device = makeDevice('card', ['Card']);
    device.plug('Card');
    const module = openModule(createCryptoki(device.library), { id: KeyStoreIds.ETOKEN, removable: true });
    const card = await plugIn(await loadToken(module, 0));
    typePins(PIN);
    world.overrides = [{ path: '/api/v1/cert/issuance', delayMs: 500 }];
    const enrolling = enroll('Sign-in', card.id);
    await waitForIssuance();
    device.plug();
    module.lib.C_GetSlotList(true);
    const { success, error } = await enrolling;
    expect([success, error]).toEqual([
      false,
      expect.stringMatching(/^Certificate issued but failed to import/),
    ]);
    device.plug('Card');
    const again = await plugIn(await loadToken(module, 0));
    await again.loginByPinPad('test');
    const certificate = Certificate.parsePEM(world.state.certificates[0]!.record.cert);
    expect(await again.findKeyByCert('private', certificate)).toBeDefined();
    TokenManager.getInstance().tokens.delete(again.id);
  });

  it('the key store is read anew: the certificate finds its token', async () => {
    await logIn();
    world.overrides = [{ path: '/api/v1/cert/issuance', delayMs: 500 }];
    const enrolling = enroll('Sign-in');
    await waitForIssuance();
    const old = token;
    token = await plugIn(await loadToken(old.module!, old.slot));
    old.release();
    expect(await enrolling).toMatchObject({ success: true, error: '' });
  });
});
