import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { KeyStoreSetting } from '../../common/configuration';
import { appPaths } from '../../platform/host';
import { KeyStore } from './key-store';

const entry: KeyStoreSetting = {
  id: 'ETOKEN',
  enable: true,
  icon: 'HardHSM',
  type: 'HWToken',
  removable: true,
  friendlyName: 'Gemalto eToken',
  name: 'eToken',
  path: 'etoken',
  readWrite: true,
  driver: { win: 'C:\\eTPKCS11.dll', osx: '/usr/local/lib/libeTPkcs11.dylib' },
};

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it.each([
  { platform: 'win', id: 'ETOKEN', library: 'C:\\eTPKCS11.dll' },
  { platform: 'mac', id: 'ETOKEN', library: '/usr/local/lib/libeTPkcs11.dylib' },
  { platform: 'lin', id: 'ETOKEN', library: '' },
  { platform: 'mac', id: 'HVSWKS', library: join(appPaths.application, 'libs/mac/hvswkeystore.dylib') },
  {
    platform: 'win',
    id: 'TPM',
    library: join(appPaths.application, `libs/win-${process.arch}/pvpkcs11.dll`),
  },
])('in a source checkout on $platform the library of $id is $library', ({ platform, id, library }) => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', platform);
  expect(KeyStore.create({ ...entry, id }).library).toBe(library);
});

it.each([
  { platform: 'mac', driver: { osx: '../Resources/libs/hvswkeystore.dylib' } },
  { platform: 'win', driver: { win: '.\\resources\\libs\\hvswkeystore.dylib' } },
])("takes an installed program's own library on $platform from its folder alone", ({ platform, driver }) => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', platform);
  vi.spyOn(appPaths, 'isPackaged', 'get').mockReturnValue(true);
  const { library } = KeyStore.create({ ...entry, id: 'HVSWKS', driver });
  expect(library.replaceAll('\\', '/')).toBe(join(appPaths.resources, 'libs/hvswkeystore.dylib'));
});

it('fills the descriptor from the entry and refuses one without a driver', () => {
  expect(KeyStore.create(entry)).toMatchObject({
    keyStoreId: 'ETOKEN',
    keyStoreFriendlyName: 'Gemalto eToken',
    keyStoreType: 'HWToken',
    keyStorePath: 'etoken',
    available: false,
    status: 'INACTIVE',
    slot: 0,
    pin: '',
  });
  const { driver: _, ...withoutDriver } = entry;
  expect(() => KeyStore.create(withoutDriver as KeyStoreSetting)).toThrow();
});
