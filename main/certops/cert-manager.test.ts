import { beforeEach, expect, it, vi } from 'vitest';
import { KeyStoreIds, KeyTypeStr, UserType } from '../../common/enums';
import { makeToken, PIN } from '../../testbed/harness/tokens';
import type { BaseToken } from '../token/base-token';
import { certify, makeKeys, store } from '../token/ops/certificates.fixture';
import { TokenManager } from '../token/token-manager';
import { CertManager } from './cert-manager';

const registry = CertManager.getInstance();
let first: BaseToken;
let second: BaseToken;

/** A token that the token manager knows, with one certificate for each name. */
async function plugIn(id: string, ...names: string[]): Promise<BaseToken> {
  const token = await makeToken(undefined, { id, type: 'HWToken' });
  const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256');
  for (const name of names) store(token, await certify(spki, { subject: [['CN', name]] }));
  TokenManager.getInstance().tokens.set(token.id, token);
  return token;
}

const listed = () => registry.getAll().map((each) => `${each.index} ${each.getSubjectStr()}`);

beforeEach(async () => {
  TokenManager.getInstance().tokens.clear();
  first = await plugIn('FIRST', 'Alice', 'Bob');
  second = await plugIn('SECOND', 'Carol');
  await registry.start();
  await registry.load();
});

it('numbers the certificates of all tokens, those of a token that was read again last', async () => {
  expect(listed()).toEqual(['1 CN=Alice', '2 CN=Bob', '3 CN=Carol']);
  await registry.loadByTokenHash(first.hash);
  expect(listed()).toEqual(['1 CN=Carol', '2 CN=Alice', '3 CN=Bob']);
});

it('forgets the certificates of a token that is gone', async () => {
  TokenManager.getInstance().tokens.delete(first.id);
  await registry.loadByTokenHash(first.hash);
  expect(listed()).toEqual(['1 CN=Carol']);
  expect(registry.deleteByTokenHash(first.hash)).toBe(0);
  expect(registry.deleteByTokenHash(second.hash)).toBe(1);
  expect(listed()).toEqual([]);
});

it.each([
  {
    name: 'a certificate that was deleted',
    change: (id: string) => expect(registry.delete(id)).toBe(true),
    left: ['1 CN=Bob', '2 CN=Carol'],
  },
  {
    name: 'a token that left',
    change: () => registry.deleteByTokenHash(first.hash),
    left: ['1 CN=Carol'],
  },
])('lets no reading under way bring back $name', async ({ change, left }) => {
  const read = first.loadCertificates.bind(first);
  vi.spyOn(first, 'loadCertificates').mockImplementationOnce(async () => {
    const found = await read();
    const [id] = found.keys();
    change(id!);
    return found;
  });
  await registry.load();
  expect(listed()).toEqual(left);
});

it("takes a card's own certificate before its copy in the store of the system, unless that store is meant", async () => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  const [own] = (await second.loadCertificates()).values();
  const system = await makeToken(undefined, { id: KeyStoreIds.MACOS, type: 'Platform' });
  await system.login(UserType.USER, PIN);
  store(system, Buffer.from(own!.pem, 'base64'));
  TokenManager.getInstance().tokens.set(system.id, system);
  system.hash = system.calcHash();
  await registry.load();
  expect(listed()[0]).toBe('1 CN=Carol');
  const { thumbprintSha256, spkiHash } = own!;
  expect(registry.getCertByThumbPrintSha256(thumbprintSha256)?.tokenId).toBe(second.id);
  expect(registry.getCertBySpkiHash(spkiHash)?.tokenId).toBe(second.id);
  expect(registry.getCertByThumbPrintSha256(thumbprintSha256, system.hash)?.tokenId).toBe(system.id);
  TokenManager.getInstance().tokens.delete(second.id);
  await registry.load();
  expect(registry.getCertByThumbPrintSha256(thumbprintSha256)?.tokenId).toBe(system.id);
});

it('never takes the certificate of one token for that of another with the same id', async () => {
  for (const token of [first, second]) {
    const [certificate] = (await token.loadCertificates()).values();
    certificate!.id = 'x509-05-01';
    vi.spyOn(token, 'loadCertificates').mockResolvedValue(new Map([['x509-05-01', certificate!]]));
  }
  await registry.load();
  expect(listed()).toEqual(['1 CN=Alice', '2 CN=Carol']);
  expect(registry.get('x509-05-01')).toBeUndefined();
  expect(registry.get('x509-05-01', second.id)?.getSubjectStr()).toBe('CN=Carol');
  expect(registry.delete('x509-05-01')).toBe(false);
  expect(registry.delete('x509-05-01', first.id)).toBe(true);
  expect(registry.get('x509-05-01')?.getSubjectStr()).toBe('CN=Carol');
  expect(registry.get('x509-05-01', first.id)).toBeUndefined();
});
