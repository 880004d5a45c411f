/*
 * Runs the OCSP and CRL managers against a local HTTP server whose answers come from
 * OpensslAuthority instances. The certificates carry the server's address in their extensions, so
 * the managers find their way to it by themselves, and the server looks up each path in a table
 * that a test may alter to play a failing or dishonest source. The server must listen before
 * anything is issued, since its port goes into those extensions. The table and the log of
 * requested paths start afresh before each test. The last two tests do without the server.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import * as pkijs from 'pkijs';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { OpensslAuthority } from '../../../testbed/harness/openssl-authority';
import { BaseCache } from '../../core/cache';
import { ConfigManager } from '../../core/config/config-manager';
import { NetworkManager } from '../../core/net/network-manager';
import { Certificate } from '../../pki/certificate';
import { PKCS7 } from '../../pki/pkcs7';
import { isIssuedBy } from './authorities';
import { CRLManager } from './crl-manager';
import { download } from './download';
import forged from './forged-issuer.fixture.json';
import { OCSPManager } from './ocsp-manager';
import { parseCertificate } from './parse-certificate';

const HOUR_MS = 3_600_000;

/** What the server answers at each path; nothing for a 404. */
type Site = Record<string, (body: Buffer) => Buffer | undefined>;
/**
 * The server reads this at each request, so a handler that a test swaps halfway counts from the
 * next request on.
 */
let site: Site;
/**
 * Requested paths in order of arrival, without the leading slash. Tests use it to prove that
 * something was fetched once, in a certain order, or not at all.
 */
let calls: string[];

const server = createServer(async (request, response) => {
  const path = request.url!.slice(1);
  calls.push(path);
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  // A path without a handler and a handler that returns undefined both end as a 404.
  const answer = site[path]?.(Buffer.concat(chunks));
  response.writeHead(answer ? 200 : 404).end(answer ?? 'Not found');
});

let root: OpensslAuthority;
let authority: OpensslAuthority;
/** Of the same name as the authority. */
let stranger: OpensslAuthority;
const certificates: Record<string, Certificate> = {};

// The order matters: the port is needed for the sections, the root for the authority, and a
// certificate has to be issued before it can be revoked.
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const at = `URI:http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // What is passed in lands between the two fixed entries. For "leaf" that gives ocsp, ocsp2, ca2,
  // ca: the responder used by default comes first, but the issuer's default address is the second
  // one.
  const access = (...more: string[]) =>
    `authorityInfoAccess = ${[`OCSP;${at}/ocsp`, ...more, `caIssuers;${at}/ca`].join(', ')}`;
  // Some sections are for certificates and some for lists. Those named points, mixed, otherPoint
  // and thisPoint only serve others, which refer to them by name.
  const sections = {
    leaf: [access(`OCSP;${at}/ocsp2`, `caIssuers;${at}/ca2`), 'crlDistributionPoints = points'],
    points: [`fullname = ${at}/list`],
    plainAccess: [access()],
    onlyIssuer: [`authorityInfoAccess = caIssuers;${at}/ca`],
    noIssuer: [`crlDistributionPoints = ${at}/list`],
    twoLists: [access(), `crlDistributionPoints = URI:ldap://127.0.0.1/x, ${at}/none, ${at}/list`],
    mixedPoint: [
      `authorityInfoAccess = caIssuers;URI:ldap:///cn=x, caIssuers;${at}/ca`,
      'crlDistributionPoints = mixed',
    ],
    mixed: [`fullname = URI:ldap:///cn=x, ${at}/none, ${at}/list`],
    otherList: ['issuingDistributionPoint = critical, @otherPoint'],
    otherPoint: [`fullname = ${at}/other`],
    thisList: ['issuingDistributionPoint = critical, @thisPoint'],
    thisPoint: [`fullname = ${at}/list`, 'onlyuser = TRUE'],
    changes: ['2.5.29.27 = critical, DER:020101'],
  };
  root = new OpensslAuthority('Root', {
    authority: ['basicConstraints = critical, CA:true', `authorityInfoAccess = caIssuers;${at}/root`],
  });
  authority = new OpensslAuthority('Issuer', sections, root);
  // Only the name equals that of the authority. A check that compared names alone would take one
  // for the other.
  stranger = new OpensslAuthority('Issuer');
  for (const name of ['good', 'revoked', 'hold', 'late']) issue(name, 'leaf');
  for (const name of ['plainAccess', 'onlyIssuer', 'noIssuer', 'twoLists', 'mixedPoint', 'plain'])
    issue(name, name);
  // Revoked without a reason, so the verdict has no revocationCode. The next one has a reason and
  // becomes "suspended".
  authority.revoke('revoked');
  authority.revoke('hold', 'certificateHold');
  // Tests pass root or stranger to answer() together with the name "responder", so each of them
  // needs a certificate under that name.
  for (const each of [authority, root, stranger]) each.issue('responder', 'responder');
  certificates.unknown = parse(stranger.issue('unknown', 'plain'));
});
afterAll(() => void server.close());

beforeEach(() => {
  calls = [];
  site = {
    root: () => root.certificate,
    ca: () => authority.certificate,
    ocsp: (request) => authority.answer(request, 'responder'),
    list: () => authority.revocationList(),
  };
});
// Without the real clock back, the next test would start hours ahead, and turnClock() would add
// its own shift to that.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function issue(name: string, section: string): void {
  certificates[name] = parse(authority.issue(name, section));
}

/** As on a token. */
const parse = (der: Buffer) => Certificate.parse(1, '', '', '', '', '', '', '', der);
/**
 * Fakes the Date alone, since the HTTP exchange needs working timers. A negative value turns the
 * clock back.
 */
const turnClock = (ms: number) => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms });

/**
 * The times in certificates and lists have whole seconds, hence the fixed zeros that toISOString()
 * writes.
 */
const TIME = expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.000Z$/);

describe('a responder', () => {
  const ask = (name: string) => OCSPManager.getInstance().checkOCSP(certificates[name]!);

  it('says whether a certificate is good, revoked or on hold', async () => {
    expect(await ask('good')).toEqual({ source: 'OCSP', result: 'good' });
    // toEqual() would fail on a revocationCode here, so this also proves that none is made up when
    // the authority gave no reason.
    expect(await ask('revoked')).toEqual({ source: 'OCSP', result: 'revoked', revocationTime: TIME });
    expect(await ask('hold')).toEqual({
      source: 'OCSP',
      result: 'suspended',
      revocationTime: TIME,
      revocationCode: 6,
    });
  });

  // The table is built before beforeAll() has set the authorities, so the rows may touch them only
  // inside functions. The prepared answer ignores the request and answers a question of its own,
  // so it can't repeat anything from the request.
  it.each<[who: string, site: () => Site]>([
    ['the issuer itself', () => ({ ocsp: (request) => authority.answer(request) })],
    [
      'a responder of the authority above',
      () => ({ ocsp: (request) => authority.answer(request, 'responder', [], root) }),
    ],
    [
      'the second one, when the first fails',
      () => ({ ocsp: () => undefined, ocsp2: (request) => authority.answer(request, 'responder') }),
    ],
    [
      'one that prepares its answers',
      () => ({ ocsp: () => authority.answer(authority.question('good'), 'responder', ['-nmin', '60']) }),
    ],
    [
      'one whose issuer certificate is PEM text at the second address',
      () => ({
        ca: () =>
          Buffer.from(
            `-----BEGIN CERTIFICATE-----\n${authority.certificate.toString('base64')}\n-----END CERTIFICATE-----\n`,
          ),
        ca2: () => stranger.certificate,
      }),
    ],
  ])('is believed: %s', async (_, changes) => {
    // Handlers that the row doesn't name stay as beforeEach() set them.
    Object.assign(site, changes());
    expect(await ask('good')).toMatchObject({ result: 'good' });
  });

  it('is believed when the issuer stands in a bundle, beside others and damaged ones', async () => {
    const others = [stranger, root, authority].map(({ certificate }) => certificate.toString('base64'));
    const bundle = Buffer.from(PKCS7.generate(others), 'base64');
    // In DER the certificate and its inner part each start with a header of four bytes when their
    // lengths take two bytes, so the version field begins at offset 8.
    const version = bundle.indexOf(stranger.certificate) + 8;
    // Overwrites contents only. The outer lengths stay right, so a reader can still step over this
    // certificate to the next ones.
    bundle.fill(0xff, version, version + 4);
    // Makes sure that the damage took effect. Otherwise the test would pass without a damaged
    // certificate in the bundle.
    expect(parseCertificate(bundle.subarray(version - 8))).toBeUndefined();
    site.ca = () => bundle;
    expect(await ask('good')).toMatchObject({ result: 'good' });
  });

  const FORGED = 'OCSP response verification failed.';
  const INVALID = 'OCSP response is invalid.';
  // The expected texts tell at which stage the answer falls: no fitting issuer, a signer without
  // the right to answer, or unusable contents. In the first row issuer and answer fit each other,
  // so only the check of the issuer itself can notice.
  it.each<[what: string, error: string, site: () => Site]>([
    [
      "a stranger with the issuer's name",
      'Failed to retrieve issuer certificate.',
      () => ({ ca: () => stranger.certificate, ocsp: (request) => stranger.answer(request) }),
    ],
    [
      "a stranger's responder",
      FORGED,
      () => ({ ocsp: (request) => authority.answer(request, 'responder', [], stranger) }),
    ],
    [
      'the holder of another certificate of the issuer',
      FORGED,
      () => ({ ocsp: (request) => authority.answer(request, 'plain') }),
    ],
    [
      'an answer about another certificate',
      INVALID,
      () => ({ ocsp: () => authority.answer(authority.question('good'), 'responder', ['-nmin', '60']) }),
    ],
    ['a refusal', INVALID, () => ({ ocsp: () => Buffer.from('30030a0106', 'hex') })],
    ['no answer', INVALID, () => ({ ocsp: () => Buffer.from('<html>') })],
  ])('is not believed: %s', async (_, error, changes) => {
    Object.assign(site, changes());
    // Asks for the revoked certificate, so an answer that was wrongly believed would show up as a
    // verdict instead of this error.
    expect(await ask('revoked')).toEqual({ source: 'OCSP', result: 'error', error });
  });

  it('is not believed when somebody sends what it once said', async () => {
    let kept: Buffer | undefined;
    site.ocsp = (request) => {
      // Keeps the first answer and repeats it to the second request. Seven days of validity rule
      // out its age as the reason for the refusal.
      kept ??= authority.answer(request, 'responder', ['-ndays', '7']);
      return kept;
    };
    expect(await ask('late')).toMatchObject({ result: 'good' });
    expect(await ask('late')).toMatchObject({ error: INVALID });
  });

  it.each([
    { name: 'past its next update', options: ['-nmin', '60'], hours: 2 },
    { name: 'a day old, without a next update', options: [], hours: 25 },
    { name: 'from the future', options: ['-nmin', '600'], hours: -1 },
  ])('is not believed when its answer is $name', async ({ options, hours }) => {
    // Made before the clock turns. With 60 minutes of validity and a clock 2 hours ahead, it is an
    // hour past its next update.
    const answer = authority.answer(authority.question('late'), 'responder', options);
    site.ocsp = () => answer;
    turnClock(hours * HOUR_MS);
    expect(await ask('late')).toMatchObject({ error: INVALID });
  });

  it('has to know the certificate', async () => {
    // This one has never issued "good", but the responder of the real authority signs for it. The
    // signature holds, and only the verdict is missing.
    const lost = new OpensslAuthority('Issuer', {}, root);
    site.ocsp = (request) => lost.answer(request, 'responder', [], authority);
    expect(await ask('good')).toMatchObject({ result: 'error', error: INVALID });
  });

  it('is not asked where the certificate names none', async () => {
    expect(await ask('plain')).toMatchObject({
      result: 'unavailable',
      error: expect.stringMatching(/extension/),
    });
    expect(await ask('onlyIssuer')).toMatchObject({
      result: 'unavailable',
      error: expect.stringMatching(/responder URL/),
    });
    // Not even the issuer's certificate was fetched, though "onlyIssuer" names an address for it.
    expect(calls).toEqual([]);
  });
});

describe('a revocation list', () => {
  let lists: CRLManager;
  beforeEach(({ task }) => {
    // A cache of its own for each test. A list left by another test would spoil the counts and
    // hide the altered handlers.
    lists = new CRLManager(new BaseCache(`lists-${task.id}`));
  });
  const lookUp = (name: string) => lists.checkCRL(certificates[name]!);
  const INVALID = { source: 'CRL', result: 'error', error: 'CRL response is invalid.' };

  it('says whether a certificate is good, revoked or on hold, and is fetched once until the next is due', async () => {
    authority.revokeUnseen(5000);
    expect(await lookUp('good')).toEqual({ source: 'CRL', result: 'good' });
    expect(await lookUp('revoked')).toEqual({ source: 'CRL', result: 'revoked', revocationTime: TIME });
    expect(await lookUp('hold')).toMatchObject({ result: 'suspended', revocationCode: 6 });
    // The issuer's certificate comes from the same server, so the other paths are left out.
    const fetches = () => calls.filter((path) => path === 'list').length;
    expect(fetches()).toBe(1);
    turnClock(25 * HOUR_MS);
    await lookUp('good');
    expect(fetches()).toBe(2);
  });

  it('still names the revoked when it is outdated, but calls nobody good', async () => {
    // Turned before the first look-up, so the list is outdated as soon as it arrives. An entry in
    // it still counts, but a missing entry proves nothing any more.
    turnClock(25 * HOUR_MS);
    expect(await lookUp('revoked')).toMatchObject({ result: 'revoked' });
    expect(await lookUp('good')).toEqual(INVALID);
  });

  it.each(['twoLists', 'mixedPoint'])(
    'is taken from the next address when the first has none: %s',
    async (name) => {
      expect(await lookUp(name)).toMatchObject({ result: 'good' });
      // Only the last two, because the issuer's certificate is in the log as well. The LDAP
      // address leaves no trace on this server.
      expect(calls.slice(-2)).toEqual(['none', 'list']);
    },
  );

  it("isn't believed when a stranger has signed it, and doesn't stay", async () => {
    site.list = () => stranger.revocationList();
    expect(await lookUp('revoked')).toMatchObject({ error: 'CRL response verification failed.' });
    // The same manager asks again. Had it cached the refused list, this look-up would fail too.
    site.list = () => authority.revocationList();
    expect(await lookUp('revoked')).toMatchObject({ result: 'revoked' });
  });

  it.each([
    { name: 'this address', section: 'thisList', result: 'good' },
    { name: 'another address', section: 'otherList', result: 'error' },
    { name: 'late changes alone', section: 'changes', result: 'error' },
  ])('of $name gives the result "$result"', async ({ section, result }) => {
    // The certificate names the address /list. The list for "thisList" names the same one, that
    // for "otherList" names /other and so doesn't cover it.
    site.list = () => authority.revocationList(section);
    expect(await lookUp('good')).toMatchObject({ result });
  });

  it('is not looked for without its address or that of the issuer', async () => {
    expect(await lookUp('plain')).toMatchObject({ result: 'unavailable' });
    // It names a list but no issuer to verify it with, so this is an error and not "unavailable",
    // and the list isn't fetched either.
    expect(await lookUp('noIssuer')).toMatchObject({ result: 'error', error: expect.stringMatching(/AIA/) });
    expect(calls).toEqual([]);
  });
});

it('tells the issuer from a stranger whose key was made to fit the signature', () => {
  const read = (base64: string) => pkijs.Certificate.fromBER(Buffer.from(base64, 'base64'));
  const certificate = read(forged.certificate);
  // The true issuer has to pass first, or the false below could come from a certificate that
  // nobody verifies.
  expect(isIssuedBy(certificate, read(forged.issuer))).toBe(true);
  expect(isIssuedBy(certificate, read(forged.forgedIssuer))).toBe(false);
});

// A setting that isn't a number gives way to 10 seconds.
it.each([
  { timeoutSec: 120, timeout: 120 },
  { timeoutSec: '30s' as never, timeout: 10 },
])('waits as long as the setting $timeoutSec says', async ({ timeoutSec, timeout }) => {
  const config = ConfigManager.getInstance().getConfig();
  config.setting.hvTlsClient = { timeoutSec };
  vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue(config);
  // Nothing goes out to the network. The empty reply will do, because only the arguments are
  // checked.
  const fetch = vi.spyOn(NetworkManager.getInstance(), 'fetch').mockResolvedValue({} as never);
  await download({ url: 'http://authority.example/list' });
  expect(fetch).toHaveBeenCalledWith(expect.objectContaining({ timeout }));
});
