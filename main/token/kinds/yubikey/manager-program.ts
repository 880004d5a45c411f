/*
 * Finds the command-line program on disk, builds the arguments for a command, runs it for one
 * device and reads the firmware version from its output. `runYkmanCmd` checks program and input
 * before it starts anything, and throws if one is missing. The functions that read the version
 * take a `run` callback, so the caller chooses the device, and they turn exceptions into failed
 * results. Nothing is cached: the program is looked for anew at each call.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gt } from 'semver';
import type { Result } from '../../../../common/result';
import { Logger } from '../../../core/logger';
import { Misc } from '../../../core/misc';
import { type CmdResponse, ShellExec } from '../../../core/shell-exec';
import { t } from '../../../locales';
import { failed } from '../../outcome';
import { isSerialNumber } from '../../same-card';

const log = Logger.getLogger('YubiKey');

const FILE_NAME_WIN = 'ykman.exe';
const FILE_NAME_MAC = 'ykman';
/**
 * Appended to the value of `ProgramFiles` as plain text, hence the leading backslash.
 */
const DIRECTORY_NAME_WIN = '\\Yubico\\YubiKey Manager CLI';
const DIRECTORY_NAME_WIN_OLD = '\\Yubico\\YubiKey Manager';
const DIRECTORY_NAME_MAC = '/usr/local/bin';
/**
 * Serves as a full path and also as an ending for the home folder, so it has to start with a
 * slash.
 */
const DIRECTORY_NAME_MAC_OLD = '/Applications/YubiKey Manager.app/Contents/MacOS';

/** What every key has after a reset, as its maker publishes. */
export const DEFAULT_USER_PIN = '123456';
/**
 * `GENERATE_MGMKEY` names it as the current key, so that command works only while the device still
 * has it.
 */
export const DEFAULT_MANAGEMENT_KEY = '010203040506070801020304050607080102030405060708';

/**
 * The type below is derived from this list, so a name added here is known to the compiler and to
 * `needAlgorithm` alike.
 */
export const SUPPORTED_ALGORITHMS = ['AES128', 'AES192', 'AES256', 'TDES'] as const;
export type SupportedAlgorithm = (typeof SUPPORTED_ALGORITHMS)[number];

/** Later ones take other algorithms than TDES. */
const LAST_TDES_FIRMWARE = '5.4.2';

/**
 * The values are numbers from 0, so `RESET` is falsy: compare commands, don't test them for truth.
 */
export enum YkmanCmd {
  RESET,
  CHANGE_PIN,
  INFO,
  GENERATE_MGMKEY,
  ENABLE_PIN_PROTECTION,
}

/**
 * What is required depends on the command: `CHANGE_PIN` needs the PIN, `GENERATE_MGMKEY` the
 * algorithm, `ENABLE_PIN_PROTECTION` all three, the others nothing.
 */
export interface YkmanInput {
  userPin?: string;
  algo?: string;
  mgmkey?: string;
}

/**
 * The first path that exists wins, so the order in `candidates` is the order of preference.
 */
export function getYubikeyManagerPath(): string | undefined {
  return candidates().find((path) => existsSync(path));
}

function candidates(): string[] {
  if (Misc.isMac()) {
    const { HOME } = process.env;
    const folders = [DIRECTORY_NAME_MAC, DIRECTORY_NAME_MAC_OLD];
    if (HOME) folders.push(HOME + DIRECTORY_NAME_MAC_OLD);
    return folders.map((folder) => join(folder, FILE_NAME_MAC));
  }
  const { ProgramFiles } = process.env;
  // Without the variable there is no folder to try, and the program counts as not installed.
  if (!ProgramFiles) return [];
  return [DIRECTORY_NAME_WIN, DIRECTORY_NAME_WIN_OLD].map((name) => join(ProgramFiles + name, FILE_NAME_WIN));
}

/**
 * Throws when the program or a part of its input is missing. `serial` is that of the device that is meant: without it
 * the program takes the only one that is plugged in. `validatePin` throws for a PIN that the key won't take.
 */
export async function runYkmanCmd(
  serial: string,
  command: YkmanCmd,
  input: YkmanInput | undefined,
  validatePin: (pin: string) => void,
): Promise<CmdResponse> {
  const program = getYubikeyManagerPath();
  if (!program) throw new Error('YubiKey Manager executable not found');
  // A missing input or a refused PIN throws here, before the program can touch the device.
  const args = buildArguments(command, input, validatePin);
  const { userPin = '', mgmkey = '' } = input ?? {};
  const device = isSerialNumber(serial) ? ['--device', serial] : [];
  return ShellExec.getInstance().runCmd([program, ...device, ...args], {
    secrets: [userPin, mgmkey, DEFAULT_USER_PIN, DEFAULT_MANAGEMENT_KEY],
    // It prints the new key.
    hidesOutput: command === YkmanCmd.GENERATE_MGMKEY,
    options: { env: { LANG: 'en_US.UTF-8' } },
  });
}

function buildArguments(
  command: YkmanCmd,
  input: YkmanInput | undefined,
  validatePin: (pin: string) => void,
): string[] {
  // Called only in the cases that use input, so `RESET` and `INFO` run without any.
  const need = (): YkmanInput => {
    if (!input) throw new Error('Invalid command input: cmdInput is required.');
    return input;
  };
  // A missing PIN becomes an empty string, and `validatePin` has to refuse it.
  const needPin = () => {
    const { userPin = '' } = need();
    validatePin(userPin);
    return userPin;
  };
  const changeKey = ['piv', 'access', 'change-management-key'];
  switch (command) {
    case YkmanCmd.RESET:
      return ['piv', 'reset', '-f'];
    case YkmanCmd.CHANGE_PIN:
      // Gives the default PIN as the current one, so it fits only a device that was just reset.
      return ['piv', 'access', 'change-pin', '-P', DEFAULT_USER_PIN, '-n', needPin()];
    case YkmanCmd.INFO:
      return ['info'];
    case YkmanCmd.GENERATE_MGMKEY: {
      const algo = needAlgorithm(need().algo);
      return [...changeKey, '--generate', '-a', algo, '-m', DEFAULT_MANAGEMENT_KEY];
    }
    case YkmanCmd.ENABLE_PIN_PROTECTION: {
      const algo = needAlgorithm(need().algo);
      const { mgmkey } = need();
      if (!mgmkey) {
        throw new Error(
          'Invalid management key: The management key (mgmkey) is required and cannot be empty.',
        );
      }
      // The same key once more: it was shown to the user, and another one would take its place unseen.
      return [...changeKey, '-n', mgmkey, '-a', algo, '-m', mgmkey, '-p', '-P', needPin()];
    }
    default:
      throw new Error('Invalid command: Unsupported YkmanCmd.');
  }
}

/**
 * The match is exact: `AES256` comes back as it is, while `aes256` and `undefined` throw.
 */
export function needAlgorithm(name: string | undefined): SupportedAlgorithm {
  const known = SUPPORTED_ALGORITHMS.find((each) => each === name);
  if (!known) throw new Error(`Invalid algo: Must be one of ${SUPPORTED_ALGORITHMS.join(', ')}.`);
  return known;
}

type Run = (command: YkmanCmd) => Promise<CmdResponse>;

export async function getFirmwareVersion(run: Run): Promise<Result & { version: string }> {
  try {
    const { success, error, stdout } = await run(YkmanCmd.INFO);
    if (!success) return { ...failed(error), version: '' };
    // Three numbers are needed: `Firmware version: 5.4.3` gives `5.4.3`, while `5.4` alone gives
    // nothing and ends as a failure below.
    const version = /Firmware version:\s+(\d+\.\d+\.\d+)/.exec(stdout)?.[1];
    if (version) return { success, error: '', version };
    return { ...failed(t('error.yubikey.firmware-version-not-found')), version: '' };
  } catch (error) {
    return { ...failed(Misc.getErrMsg(error)), version: '' };
  }
}

/** The kinds of management key that the device takes. */
export async function getManagementKeyAlgo(run: Run): Promise<SupportedAlgorithm[]> {
  // An empty list means that there is no program; an unreadable version gives `TDES` alone.
  if (!getYubikeyManagerPath()) return [];
  const { success, error, version } = await getFirmwareVersion(run);
  if (!success) log.error(`getManagementKeyAlgo():${error}`);
  // The comparison is strict and goes number by number: 5.4.2 gives only `TDES`, 5.4.3 and 5.10.0
  // give all four. `success` is tested first because `gt` throws on the empty version of a
  // failure.
  return success && gt(version, LAST_TDES_FIRMWARE) ? ['TDES', 'AES128', 'AES192', 'AES256'] : ['TDES'];
}
