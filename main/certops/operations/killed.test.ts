import { constants, publicEncrypt } from 'node:crypto';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { signInAs, startService } from '../../../testbed/harness/computer';
import type { RunningWorld } from '../../../testbed/world';
import { plugInYubiKey } from '../../../testbed/yubikey/plug-in';
import { DEFAULT_PIN } from '../../../testbed/yubikey/ykman';

vi.setConfig({ testTimeout: 180_000 });
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

let world: RunningWorld;
let library: string;

beforeAll(async () => {
  world = await startService();
  ({ library } = plugInYubiKey());
  await start();
  const { DeviceManager } = await import('../../server/device/device-manager');
  expect((await DeviceManager.getInstance().register(signInAs(world, 'tomas'))).error).toBe('');
});
afterAll(() => world?.stop());

/**
 * A program of its own on the same files: nothing is left of the one before.
 *
 * @param end the call of the YubiKey's library, or the path of the web service, whose answer it doesn't live to see
 */
async function start(end?: string) {
  vi.resetModules();
  const [tokens, { createCryptoki }, { startComputer }, { ShellExec }] = await Promise.all([
    import('../../../testbed/harness/tokens'),
    import('../../../companions/hvswkeystore'),
    import('../../../testbed/harness/computer'),
    import('../../core/shell-exec'),
  ]);
  const { connectDeviceRegistrations } = await import('../../shell/connect-registrations');
  const { connectCertificateOperations } = await import('../../shell/connect-certops');
  const { connectNotices } = await import('../../core/notices');
  const { registerActions } = await import('../../automation/actions');
  const { ActionFactory } = await import('../../automation/actions/action-factory');
  const { BaseCache } = await import('../../core/cache');
  const { CertMgmtService } = await import('../cert-mgmt-service');
  const { CertManager } = await import('../cert-manager');
  const { TokenManager } = await import('../../token/token-manager');

  let isOver = false;
  let tell = () => {};
  const ended = new Promise<void>((resolve) => {
    tell = resolve;
  });
  const die = () => {
    isOver = true;
    tell();
  };
  const cryptoki = createCryptoki(library);
  const watched = new Proxy({} as Cryptoki, {
    get(_, name) {
      const member = Reflect.get(cryptoki, name);
      if (typeof member !== 'function') return member;
      return (...args: unknown[]) => {
        if (isOver) throw new Error('The program has ended');
        const result = Reflect.apply(member, cryptoki, args);
        if (name === end) {
          if (result instanceof Promise) result.then(die);
          else die();
        }
        return result;
      };
    },
  });
  const { save } = BaseCache.prototype;
  vi.spyOn(BaseCache.prototype, 'save').mockImplementation(function (this: typeof BaseCache.prototype) {
    return !isOver && save.call(this);
  });
  const shell = ShellExec.getInstance();
  const runCmd = shell.runCmd.bind(shell);
  const never = new Promise<never>(() => {});
  vi.spyOn(shell, 'runCmd').mockImplementation(async (...args: Parameters<typeof runCmd>) => {
    if (isOver) return never;
    const answer = await runCmd(...args);
    if (end && args[0].includes(end) && args[0].includes('POST')) die();
    return isOver ? never : answer;
  });

  connectDeviceRegistrations();
  connectCertificateOperations();
  registerActions();
  connectNotices({ post() {}, createAction: ActionFactory.create, removeUnique() {} });
  await startComputer();
  const module = tokens.openModule(watched, { id: 'YUBIKEY', removable: true });
  const token = await tokens.loadToken(module, 0);
  token.hash = token.calcHash();
  TokenManager.getInstance().tokens.set(token.id, token);
  tokens.typePins(DEFAULT_PIN);
  return { token, ended, registry: CertManager.getInstance(), service: CertMgmtService.getInstance() };
}

it.each([
  { job: 'enrollCheck', end: 'C_GenerateKeyPairAsync' },
  { job: 'enrollCheck', end: '/api/v1/cert/enrollment' },
  { job: 'enrollCheck', end: '/api/v1/cert/issuance' },
  { job: 'enrollCheck', end: 'C_CreateObject' },
  { job: 'renewCheck', end: 'C_GenerateKeyPairAsync' },
  { job: 'renewCheck', end: '/api/v1/cert/renewal-enrollment' },
  { job: 'renewCheck', end: '/api/v1/cert/renewal' },
  { job: 'renewCheck', end: 'C_CreateObject' },
] as const)('a YubiKey has its certificate after a $job that was killed at $end', async ({ job, end }) => {
  const { policy } = world.state.profiles.find(({ name }) => name === 'Elliptic curve')!;
  Object.assign(policy, { autoEnroll: true, allowedKeyStores: ['ANY_HARDWARE'], renewalWindowDays: 30 });
  world.state.certificates = [];
  world.state.enrollments = [];
  plugInYubiKey();
  if (job === 'renewCheck') {
    await (await start()).service.enrollCheck();
    // Everything is due until the renewal has come.
    policy.renewalWindowDays = 400;
  }

  const { service: killed, ended } = await start(end);
  void killed[job]();
  await ended;
  const { service, registry, token } = await start();
  await service.enrollCheck();
  if (world.state.certificates.length === 1) await service.renewCheck();

  const inUse = world.state.certificates.filter(({ record }) => !record.isRenewed);
  expect([inUse.length, world.state.certificates.length]).toEqual([1, job === 'renewCheck' ? 2 : 1]);
  const certificate = registry.getCertByThumbPrintSha256(inUse[0]!.record.thumbprintSha256)!;
  const request = { certId: certificate.id, sigAlgo: 'ecdsaWithSha256', format: 'ECDSA' };
  expect(await token.sign({ ...request, datab64: 'SGVsbG8=' })).toMatchObject({ error: '' });
});

it.each([
  { operation: 'enroll', end: '/api/v1/cert/issuance' },
  { operation: 'renew', end: 'C_CreateObject' },
  { operation: 'recover', end: 'C_CreateObject' },
  { operation: 'recover', end: 'the PIN window, which closes with all others' },
] as const)(
  'a YubiKey gets the key that the web service keeps after the user\'s "$operation" was killed at $end',
  async ({ operation, end }) => {
    const profile = world.state.profiles.find(({ name }) => name === 'Email encryption')!;
    for (const { policy } of world.state.profiles) policy.autoEnroll = false;
    profile.policy.allowedKeyStores = ['ANY_HARDWARE'];
    world.state.certificates = [];
    world.state.enrollments = [];
    plugInYubiKey();
    const enroll = ({ token, registry }: Awaited<ReturnType<typeof start>>) =>
      registry.enroll({ tokenId: token.id, profileId: profile.id, nvp: new Map() });
    if (operation !== 'enroll') await enroll(await start());
    if (operation === 'recover') plugInYubiKey();

    const killed = await start(end);
    await killed.registry.load();
    if (end.includes('PIN')) {
      (await import('../../core/program')).program.isEnding = true;
      (await import('../../../testbed/harness/tokens')).typePins();
    }
    const choice = { tokenId: killed.token.id, profileId: profile.id };
    const hksCertId = world.state.certificates[0]?.record.id ?? '';
    const work =
      operation === 'enroll' ? enroll(killed) : killed.registry[operation]({ ...choice, hksCertId });
    await Promise.race([killed.ended, work]);
    const { service, registry, token } = await start();
    await service.enrollCheck();

    expect(world.state.certificates).toHaveLength(operation === 'renew' ? 2 : 1);
    const { cert: key, thumbprintSha256 } = world.state.certificates.at(-1)!.record;
    const secret = publicEncrypt({ key, padding: constants.RSA_PKCS1_PADDING }, Buffer.from('Hi'));
    const { id } = registry.getCertByThumbPrintSha256(thumbprintSha256)!;
    const { datab64 } = await token.decrypt({
      certId: id,
      paddingType: 'RSAES-PKCS1-v1_5',
      hashAlgo: '',
      datab64: secret.toString('base64'),
    });
    expect(Buffer.from(datab64, 'base64').toString()).toBe('Hi');
  },
);
