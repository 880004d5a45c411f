import { UserType } from '../../common/enums';
import { CKF, KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../platform/cryptoki/template';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { KeyStore } from '../core/key-store';
import type { BaseToken } from '../token/base-token';
import { Crypto } from './crypto';
import { Module } from './module';
import { Slot } from './slot';
import { TokenInfo } from './token-info';

export const SO_PIN = 'officer-1234';
export const PIN = 'user-1234';
export const P256 = Buffer.from('06082a8648ce3d030107', 'hex');

/** Token objects that know no more than this layer needs. */
export function installPlainTokens(): void {
  Slot.setTokenFactory((_module, _slot, handle, lib) => {
    const tokenInfo = new TokenInfo(handle, lib);
    return { label: tokenInfo.label, tokenInfo } as BaseToken;
  });
}

/** A module over a new token, which lies in the first slot. */
export function makeToken(lib: Cryptoki, label = 'Keys'): Module {
  installPlainTokens();
  const module = new Module(lib, new KeyStore());
  module.initialize();
  const slot = module.getSlots(0);
  slot.initToken(SO_PIN, label);
  const session = slot.open(CKF.SERIAL_SESSION | CKF.RW_SESSION);
  session.login(SO_PIN, UserType.SO);
  session.initPin(PIN);
  session.logout();
  session.close();
  return module;
}

/** As a key store's load does it. */
export function openContainer(module: Module, index = 0): Crypto {
  const container = new Crypto();
  const slot = module.getSlots(index);
  container.setModule(module);
  container.setSlot(slot);
  container.open(true);
  container.initialized = true;
  container.setToken(slot.getToken());
  return container;
}

export function generateRsa({ session }: Crypto, id: string, template: AttributeTemplate = {}) {
  const common = { id: Buffer.from(id, 'hex'), token: true, label: `RSA ${id}`, keyType: KeyType.RSA };
  return session.generateKeyPair(
    'RSA_PKCS_KEY_PAIR_GEN',
    {
      ...common,
      class: ObjectClass.PUBLIC_KEY,
      modulusBits: 2048,
      publicExponent: Buffer.from([1, 0, 1]),
      verify: true,
      encrypt: true,
    },
    {
      ...common,
      class: ObjectClass.PRIVATE_KEY,
      private: true,
      sensitive: true,
      sign: true,
      decrypt: true,
      ...template,
    },
  );
}

export function generateEc({ session }: Crypto, id: string) {
  const common = { id: Buffer.from(id, 'hex'), token: true, label: `EC ${id}`, keyType: KeyType.EC };
  return session.generateKeyPair(
    'EC_KEY_PAIR_GEN',
    { ...common, class: ObjectClass.PUBLIC_KEY, paramsEC: P256, verify: true },
    { ...common, class: ObjectClass.PRIVATE_KEY, private: true, sensitive: true, sign: true },
  );
}
