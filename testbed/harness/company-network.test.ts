/*
 * Runs the program where the web service can be reached only through a forward proxy, once with a
 * script named by its address and once with a named proxy that wants a log-in. Each block joins
 * its network before its tests and leaves it afterwards. Within a block the first test signs in,
 * and the later ones restart that same program. `newcomer` and `proxy` are shared by the whole
 * file and replaced at each joining, so the blocks must run one after the other.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import * as asn1js from 'asn1js';
import { type Extension, id_NameConstraints } from 'pkijs';
import { afterAll, beforeAll, describe, expect, it, type TestContext, vi } from 'vitest';
import type { Configuration } from '../../common/configuration';
import { encryptPassword } from '../../main/core/config/proxy-password';
import { startWorld } from '../world';
import { extension } from '../world/authority/authorities';
import { type ForwardProxy, type ProxyOptions, startForwardProxy } from '../world/forward-proxy';
import { logIn, type Newcomer, setUpKeyStore, signFile, signIn, welcomeNewcomer } from './newcomer';
import { until } from './until';

/**
 * The built program in a company's network: the proxy alone knows the web service, and the company's own authority,
 * which certifies only for a part of all names, stands in the system's store.
 */

vi.setConfig({ testTimeout: 180_000, hookTimeout: 90_000 });

const OWNER = 'Mara Lindqvist';
/** Nobody resolves such a name. */
const SERVICE = 'keyward.invalid';

let newcomer: Newcomer;
let proxy: ForwardProxy;
/** It keeps its own address at the top. */
const script = createServer((_, answer) => {
  // The text is made anew for each request, so it carries the port of the current block's proxy,
  // though this server starts before any proxy exists. If `myIpAddress` gave nothing resolvable,
  // the answer would be DIRECT, and the service's name leads nowhere without the proxy.
  answer.end(`
    var address = myIpAddress();
    function FindProxyForURL(url, host) {
      return isResolvable(address) ? "PROXY 127.0.0.1:${proxy.port}" : "DIRECT";
    }`);
});
/**
 * A function, because port 0 lets the system choose and the number is known only once the server
 * listens.
 */
const scriptPort = () => (script.address() as AddressInfo).port;

/** Every name but those of a neighbour, with the default of the limits written out. */
function nameConstraints(): Extension {
  // Tag class 3 is context-specific: the tag number tells which field this is, in place of the
  // usual ASN.1 type.
  const implicit = (tagNumber: number, text: string) =>
    new asn1js.Primitive({ idBlock: { tagClass: 3, tagNumber }, valueHex: Buffer.from(text) });
  // In a subtree, tag 2 is a DNS name and tag 0 the minimum distance. Its one zero byte is the
  // number 0, the default that DER would leave out.
  const subtree = new asn1js.Sequence({ value: [implicit(2, 'neighbour.example'), implicit(0, '\0')] });
  // Tag 1 marks the excluded subtrees. Under tag 0 the same name would be the only DNS name
  // permitted, and the service's certificate would fail.
  const excluded = new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber: 1 }, value: [subtree] });
  return extension(id_NameConstraints, new asn1js.Sequence({ value: [excluded] }), true);
}

/** @param setUp gives the computer its proxy settings */
async function joinCompany(options: ProxyOptions, setUp: (home: string) => void): Promise<void> {
  newcomer = await welcomeNewcomer(async ({ home }) => {
    const rootExtensions = [nameConstraints()];
    const world = await startWorld({ folder: join(home, 'world'), name: SERVICE, rootExtensions });
    world.state.authConfigs[0]!.clientAuthHost = SERVICE;
    // Clients ask for port 443, and the proxy leads them to the port at which the world really
    // listens.
    proxy = await startForwardProxy({ ...options, ports: { 443: world.tlsPort } });
    process.env.SSL_CERT_FILE = world.caFile;
    // If this stayed set, Node could take extra authorities from it, and the test would no longer
    // show that the system's store is used.
    delete process.env.NODE_EXTRA_CA_CERTS;
    // Comes after the proxy's start because the settings may contain `proxy.port`.
    setUp(home);
    return world;
  });
}

beforeAll(() => new Promise<void>((resolve) => script.listen(0, '127.0.0.1', resolve)));
afterAll(() => void script.close());

/**
 * The question marks cover a set-up that failed before either was assigned. Without the last step,
 * one block's stubbed variables would reach the next.
 */
async function leaveCompany(): Promise<void> {
  await newcomer?.stop();
  proxy?.close();
  vi.unstubAllEnvs();
}

async function getCertificate({ onTestFailed }: TestContext): Promise<void> {
  onTestFailed(() => console.log(newcomer.program.output().slice(-10_000)));
  await setUpKeyStore(newcomer);
  await signIn(newcomer, 'mara');
  await newcomer.user.openKeyStore();
  await newcomer.user.sees(OWNER);
  // The certificate's arrival alone would not show which way it came, but the proxy's own record
  // does.
  expect(proxy.requests).toContain(`CONNECT ${SERVICE}:443`);
}

/** What the program knows of the web service has expired, and its checks are due: as after weeks without it. */
function letWeeksPass(home: string): void {
  const file = join(home, '.halvern-keyward/config.json');
  const config = JSON.parse(readFileSync(file, 'utf8')) as Configuration;
  for (const cache of config.caches) cache.ttlSec = 1;
  const check = config.jobs.find(({ name }) => name === 'EnrollCheck');
  // `Object.assign` throws on undefined, so a renamed job fails here instead of leaving a test to
  // wait for a check that is never due.
  Object.assign(check!, { intervalSec: 1, randomSec: 0 });
  config.setting.job.netErrRetryIntrvlSec = 1;
  writeFileSync(file, JSON.stringify(config));
}

describe('where the settings name a script', () => {
  beforeAll(() =>
    joinCompany({}, () => vi.stubEnv('auto_proxy', `http://127.0.0.1:${scriptPort()}/proxy.pac`)),
  );
  afterAll(leaveCompany);

  it('signs the user in, and his certificate arrives', getCertificate);

  it.each(['down', 'silent'] as const)(
    'weeks later, with the network %s, he has his keys and his name, and all goes on by itself',
    async (network) => {
      const { machine, world } = newcomer;
      await newcomer.restart(() => {
        letWeeksPass(machine.home);
        // The network is gone before the restarted program is used, and each case ends with it up
        // again, so the next one starts from the same state.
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

      // Counted while the network is still away: with 40 calls so far, `slice(40)` leaves only
      // those made from here on.
      const earlier = world.calls.length;
      proxy.network = 'up';
      await until(() =>
        expect(world.calls.slice(earlier).map(({ path }) => path)).toContain(
          '/api/v1/cert-profile?status=ACTIVE',
        ),
      );
    },
  );
});

describe('where the settings name a proxy that wants a log-in, and the network announces a script', () => {
  beforeAll(() =>
    joinCompany({ login: 'mara:office-1234' }, (home) => {
      vi.stubEnv('auto_proxy', 'detect');
      vi.stubEnv('https_proxy', `http://127.0.0.1:${proxy.port}`);
      // The module preloaded through NODE_OPTIONS reads this port and turns connections to the
      // host `wpad` towards the script server above.
      vi.stubEnv('ANNOUNCED_SCRIPT_PORT', String(scriptPort()));
      vi.stubEnv('NODE_OPTIONS', `--import ${join(import.meta.dirname, 'announced-script.mjs')}`);
      const authInfo = { type: 'basic', userName: 'mara', password: 'office-1234', passKey: 'exported' };
      // The file gets the password only in encrypted form, with the `passKey` that encrypted it
      // beside it.
      const password = encryptPassword(authInfo, authInfo.passKey);
      const proxySettings = { type: 'system', authInfo: { ...authInfo, password } };
      const folder = join(home, '.halvern-keyward');
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'extra-conf.json'), JSON.stringify({ setting: { proxySettings } }));
    }),
  );
  afterAll(leaveCompany);

  it('signs the user in, and his certificate arrives', getCertificate);

  it('tells the proxy an expired password once on each road, so that it locks no account', async () => {
    const earlier = proxy.requests.length;
    await newcomer.restart(() => {
      letWeeksPass(newcomer.machine.home);
      proxy.login = 'mara:office-5678';
    });
    // Leaves room to repeat the old password: after 30 earlier requests, the wait ends at the
    // 51st.
    await until(() => expect(proxy.requests.length).toBeGreaterThan(earlier + 20));
    expect([1, 2]).toContain(proxy.wrongLogins);
  });
});
