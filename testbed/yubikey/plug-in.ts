import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { build } from 'vite';
import { TokenFolder } from '../../companions/hvswkeystore/token-folder';
import { makersWays, settingsOf } from '../harness/load-from-sources';
import { DEFAULT_KEY, DEFAULT_PIN, type PivState } from './ykman';
import { YubicosWays } from './yubicos-ways';

export interface PluggedYubiKey {
  /** For the driver of a key store. */
  library: string;
  /** Its place as the managing program knows it. */
  folder: string;
  /** How the library behaves. */
  ways: YubicosWays;
}

const built = join(homedir(), 'ykman');
// Each call would load the builder and the sources otherwise.
await build({
  configFile: false,
  logLevel: 'warn',
  build: {
    ssr: join(import.meta.dirname, 'ykman.ts'),
    outDir: built,
    target: 'node20',
    rolldownOptions: { output: { entryFileNames: 'ykman.mjs' } },
  },
  ssr: { noExternal: true },
});

/**
 * A new device in this home, in place of an earlier one, and the program that manages it in a place where it may be
 * installed.
 */
export function plugInYubiKey(firmware = '5.4.3', serial = '12345678'): PluggedYubiKey {
  const library = join(homedir(), 'libykcs11.dylib');
  const slot = { description: 'Yubico YubiKey OTP+FIDO+CCID', manufacturer: 'Yubico (www.yubico.com)' };
  const settings = { removable: true, isPivCard: true, alwaysAuthenticate: ['02'], slots: [slot] };
  writeFileSync(settingsOf(library), JSON.stringify(settings));
  const folder = join(homedir(), 'libykcs11-tokens/slot-0');
  new TokenFolder(folder).initialize(DEFAULT_KEY, `YubiKey PIV #${serial}`, { serial, pin: DEFAULT_PIN });
  const state: PivState = { firmware, managementKey: DEFAULT_KEY, algorithm: 'TDES', isProtected: true };
  writeFileSync(`${folder}.piv.json`, JSON.stringify(state));

  const program = join(homedir(), 'Applications/YubiKey Manager.app/Contents/MacOS/ykman');
  mkdirSync(dirname(program), { recursive: true });
  const command = [process.execPath, join(import.meta.dirname, 'run-ykman.mjs'), folder].map(
    (word) => `'${word}'`,
  );
  writeFileSync(program, `#!/bin/sh\nBUILT_YKMAN='${built}/ykman.mjs' exec ${command.join(' ')} "$@"\n`, {
    mode: 0o755,
  });
  const ways = new YubicosWays();
  makersWays.set(library, ways);
  return { library, folder, ways };
}
