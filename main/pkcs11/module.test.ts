/*
 * Tests the module, its slots and the crypto container against a software library that plays a
 * device with three readers. Each test loads its own library, so slots and initialisation don't
 * carry over. The token factory does: the test that replaces it doesn't put the earlier one back,
 * and the test after it builds no slot.
 */
import { expect, it } from 'vitest';
import { loadToken, openModule, softwareLibrary } from '../../testbed/harness/tokens';
import { KeyStore } from '../core/key-store';
import { Module } from './module';
import { connectTokenFactory } from './slot-token';

/** A device with three readers, the first of them empty. */
function loadDevice() {
  // With the empty reader first, the two slot lists disagree on every index: 0 is Left among the
  // slots with a token, but Empty among all.
  const slots = ['Empty', 'Left', 'Right'].map((description) => ({
    description,
    manufacturer: 'Maker',
    present: description !== 'Empty',
  }));
  return softwareLibrary({ slots, removable: true, loginRequired: false });
}

const openContainer = async (module: Module, index = 0) => (await loadToken(module, index)).crypto!;

it('shares a library that another module has initialised', () => {
  const lib = loadDevice();
  const [first, second] = [new Module(lib, new KeyStore()), new Module(lib, new KeyStore())];
  first.initialize();
  first.initialize();
  // The library answers that it is already initialised. The module takes that as success and still
  // reads the library's info, hence the equal versions.
  second.initialize();
  expect(second).toMatchObject({ isInitialized: true, cryptokiVersion: first.cryptokiVersion });
  first.finalize();
  first.finalize();
  // getSlots doesn't look at isInitialized, so this error comes from the library itself.
  expect(() => first.getSlots()).toThrow('CKR_CRYPTOKI_NOT_INITIALIZED');
});

it('finds slots by their place among those with a token, or among all', async () => {
  const module = openModule(loadDevice());
  expect([module.getSlots().length, module.getSlots(true).length, module.getSlots(false).length]).toEqual([
    2, 2, 3,
  ]);
  expect(module.getSlots(1).slotDescription).toBe('Right');
  expect(module.getSlots(1, false).slotDescription).toBe('Left');
  // Two slots hold a token, so 1 is the last valid index.
  expect(() => module.getSlots(2)).toThrow(RangeError);

  const container = await openContainer(module, 1);
  expect(container.info).toMatchObject({
    slot: 1,
    reader: 'Right',
    isRemovable: true,
  });
  // The id covers the reader's description and the slot's handle, so two readers of one maker
  // still differ.
  expect(container.info?.id).not.toBe((await openContainer(module, 0)).info?.id);
});

it('asks for no PIN where the token needs none', async () => {
  const container = await openContainer(openModule(loadDevice()));
  await container.login('not the PIN');
  await container.contexSpecificLogin('not the PIN');
  container.logout();
  expect(container.isLoggedIn).toBe(false);
});

it('fills 65536 random bytes at most', async () => {
  const container = await openContainer(openModule(loadDevice()));
  // 16384 elements of four bytes are exactly the 65536 bytes allowed.
  const view = container.getRandomValues(new Uint32Array(65536 / 4));
  // A random 32-bit number is hardly ever zero. Had the length been taken for bytes, only 4096
  // elements would be filled and 12288 would stay zero.
  expect(view.filter((number) => number === 0).length).toBeLessThan(10);
  expect(() => container.getRandomValues(new Uint8Array(65537))).toThrow('byte length (65537) exceeds');
  expect(() => container.getRandomValues('text' as never)).toThrow("is not of type 'ArrayBufferView'");
});

it('computes SHAKE digests of the length that the caller asks for', async () => {
  const { subtle } = await openContainer(openModule(loadDevice()));
  // The length counts bytes: 4 of them make the eight hex digits below.
  const shake = await subtle.digest({ name: 'SHAKE128', length: 4 } as Algorithm, Buffer.alloc(0));
  expect(Buffer.from(shake).toString('hex')).toBe('7f9c2ba4');
});

it('builds no slot without a token object', () => {
  connectTokenFactory(() => undefined);
  const module = openModule(loadDevice());
  expect(() => module.getSlots(0)).toThrow('No token object was made for slot 0 (Left)');
});

it('keeps the PIN of its key store out of records', () => {
  const module = new Module(loadDevice(), Object.assign(new KeyStore(), { id: 'PWK', pin: 'secret' }));
  // Nesting the module makes JSON.stringify call its toJSON, as happens when a larger record
  // contains it.
  const record = JSON.stringify({ module });
  expect(JSON.parse(record).module).toMatchObject({
    lib: { libPath: 'hvswkeystore.dylib' },
    keyStore: { id: 'PWK' },
  });
  expect(record).not.toContain('secret');
});
