import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isMissing } from './files';

/** A slot that is always there, as a reader or a system store has them. */
export interface SlotSettings {
  description: string;
  manufacturer: string;
  /** False while nothing is plugged in. */
  present?: boolean;
  /** The token that comes with the slot. Without it the first C_InitToken makes one. */
  token?: { label: string; serial: string; soPin: string; pin: string };
}

/** What makes the same code a software key store, a system store or a device. */
export interface Settings {
  /** Where the tokens lie. */
  folder: string;
  /** The library's and the tokens' maker, and what they call themselves. */
  manufacturer: string;
  description: string;
  model: string;
  removable: boolean;
  /** Without a login the permissions of the files alone protect the keys. */
  loginRequired: boolean;
  /**
   * A PIV card opens the security officer's key with the user's PIN, so whoever logs in can do what both can. It shows
   * the public key of every private one. And each of its places holds one key and one certificate: a new one replaces
   * the old one without a word, and bears its handle.
   */
  isPivCard?: boolean;
  /** CKA_ID, in hexadecimal, of the private keys that ask for the PIN before each use. */
  alwaysAuthenticate: string[];
  /** Absent: one slot for each token in the folder and a free one for the next. */
  slots?: SlotSettings[];
}

const home = () => join(homedir(), '.halvern-keyward');

/** The values of "key = value" lines. */
function readConfiguration(path: string): Map<string, string> {
  let text = '';
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  const pairs = text.split(/\r?\n/).map((line) => /^\s*([^#=\s]+)\s*=\s*(.*?)\s*$/.exec(line));
  return new Map(pairs.filter((pair) => pair !== null).map(([, key, value]) => [key!, value!]));
}

export function softwareKeyStore(): Settings {
  const configuration = readConfiguration(join(home(), 'hvswkeystore.conf'));
  const folder = configuration.get('directories.tokendir')?.replace(/^~(?=[\\/]|$)/, homedir());
  return {
    folder: folder || join(home(), 'tokens'),
    manufacturer: 'Halvern',
    description: 'Halvern Vaultline',
    model: 'Vaultline',
    removable: configuration.get('slots.removable') === 'true',
    loginRequired: true,
    alwaysAuthenticate: [],
  };
}

/** Stands for the store of the operating system in a development run. */
export function systemStore(): Settings {
  return {
    folder: join(home(), 'system-store'),
    manufacturer: 'Halvern',
    description: 'System key store',
    model: 'System store',
    removable: false,
    loginRequired: false,
    alwaysAuthenticate: [],
    slots: [{ description: 'MacOS Crypto', manufacturer: 'Halvern' }],
  };
}
