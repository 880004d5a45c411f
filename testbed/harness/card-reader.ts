import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Settings } from '../../companions/hvswkeystore/settings';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { cardReaders } from './load-from-sources';
import { PIN, SO_PIN, softwareLibrary } from './tokens';

export interface CardReader {
  /** For the key store's entry in the settings. */
  library: string;
  /** From now on this card lies in the reader, and the sessions of the one before have ended. */
  insert(label: string): void;
  eject(): void;
  /** Everything that lies on the card. */
  read(label: string): string[];
}

/** One reader, and cards with both PINs set that can be exchanged in it at any moment. Their labels number them. */
export function makeReader(
  name: string,
  labels: string[],
  settings: Partial<Settings> = {},
  isNumbered = true,
): CardReader {
  const library = join(homedir(), `${name}.dylib`);
  const folderOf = (label: string) => join(homedir(), name, label);
  let inserted: string | undefined;
  const cards = new Map<string, Cryptoki>();
  for (const label of labels) {
    const token = { label, serial: isNumbered ? label : '', soPin: SO_PIN, pin: PIN };
    const card = softwareLibrary({
      ...settings,
      folder: folderOf(label),
      removable: true,
      get slots() {
        const present = inserted === label;
        return [{ description: 'Reader', manufacturer: settings.manufacturer ?? 'Maker', present, token }];
      },
    });
    card.C_Initialize();
    cards.set(label, card);
  }
  let latest = cards.get(labels[0]!)!;
  cardReaders.set(library, () => latest);
  const change = (label?: string) => {
    inserted = label;
    latest = cards.get(label ?? '') ?? latest;
    // The library notices only when it is asked, a reader at once.
    for (const card of cards.values()) card.C_GetSlotList(true);
  };
  const read = (label: string) => {
    const entries = readdirSync(folderOf(label), { recursive: true, withFileTypes: true });
    const files = entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name));
    return files.sort().map((path) => `${path} ${readFileSync(path, 'base64')}`);
  };
  return { library, insert: change, eject: () => change(), read };
}
