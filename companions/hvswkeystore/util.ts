/*
 * Backs up, restores or deletes a token of the software key store from the command line. `run`
 * picks one mode, deletion before backup before restore, and asks for each option only when that
 * mode needs it. A backup must first open the token's key with both PINs. A restore sets the PINs
 * where `readBackup` hands over a key and otherwise only checks them. Errors from any step end in
 * the last `catch`, which prints the message.
 */
import { parseArgs } from 'node:util';
import { readArguments } from '../arguments';
import { readBackup, writeBackup } from './backup';
import { assertCallerRuns } from './caller';
import { softwareKeyStore } from './settings';
import { type Role, TokenFolder } from './token-folder';

const USAGE = `Usage:
  hvswkeystore-util --backup --serial=S --so-pin=X --pin=Y --bkpswd=Z --bkfile=FILE
  hvswkeystore-util --restore --so-pin=X --pin=Y --bkpswd=Z --bkfile=FILE --outdir=FOLDER
  hvswkeystore-util --delete-token --serial S
or, with the same as a JSON list by standard input: hvswkeystore-util --stdin`;

const text = { type: 'string' } as const;
const flag = { type: 'boolean' } as const;

function findToken(serial: string): TokenFolder {
  const token = TokenFolder.list(softwareKeyStore().folder).find((each) => each.header.serial === serial);
  if (!token) throw new Error(`No token has the serial number ${serial}`);
  return token;
}

type Pins = Record<Role, string>;

/** Gives the token's key, which both PINs open. The error says whose PIN was refused. */
function unlock(token: TokenFolder, pins: Pins): Buffer {
  const open = (role: Role) => {
    try {
      return token.unlock(role, pins[role]);
    } catch (error) {
      throw new Error(`${(error as Error).message} (${role})`);
    }
  };
  // The result is dropped because the user's PIN opens the same key; the call makes a refused
  // officer PIN fail first.
  open('so');
  return open('user');
}

/** The error brings the token's rules along: nobody else can tell them yet. */
function setPins(token: TokenFolder, pins: Pins, key: Buffer): void {
  const { header } = token;
  for (const role of ['so', 'user'] as const) {
    // The rules may forbid to set once more what the token has already.
    if (isPin(token, role, pins[role])) continue;
    try {
      token.setPin(role, pins[role], key, header);
    } catch (error) {
      throw new Error(`${(error as Error).message} ${JSON.stringify(token.readRules())}`);
    }
  }
}

/**
 * Any error counts as a no, not just a wrong PIN, so `setPins` then goes on to set the PIN.
 */
function isPin(token: TokenFolder, role: Role, pin: string): boolean {
  try {
    return token.readKey(role, pin, token.header).length > 0;
  } catch {
    return false;
  }
}

async function run(): Promise<void> {
  const { values } = parseArgs({
    args: await readArguments(),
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
    // An empty value counts as missing too: `--pin=` fails just like no `--pin`.
    if (!value) throw new Error(`--${name} is missing\n${USAGE}`);
    return value;
  };
  // A function, so that `--delete-token` works without PINs.
  const pins = () => ({ so: need('so-pin'), user: need('pin') });

  if (values['delete-token']) {
    const token = findToken(need('serial'));
    assertCallerRuns();
    token.remove();
  } else if (values.backup) {
    const token = findToken(need('serial'));
    writeBackup(token, unlock(token, pins()), need('bkpswd'), need('bkfile'));
  } else if (values.restore) {
    // Taken before `readBackup` starts, so a missing PIN stops the restore early.
    const given = pins();
    readBackup(need('bkfile'), need('bkpswd'), need('outdir'), (token, key) => {
      if (key) setPins(token, given, key);
      else unlock(token, given);
    });
  } else {
    throw new Error(USAGE);
  }
}

run().catch((error) => {
  process.stderr.write(`${error.message}\n`);
  // Unlike `process.exit()`, this lets pending output to stderr finish.
  process.exitCode = 1;
});
