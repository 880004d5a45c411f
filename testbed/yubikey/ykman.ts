import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { TokenFolder } from '../../companions/hvswkeystore/token-folder';

/** Stands for the program that manages YubiKeys, as far as it is asked here. */

export const DEFAULT_PIN = '123456';
export const DEFAULT_KEY = '010203040506070801020304050607080102030405060708';

const KEY_BYTES: Record<string, number> = { TDES: 24, AES128: 16, AES192: 24, AES256: 32 };

/** What the device keeps beside its keys and PINs. */
export interface PivState {
  firmware: string;
  managementKey: string;
  algorithm: string;
  isProtected: boolean;
}

/** Gives what the program prints. Throws what it complains about. `folder` holds the device. */
export function ykman(folder: string, args: string[]): string {
  const stateFile = `${folder}.piv.json`;
  const state = JSON.parse(readFileSync(stateFile, 'utf8')) as PivState;
  const save = (changes: Partial<PivState>) =>
    writeFileSync(stateFile, JSON.stringify({ ...state, ...changes }));
  const token = new TokenFolder(folder);
  const { header } = token;
  // Anywhere else the program refuses the option, and without it the device that is plugged in is as good as any.
  const [serial, ...command] = args[0] === '--device' ? args.slice(1) : [header.serial, ...args];
  if (serial !== header.serial || (args[0] === '--device' && !Number(serial))) {
    throw new Error(`ERROR: Failed connecting to a YubiKey with serial: ${serial}.`);
  }
  const { values, positionals } = parseArgs({
    args: command,
    allowPositionals: true,
    options: {
      force: { type: 'boolean', short: 'f' },
      generate: { type: 'boolean', short: 'g' },
      protect: { type: 'boolean', short: 'p' },
      pin: { type: 'string', short: 'P' },
      new: { type: 'string', short: 'n' },
      algorithm: { type: 'string', short: 'a' },
      'management-key': { type: 'string', short: 'm' },
    },
  });

  switch (positionals.join(' ')) {
    case 'info':
      return `Device type: YubiKey 5 NFC\nSerial number: ${header.serial}\nFirmware version: ${state.firmware}\n`;
    case 'piv reset':
      if (!values.force) throw new Error('Aborted!');
      token.initialize(DEFAULT_KEY, header.label, { pin: DEFAULT_PIN });
      save({ managementKey: DEFAULT_KEY, algorithm: 'TDES', isProtected: false });
      return 'Resetting PIV data...\n';
    case 'piv access change-pin':
      token.setPin('user', values.new!, token.unlock('user', values.pin!), header);
      return 'New PIN set.\n';
    case 'piv access change-management-key': {
      const { algorithm = 'TDES', generate, protect: isProtected = false, pin } = values;
      if (values['management-key']?.toLowerCase() !== state.managementKey) {
        throw new Error('Error: Authentication with management key failed.');
      }
      if (isProtected) token.unlock('user', pin!);
      const size = KEY_BYTES[algorithm]!;
      const managementKey = (generate ? randomBytes(size).toString('hex') : values.new!).toLowerCase();
      if (managementKey.length !== size * 2) {
        throw new Error(`Error: Management key has the wrong length (expected ${size} bytes).`);
      }
      save({ managementKey, algorithm, isProtected });
      // Nobody needs to know a key that the PIN opens.
      return generate && !isProtected ? `Generated management key: ${managementKey}\n` : '';
    }
    default:
      throw new Error(
        `Usage: ykman [OPTIONS] COMMAND [ARGS]...\nError: No such command '${positionals.join(' ')}'.`,
      );
  }
}
