import { parseArgs } from 'node:util';
import { readBackup, writeBackup } from './backup';
import { softwareKeyStore } from './settings';
import { type Role, TokenFolder } from './token-folder';

const USAGE = `Usage:
  hvswkeystore-util --backup --serial=S --so-pin=X --pin=Y --bkpswd=Z --bkfile=FILE
  hvswkeystore-util --restore --so-pin=X --pin=Y --bkpswd=Z --bkfile=FILE --outdir=FOLDER
  hvswkeystore-util --delete-token --serial S`;

const text = { type: 'string' } as const;
const flag = { type: 'boolean' } as const;

function findToken(serial: string): TokenFolder {
  const token = TokenFolder.list(softwareKeyStore().folder).find((each) => each.header.serial === serial);
  if (!token) throw new Error(`No token has the serial number ${serial}`);
  return token;
}

function assertPins(token: TokenFolder, pins: Record<Role, string>): void {
  for (const role of ['so', 'user'] as const) token.unlock(role, pins[role]);
}

function run(): void {
  const { values } = parseArgs({
    options: {
      backup: flag,
      restore: flag,
      'delete-token': flag,
      serial: text,
      'so-pin': text,
      pin: text,
      bkpswd: text,
      bkfile: text,
      outdir: text,
    },
  });
  const need = (name: 'serial' | 'so-pin' | 'pin' | 'bkpswd' | 'bkfile' | 'outdir') => {
    const value = values[name];
    if (!value) throw new Error(`--${name} is missing\n${USAGE}`);
    return value;
  };
  const pins = () => ({ so: need('so-pin'), user: need('pin') });

  if (values['delete-token']) {
    findToken(need('serial')).remove();
  } else if (values.backup) {
    const token = findToken(need('serial'));
    assertPins(token, pins());
    writeBackup(token, need('bkpswd'), need('bkfile'));
  } else if (values.restore) {
    const given = pins();
    readBackup(need('bkfile'), need('bkpswd'), need('outdir'), (token) => assertPins(token, given));
  } else {
    throw new Error(USAGE);
  }
}

try {
  run();
} catch (error) {
  process.stderr.write(`${(error as Error).message}\n`);
  process.exitCode = 1;
}
