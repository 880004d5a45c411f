/*
 * Offers the key store's `createCryptoki` with the settings of `systemStore` already filled in.
 */
import type { Cryptoki } from '../../platform/cryptoki/types';
import { createCryptoki as createKeyStore } from './index';
import { systemStore } from './settings';

export const isStandIn = true;

export function createCryptoki(path: string): Cryptoki {
  return createKeyStore(path, systemStore);
}
