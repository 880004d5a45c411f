import { existsSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { sep } from 'node:path';
import { preferredLanguages } from '../../platform/host';
import { Misc } from './misc';

/** Who the user is and where the program keeps its files, fixed when the process starts. */

const user = userInfo({ encoding: 'utf8' });

export const USERNAME = user.username;
export const USER_HOME = findHome();
export const HKW_HOME = `${USER_HOME}${sep}.halvern-keyward`;
export const LOG_DIR = `${HKW_HOME}${sep}logs`;
export const CACHE_DIR = `${HKW_HOME}${sep}cache`;
export const TOKEN_DIR = `${HKW_HOME}${sep}tokens`;
export const DIAG_DIR = `${HKW_HOME}${sep}diagnostics`;
export const BKUP_DIR = `${HKW_HOME}${sep}bkup`;
export const TEMP_DIR = `${HKW_HOME}${sep}temp`;
/** Home of the document-signing agent. */
export const QRE_HOME = `${USER_HOME}${sep}.quiremanager`;

/** The languages that the program offers, in the order of the language menu. */
export const LANG_MAP = [
  { code: 'de', name: 'German', localName: 'Deutsch' },
  { code: 'en', name: 'English', localName: 'English' },
  { code: 'es', name: 'Spanish', localName: 'Español' },
  { code: 'fr', name: 'French', localName: 'Français' },
  { code: 'it', name: 'Italian', localName: 'Italiano' },
  { code: 'ja', name: 'Japanese', localName: '日本語' },
  { code: 'nl', name: 'Dutch', localName: 'Nederlands' },
] as const;

export class ContextUtils {
  static getUsername = () => USERNAME;
  static getUserHomeDir = () => USER_HOME;
  static getHkwHomeDir = () => HKW_HOME;
  static getLogDir = () => LOG_DIR;
  static getCacheDir = () => CACHE_DIR;
  static getTokenDir = () => TOKEN_DIR;
  static getDiagDir = () => DIAG_DIR;
  static getBkupDir = () => BKUP_DIR;
  static getTempDir = () => TEMP_DIR;
  static getQreHomeDir = () => QRE_HOME;
  /** File of extra CA certificates, or an empty text. */
  static getCAChain = () => process.env.NODE_EXTRA_CA_CERTS ?? '';
}

/** The first preferred language if the program offers it, else English. */
export function getDefaultLangCode(): string {
  const languages = preferredLanguages();
  console.log('getDefaultLangCode(): preferred languages = ', languages);
  const [tag] = languages;
  if (!tag) {
    console.log('getDefaultLangCode(): no preferred language, using en');
    return 'en';
  }
  const language = tag.toLowerCase().split('-', 1)[0];
  const code = LANG_MAP.find((row) => row.code === language)?.code;
  if (!code) console.log(`getDefaultLangCode(): ${tag} is not supported, using en`);
  return code ?? 'en';
}

/** The home folder of the environment, or that of the user record when the environment names a missing one. */
function findHome(): string {
  const home = homedir();
  if (existsSync(home)) {
    console.log(`ContextUtils: Home Dir exists : ${home}  and username : ${user.username}`);
    return home;
  }
  console.log(`ContextUtils: Home Dir does not exist: ${home}, retrieving from userInfo`);
  if (!existsSync(user.homedir)) {
    const message = `ContextUtils: Home Dir does not exist: ${user.homedir}`;
    console.error(message);
    throw new Error(message);
  }
  // Child processes and later look-ups must find the same folder.
  if (Misc.isMac()) {
    process.env.HOME = user.homedir;
    process.env.USER = user.username;
  } else if (Misc.isWin()) {
    process.env.USERPROFILE = user.homedir;
    process.env.USERNAME = user.username;
  }
  console.log(`ContextUtils: Home Dir from userInfo exists: ${user.homedir}`);
  return user.homedir;
}
