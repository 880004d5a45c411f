/*
 * Checks how a slot becomes a token object: which class is chosen, what survives a library that
 * fails, and what the hash and the JSON form contain. Most tests open a module on a software
 * library, take a slot from it and compare the token made there with expected values. The failure
 * tests first read a token from the intact library, then swap the module's library for one with a
 * single call replaced, and read again. The last tests cover the lock of a token and a tool that
 * is missing.
 */
import { createHash } from 'node:crypto';
import { expect, it } from 'vitest';
import type { Handle } from '../../platform/cryptoki/types';
import { initializeToken, makeToken, openModule, softwareLibrary } from '../../testbed/harness/tokens';
import type { BaseToken } from './base-token';
import type { HVANVToken } from './kinds/hvanv-token';

// The rows with two model numbers pin down precedence: "eToken 5300 or 5100" must give eToken5100,
// although 5300 stands first in the text. The lower-case "halvern vaultline" shows that labels are
// compared with case, so it falls through to DynamicToken.
it.each([
  { id: 'HVSWKS', label: 'Halvern Device KeyStore', kind: 'DeviceToken' },
  { id: 'HVSWKS', label: 'Halvern Vaultline', kind: 'HVLToken' },
  { id: 'HVSWKS', label: 'halvern vaultline', kind: 'DynamicToken' },
  { id: 'WINOS', kind: 'WinOSToken' },
  { id: 'TPM', kind: 'WinTPMToken' },
  { id: 'MACOS', kind: 'MacOSToken' },
  { id: 'ETOKEN', description: 'eToken 5300 or 5100', kind: 'eToken5100' },
  { id: 'ETOKEN', description: 'eToken 5300 or 5110', kind: 'eToken5110' },
  { id: 'ETOKEN', description: 'eToken 5300', kind: 'eToken5300' },
  { id: 'ETOKEN', description: 'Some reader', kind: 'GenericHWToken' },
  { id: 'YUBIKEY', kind: 'YubiKey' },
  { id: 'ANV', kind: 'HVANVToken' },
  { id: 'PWK', kind: 'HVQREToken' },
  { id: 'OTHER', kind: 'GenericHWToken' },
])('makes a $kind for key store $id, label "$label", slot "$description"', (row) => {
  const { id, label = 'Token', description = 'Slot', kind } = row;
  const token = { label, serial: '1', soPin: '1234', pin: '1234' };
  const slots = [{ description, manufacturer: 'Maker', token }];
  const slot = openModule(softwareLibrary({ slots }), { id }).getSlots(0);
  const made = slot.getToken();
  expect([made.constructor.name, made.label]).toEqual([kind, label]);
});

// An empty label is the exception here: any other label without a class of its own gives
// DynamicToken in this key store.
it('takes the free slot of the software key store for its main token', () => {
  const slot = openModule(softwareLibrary(), { id: 'HVSWKS' }).getSlots(0);
  expect(slot.getToken().constructor.name).toBe('HVLToken');
});

it.each<{ name: string; call: 'C_GetTokenInfo' | 'C_GetMechanismList' | 'C_GetMechanismInfo' }>([
  { name: 'its description', call: 'C_GetTokenInfo' },
  { name: 'its list of mechanisms', call: 'C_GetMechanismList' },
  { name: 'a mechanism', call: 'C_GetMechanismInfo' },
])('knows a token with all its mechanisms when the library fails once to give $name', ({ call }) => {
  const lib = softwareLibrary();
  const module = openModule(lib);
  const whole = module.getSlots(0).getToken() as BaseToken;
  const read: (...args: never[]) => unknown = lib[call];
  // Each round moves the single failure one call further, so the first read and later ones are all
  // hit in turn. A round whose number exceeds the calls made simply runs without a failure.
  for (let failing = 1; failing <= 5; failing++) {
    let calls = 0;
    const value = (...args: never[]) => {
      if (++calls === failing) throw new Error('busy');
      return read(...args);
    };
    // Slots and tokens take the library of their module.
    Object.assign(module, { lib: Object.create(lib, { [call]: { value } }) });
    // A lost mechanism would show in the count, and a description that was skipped would show in
    // the hash.
    const { hash, mechanism } = module.getSlots(0).getToken() as BaseToken;
    expect({ hash, count: mechanism.length }).toEqual({ hash: whole.hash, count: whole.mechanism.length });
  }
});

it('knows a token also when the library lists a mechanism that it never describes', () => {
  const lib = softwareLibrary();
  const module = openModule(lib);
  const { hash, mechanism } = module.getSlots(0).getToken() as BaseToken;
  const value = (slot: Handle, type: number) => {
    // Fails on every try, unlike the test above, so repeating the read can't help and the
    // mechanism has to be left out.
    if (type === mechanism[0]!.type) throw new Error('unknown');
    return lib.C_GetMechanismInfo(slot, type);
  };
  Object.assign(module, { lib: Object.create(lib, { C_GetMechanismInfo: { value } }) });
  const token = module.getSlots(0).getToken() as BaseToken;
  expect(token.hash).toBe(hash);
  // The list is sorted by type, so the mechanism that was refused is the first one, and the rest
  // must follow unchanged and in order.
  expect(token.mechanism.map(({ type }) => type)).toEqual(mechanism.slice(1).map(({ type }) => type));
});

it('gives every object of one token the same hash, wherever its slot stands', async () => {
  const module = openModule(softwareLibrary());
  const index = initializeToken(module);
  initializeToken(module, 'Another');
  // The first two come from the same slot and the third from its neighbour, which holds the token
  // initialised second.
  const [one, again, other] = [index, index, index + 1].map((at) => module.getSlots(at).getToken());
  const { serialNumber } = one!.tokenInfo;
  // The slot's index isn't part of the hashed text. The serial number is read from the token
  // rather than written down here.
  const identity = `Halvern Vaultline,Halvern,Vaultline,Halvern,${serialNumber}`;
  expect(one).toHaveProperty('hash', createHash('sha256').update(identity).digest('hex'));
  expect(again).toHaveProperty('hash', (one as unknown as { hash: string }).hash);
  expect(other).not.toHaveProperty('hash', (one as unknown as { hash: string }).hash);
});

it('shows itself to the windows in plain JSON, under its key store', async () => {
  const token = await makeToken(softwareLibrary(), { id: 'YUBIKEY', pin: 'configured' });
  const record = token.toJSON();
  // structuredClone throws on functions, so a method left in the record fails the test here.
  expect(structuredClone(record)).toEqual(record);
  // The PIN given to makeToken must not reach the windows in any field, however deeply nested.
  expect(JSON.stringify(record)).not.toContain('configured');
  expect(record).toMatchObject({
    id: 'YUBIKEY-0',
    keyStoreName: 'YUBIKEY',
    status: 'ACTIVE',
    loginUser: 3,
    module: { lib: { libPath: 'hvswkeystore.dylib' } },
    tokenInfo: { label: 'Test token', minPinLen: 4 },
    info: { algorithms: expect.arrayContaining(['ECDSA', 'ML-DSA']) },
  });
  // The comparison needs numbers: a plain sort would compare texts and put 100 before 20.
  expect(record.mechanism.map(({ type }) => type)).toEqual(
    record.mechanism.map(({ type }) => type).toSorted((a, b) => a - b),
  );
});

it('lets work on one token wait its turn', async () => {
  const token = await makeToken();
  const steps: string[] = [];
  const work = token.withLock(async () => {
    // Keeps the lock held long enough that a wait which returned at once would push "released"
    // first and turn the order round.
    await new Promise((resolve) => setTimeout(resolve, 20));
    steps.push('work');
  });
  await token.waitForLockRelease();
  steps.push('released');
  await work;
  expect(steps).toEqual(['work', 'released']);
});

it("reports the cloud key service's tool as failed where it is missing", async () => {
  const token = (await makeToken(softwareLibrary(), { id: 'ANV' })) as HVANVToken;
  // The failure has to arrive as a result, not as a rejected promise. Its wording is left open,
  // and any text that isn't empty will do.
  expect(await token.version()).toMatchObject({ success: false, error: expect.stringMatching(/./) });
});
