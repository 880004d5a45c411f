import { beforeAll, beforeEach, expect, vi } from 'vitest';
import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { Notice } from '../../../common/notice';
import { signInAs, startComputer, startService } from '../../../testbed/harness/computer';
import { initializeToken, loadToken, PIN, typePins } from '../../../testbed/harness/tokens';
import type { RunningWorld } from '../../../testbed/world';
import { issue, toDer } from '../../../testbed/world/certificates';
import type { Profile } from '../../../testbed/world/state';
import type { Override } from '../../../testbed/world/world';
import { registerActions } from '../../automation/actions';
import { ActionFactory } from '../../automation/actions/action-factory';
import { connectNotices } from '../../core/notices';
import { DeviceManager } from '../../server/device/device-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import { connectCertificateOperations } from '../../shell/connect-certops';
import { connectDeviceRegistrations } from '../../shell/connect-registrations';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { CertManager } from '../cert-manager';
import { forgetRequest, getSentRequests } from './kept-requests';

/** A computer on which somebody has signed in, with a software token. */
export let world: RunningWorld;
export let token: BaseToken;
export const posted: Notice[] = [];
export const registry = CertManager.getInstance();

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

export function signInOnce(userName: string): void {
  beforeAll(async () => {
    world = await startService();
    connectDeviceRegistrations();
    connectCertificateOperations();
    registerActions();
    connectNotices({
      post: (notice) => void posted.push(notice),
      createAction: ActionFactory.create,
      removeUnique(uniqueId) {
        posted.splice(0, Infinity, ...posted.filter((notice) => notice.uniqueId !== uniqueId));
      },
    });
    const { module } = await startComputer();
    token = await plugIn(await loadToken(module!, initializeToken(module!, 'Halvern Vaultline')));
    const { error } = await DeviceManager.getInstance().register(signInAs(world, userName));
    expect(error).toBe('');
    await ProfileManager.getInstance().getAll();
    return () => world.stop();
  });

  beforeEach(() => {
    posted.length = 0;
    world.overrides = [];
    world.state.enrollments = [];
    world.state.certificates = [];
    // Nothing has been asked of this web service.
    for (const { enrollmentId } of getSentRequests()) forgetRequest(enrollmentId);
    typePins(PIN);
  });
}

export async function plugIn(found: BaseToken): Promise<BaseToken> {
  found.hash = found.calcHash();
  TokenManager.getInstance().tokens.set(found.id, found);
  return found;
}

/** As when the program reads the key store anew: another object stands for the token. */
export async function reloadToken(): Promise<void> {
  const old = token;
  token = await plugIn(await loadToken(old.module!, old.slot));
  old.release();
}

export async function logIn(): Promise<void> {
  typePins(PIN);
  await token.loginByPinPad('test');
  await registry.load();
}

/** The web service issues the certificate, and then nothing more is heard of it. */
export const LOST_ANSWER: Override[] = [
  { path: '/api/v1/cert/issuance', isCut: true },
  { path: '/api/v1/cert', method: 'GET', isDown: true },
];

export const profileNamed = (name: string) => world.state.profiles.find((profile) => profile.name === name)!;

/** The notices about enrollments from the profile. */
export const noticesAbout = (name: string) =>
  posted.filter(({ uniqueId }) => uniqueId === `EnrollCertAction-${profileNamed(name).id}`);

/** The profile with another policy, for both sides. */
export async function withPolicy(
  name: string,
  changes: Partial<Profile['policy']>,
  work: () => Promise<void>,
): Promise<void> {
  const profile = profileNamed(name);
  const { policy } = profile;
  profile.policy = { ...policy, ...changes };
  try {
    await ProfileManager.getInstance().getAll(true);
    await work();
  } finally {
    profile.policy = policy;
    await ProfileManager.getInstance().getAll(true);
  }
}

export const enroll = (profile: string, tokenId = token.id): Promise<CertOpsResult> =>
  registry.enroll({ tokenId, profileId: profileNamed(profile).id, nvp: new Map(), tncAccepted: true });

/** The user's certificates that the program has, each with whether its key is there. */
export function holdings(): Map<string, boolean> {
  const own = registry.getAll().filter(({ isCA }) => !isCA);
  return new Map(own.map(({ thumbprintSha256, privateKeyId }) => [thumbprintSha256, privateKeyId !== '']));
}

/** What the web service would send about somebody else's key. */
export async function foreignCertificate(): Promise<object> {
  const { certificate } = await issue({ subject: [['CN', 'Somebody else']] });
  return { certType: 'X509', cert: Buffer.from(toDer(certificate)).toString('base64') };
}
