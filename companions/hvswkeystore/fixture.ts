import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CKF, CKU } from '../../platform/cryptoki/constants';
import { Session } from '../../platform/cryptoki/session';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import { createCryptoki } from '.';
import type { Settings } from './settings';

/** Of the form that programs give a token, for which the key store takes less time than for one that people type. */
export const SO_PIN = '0ff1ce4d5e6f708192a3b4c5d6e7f801';
export const PIN = '05e24d5e6f708192a3b4c5d6e7f80912';

export const newFolder = () => mkdtempSync(join(homedir(), 'tokens-'));

/** A library with tokens of its own, or with those of another one in `folder`. */
export function load(folder = newFolder(), settings: Partial<Settings> = {}): Cryptoki {
  const library = createCryptoki('key-store.dylib', () => ({ ...settings, folder }));
  library.C_Initialize();
  return library;
}

export function openSession(library: Cryptoki, slot: Handle): Session {
  return new Session(library.C_OpenSession(slot, CKF.SERIAL_SESSION | CKF.RW_SESSION), undefined, library);
}

/** Makes a token in the last slot, the free one, and logs the user in. */
export function makeToken(library: Cryptoki, label = 'Token'): { slot: Handle; session: Session } {
  const slot = library.C_GetSlotList(true).at(-1)!;
  library.C_InitToken(slot, SO_PIN, label);
  const session = openSession(library, slot);
  session.login(SO_PIN, CKU.SO);
  session.initPin(PIN);
  session.logout();
  session.login(PIN);
  return { slot, session };
}
