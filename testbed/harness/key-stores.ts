/*
 * Describes made-up devices to the program under test. `makeDevice` writes the JSON file from
 * which `loadFromSources` learns that a library path is a device, `keyStore` makes a setting that
 * points to such a path, and `configure` hands the settings to the configuration.
 */
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { KeyStoreSetting } from '../../common/configuration';
import { ConfigManager } from '../../main/core/config/config-manager';
import { settingsOf } from './load-from-sources';
import { PIN, SO_PIN } from './tokens';

export interface Device {
  library: string;
  /** Exactly these are plugged in from now on. */
  plug(...labels: string[]): void;
}

/** Tokens that can be plugged in, with both PINs set. */
export function makeDevice(name: string, labels: string[], maker = 'Maker'): Device {
  const library = join(homedir(), `${name}.dylib`);
  const plug = (...present: string[]) => {
    // Each label keeps its slot, and only `present` changes: with labels A and B, `plug('B')`
    // leaves A's reader empty. Unknown labels are ignored.
    const slots = labels.map((label) => ({
      description: `Reader for ${label}`,
      manufacturer: maker,
      present: present.includes(label),
      token: { label, serial: label, soPin: SO_PIN, pin: PIN },
    }));
    writeFileSync(settingsOf(library), JSON.stringify({ removable: true, slots }));
  };
  // Without this file the loader wouldn't take the path for a device.
  plug();
  return { library, plug };
}

export function keyStore(id: string, library: string, entry: Partial<KeyStoreSetting> = {}): KeyStoreSetting {
  return {
    id,
    name: id,
    friendlyName: id,
    enable: true,
    icon: 'HardHSM',
    type: 'HWToken',
    removable: true,
    path: id.toLowerCase(),
    readWrite: true,
    loginSessionValidity: 300,
    driver: { osx: library, win: library, lin: library },
    ...entry,
  };
}

export function configure(...keystores: KeyStoreSetting[]): void {
  ConfigManager.getInstance().update({ keystores });
}
