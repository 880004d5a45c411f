import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Configuration } from '../../common/configuration';
import { startWorld } from '../world';
import { type ForwardProxy, startForwardProxy } from '../world/forward-proxy';
import { logIn, type Newcomer, setUpKeyStore, signFile, signIn, welcomeNewcomer } from './newcomer';
import { until } from './until';

/**
 * The built program in a company's network: a script with its own address at the top names the proxy, which alone
 * knows the web service, and the company's own authority stands in the system's store.
 */

vi.setConfig({ testTimeout: 180_000, hookTimeout: 90_000 });

const OWNER = 'Mara Lindqvist';
/** Nobody resolves such a name. */
const SERVICE = 'keyward.invalid';

let newcomer: Newcomer;
let proxy: ForwardProxy;
const settings = createServer((_, answer) => {
  answer.end(`
    var address = myIpAddress();
    function FindProxyForURL(url, host) {
      return isResolvable(address) ? "PROXY 127.0.0.1:${proxy.port}" : "DIRECT";
    }`);
});

beforeAll(async () => {
  newcomer = await welcomeNewcomer(async ({ home }) => {
    const world = await startWorld({ folder: join(home, 'world'), name: SERVICE });
    world.state.authConfigs[0]!.clientAuthHost = SERVICE;
    proxy = await startForwardProxy({ ports: { 443: world.tlsPort } });
    await new Promise<void>((resolve) => settings.listen(0, '127.0.0.1', resolve));
    process.env.auto_proxy = `http://127.0.0.1:${(settings.address() as AddressInfo).port}/proxy.pac`;
    process.env.SSL_CERT_FILE = world.caFile;
    delete process.env.NODE_EXTRA_CA_CERTS;
    return world;
  });
});
afterAll(async () => {
  await newcomer?.stop();
  proxy?.close();
  settings.close();
});

it('signs the user in, and his certificate arrives', async ({ onTestFailed }) => {
  onTestFailed(() => console.log(newcomer.program.output().slice(-10_000)));
  await setUpKeyStore(newcomer);
  await signIn(newcomer, 'mara');
  await newcomer.user.openKeyStore();
  await newcomer.user.sees(OWNER);
  expect(proxy.requests).toContain(`CONNECT ${SERVICE}:443`);
});

/** What the program knows of the web service has expired, and its checks are due: as after weeks without it. */
function letWeeksPass(home: string): void {
  const file = join(home, '.halvern-keyward/config.json');
  const config = JSON.parse(readFileSync(file, 'utf8')) as Configuration;
  for (const cache of config.caches) cache.ttlSec = 1;
  const check = config.jobs.find(({ name }) => name === 'EnrollCheck');
  Object.assign(check!, { intervalSec: 1, randomSec: 0 });
  config.setting.job.netErrRetryIntrvlSec = 1;
  writeFileSync(file, JSON.stringify(config));
}

it.each(['down', 'silent'] as const)(
  'weeks later, with the network %s, he has his keys and his name, and all goes on by itself',
  async (network) => {
    const { machine, world } = newcomer;
    await newcomer.restart(() => {
      letWeeksPass(machine.home);
      proxy.network = network;
    });
    const { user } = newcomer;
    await user.sees('Halvern Vaultline');
    await user.press('Menu');
    await user.sees(OWNER);
    await user.page.keyboard.press('Escape');
    await user.openKeyStore();
    await logIn(newcomer);
    await signFile(newcomer, OWNER);

    const earlier = world.calls.length;
    proxy.network = 'up';
    await until(() =>
      expect(world.calls.slice(earlier).map(({ path }) => path)).toContain(
        '/api/v1/cert-profile?status=ACTIVE',
      ),
    );
  },
);
