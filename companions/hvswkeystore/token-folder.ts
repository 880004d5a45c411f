import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CKR } from '../../platform/cryptoki/constants';
import { removeHeld, renameHeld } from '../../platform/host/rename-held';
import { isMissing, readJson, syncFolder, UNFINISHED, writeWhole } from './files';
import { ENDING, ObjectFolder } from './object-folder';
import { assertPinAllowed, completeRules, defaultRules, type PinRules } from './pin-rules';
import { Refusal } from './refusal';
import { costOf, KEY_SIZE, newStretching, type Stretching, seal, stretch, unseal } from './sealing';
import { addWrongPin, countWrongPins, forgetWrongPins, whileWritable } from './wrong-pins';

/*
 * The form of the files. The tokens folder holds one folder for each token:
 *
 *   token.json               {format: 1, label, serial, created, content}. A folder is a token once it has this
 *                            file; `content` names the subfolder that counts. Initialising a token again fills a
 *                            new subfolder first and then replaces this file, so there is always a whole token.
 *   <content>/so.json        One PIN: {salt, cost, wrapped, earlier}. scrypt(PIN as UTF-8, salt, N = cost, r = 8,
 *   <content>/user.json      p = 1) gives the key that seals the token's key in `wrapped`, at the place
 *                            "<serial>/so" or "<serial>/user". Both PINs open the same key of 32 bytes.
 *                            `earlier` holds digests of earlier PINs, for the rule against using them again.
 *   <content>/so.failed      One byte for each wrong PIN since the last right one.
 *   <content>/user.failed
 *   <content>/so.state.json  {lastSetup, lastLogin}: when the PIN was set and last used.
 *   <content>/user.state.json
 *   <content>/rules.json     The PIN rules; without the file the default ones hold.
 *   <content>/<name>.object.json
 *                            One object. Public: {attributes, digest}, where `attributes` maps attribute types in
 *                            hexadecimal to values in base64 and `digest` (SHA-256 of its JSON text) shows damage.
 *                            Private: {sealed}, the JSON text of `attributes` sealed with the token's key at the
 *                            place "<serial>/<name>". Names sort in the order of creation.
 *
 * Sealed means: 12 bytes nonce, AES-256-GCM cipher text, 16 bytes tag, in base64, with the place as associated
 * data. All JSON files are replaced whole (written to "*.tmp", then renamed). Keys are always private objects, so
 * nothing here signs or decrypts without a PIN. Public objects are protected against damage, not against someone
 * who can write this folder: no trust rests on a certificate because it lies here.
 */

export type Role = 'so' | 'user';

export interface TokenHeader {
  format: 1;
  label: string;
  serial: string;
  /** Milliseconds since 1970: slots are listed in this order. */
  created: number;
  content: string;
}

interface PinFile extends Stretching {
  wrapped: string;
  earlier: (Stretching & { digest: string })[];
}

interface PinTimes {
  lastSetup: string;
  lastLogin: string;
}

const HEADER = 'token.json';
const digestOf = (key: Buffer) => createHash('sha256').update(key).digest();

/**
 * A file that is damaged, or that another user closed, counts as absent: it must not take down the other tokens, nor
 * the rest of its own.
 */
function readSound<T>(path: string): T | undefined {
  try {
    return readJson<T>(path);
  } catch {
    return undefined;
  }
}

const reported = new Set<string>();

/** Once: tokens are listed every few seconds. */
function reportDamage(path: string): void {
  if (reported.has(path)) return;
  reported.add(path);
  process.emitWarning(`The key store token in ${path} can't be used: its ${HEADER} is damaged or closed`);
}

/** One token on the disk. */
export class TokenFolder {
  constructor(readonly path: string) {}

  /** The folders below `root` that hold a token, the oldest first. */
  static list(root: string): TokenFolder[] {
    let names: string[];
    try {
      names = readdirSync(root);
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
    return names
      .filter((name) => !name.endsWith(UNFINISHED))
      .map((name) => new TokenFolder(join(root, name)))
      .map((folder) => ({ folder, header: folder.readHeader() }))
      .filter((each) => each.header !== undefined)
      .sort((a, b) => a.header!.created - b.header!.created || (a.folder.path < b.folder.path ? -1 : 1))
      .map((each) => each.folder);
  }

  /** Whether a token can be made here. One whose header is damaged has its keys still. */
  get isFree(): boolean {
    try {
      lstatSync(join(this.path, HEADER));
      return false;
    } catch (error) {
      return isMissing(error);
    }
  }

  /** Nothing also for a token whose header is damaged or closed to us: it must not hide those beside it. */
  readHeader(): TokenHeader | undefined {
    let header: TokenHeader | undefined;
    try {
      header = readJson<TokenHeader>(join(this.path, HEADER));
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (!(error instanceof SyntaxError) && !['EACCES', 'EPERM', 'EISDIR'].includes(code ?? '')) throw error;
    }
    const isSound =
      header?.format === 1 &&
      [header.label, header.serial, header.content].every((text) => typeof text === 'string') &&
      // A backup made by somebody else must not have its token write outside its folder.
      /^[\w-]+$/.test(header.content);
    if (!isSound && !this.isFree) reportDamage(this.path);
    return isSound ? header : undefined;
  }

  /** The header of a token that must be there. */
  get header(): TokenHeader {
    const header = this.readHeader();
    if (!header) throw new Refusal(CKR.TOKEN_NOT_PRESENT);
    return header;
  }

  /** Makes an empty token here. One that was here keeps its serial number and loses everything else. */
  initialize(soPin: string, label: string, { serial, pin }: { serial?: string; pin?: string } = {}): void {
    assertPinAllowed(soPin, defaultRules);
    const old = this.readHeader();
    if (!old && !this.isFree) throw new Refusal(CKR.TOKEN_NOT_RECOGNIZED);
    const content = randomBytes(8).toString('hex');
    const header: TokenHeader = {
      format: 1,
      label,
      serial: serial ?? old?.serial ?? randomBytes(8).toString('hex'),
      created: old?.created ?? Date.now(),
      content,
    };
    mkdirSync(join(this.path, content), { recursive: true, mode: 0o700 });
    const key = randomBytes(KEY_SIZE);
    this.writePin(header, 'so', soPin, key);
    if (pin !== undefined) this.writePin(header, 'user', pin, key);
    writeWhole(join(this.path, HEADER), JSON.stringify(header));
    syncFolder(dirname(this.path));
    for (const name of readdirSync(this.path)) {
      if (name !== HEADER && name !== content) removeHeld(join(this.path, name));
    }
  }

  /** `initialize` for whoever knows the security officer's PIN, where the token has one. */
  initializeAnew(soPin: string, label: string): void {
    if (this.readHeader()) this.unlock('so', soPin);
    this.initialize(soPin, label);
  }

  remove(): void {
    // In one step: whoever brings the token back must find nothing of it that is still being removed.
    const leaving = this.path + UNFINISHED;
    removeHeld(leaving);
    renameHeld(this.path, leaving);
    removeHeld(leaving);
  }

  /**
   * Removes the old private keys that a process left when it was killed while it initialised the token anew. Only a
   * finished token has objects, so what another process is just filling stays.
   */
  clearLeftovers(): void {
    try {
      const folders = readdirSync(this.path, { withFileTypes: true }).filter((entry) => entry.isDirectory());
      if (folders.length < 2) return;
      const paths = folders.map(({ name }) => join(this.path, name));
      const used = paths.filter((path) => readdirSync(path).some((name) => name.endsWith(ENDING)));
      // Read after the look at the folders: what isn't the content by now never is again.
      const { content } = this.header;
      for (const path of used) {
        if (path !== join(this.path, content)) rmSync(path, { recursive: true, force: true });
      }
    } catch {
      // The token opens without this, and the next one who opens it tries again.
    }
  }

  openObjects({ content, serial }: TokenHeader): ObjectFolder {
    return new ObjectFolder(join(this.path, content), serial);
  }

  hasPin(role: Role): boolean {
    return this.readPin(this.header, role) !== undefined;
  }

  /** The token's key. A wrong PIN counts, and too many lock the role. */
  unlock(role: Role, pin: string, header = this.header): Buffer {
    if (!this.readPin(header, role)) throw new Refusal(CKR.USER_PIN_NOT_INITIALIZED);
    const wrongPins = this.contentPath(header, `${role}.failed`);
    return whileWritable(wrongPins, () => {
      // Counted before the check, so that neither a process that ends in between nor several at once gain attempts.
      const count = addWrongPin(wrongPins);
      if (count > this.rulesOf(header).maxtry) throw new Refusal(CKR.PIN_LOCKED);
      const key = this.readKey(role, pin, header);
      this.writePinTimes(header, role, { ...this.readPinTimes(role), lastLogin: new Date().toISOString() });
      return key;
    });
  }

  /** `unlock` for a PIN that nobody types: wrong ones don't count. */
  readKey(role: Role, pin: string, header: TokenHeader): Buffer {
    const file = this.readPin(header, role);
    if (!file) throw new Refusal(CKR.USER_PIN_NOT_INITIALIZED);
    const key = unseal(stretch(pin, file), `${header.serial}/${role}`, Buffer.from(file.wrapped, 'base64'));
    if (!key) throw new Refusal(CKR.PIN_INCORRECT);
    return key;
  }

  /** Sets a PIN with the token's key, which the caller has from `unlock` with the same header. */
  setPin(role: Role, pin: string, key: Buffer, header: TokenHeader): void {
    assertPinAllowed(pin, this.readRules());
    const assertSame = () => {
      // Another process has initialised the token anew, and this key opens nothing there.
      if (this.readHeader()?.content !== header.content) throw new Refusal(CKR.USER_NOT_LOGGED_IN);
    };
    assertSame();
    this.writePin(header, role, pin, key);
    assertSame();
  }

  /** `setPin` for whoever knows the old one. */
  changePin(role: Role, oldPin: string, newPin: string): void {
    const { header } = this;
    this.setPin(role, newPin, this.unlock(role, oldPin, header), header);
  }

  /** Wrong PINs since the last right one. */
  countFailed(role: Role): number {
    return countWrongPins(this.contentPath(this.header, `${role}.failed`));
  }

  readPinTimes(role: Role): PinTimes {
    const path = this.contentPath(this.header, `${role}.state.json`);
    return { lastSetup: '', lastLogin: '', ...readSound<PinTimes>(path) };
  }

  readRules(): PinRules {
    return this.rulesOf(this.header);
  }

  writeRules(rules: PinRules): void {
    writeWhole(this.contentPath(this.header, 'rules.json'), JSON.stringify(rules));
  }

  private contentPath({ content }: TokenHeader, name: string): string {
    return join(this.path, content, name);
  }

  private rulesOf(header: TokenHeader): PinRules {
    return completeRules(readSound(this.contentPath(header, 'rules.json')));
  }

  private readPin(header: TokenHeader, role: Role): PinFile | undefined {
    return readSound<PinFile>(this.contentPath(header, `${role}.json`));
  }

  private writePin(header: TokenHeader, role: Role, pin: string, key: Buffer): void {
    const { histry } = this.rulesOf(header);
    const earlier = this.readPin(header, role)?.earlier ?? [];
    for (const each of earlier.slice(0, histry)) {
      if (timingSafeEqual(digestOf(stretch(pin, each)), Buffer.from(each.digest, 'base64'))) {
        throw new Refusal(CKR.PIN_INVALID);
      }
    }
    const cost = costOf(pin);
    const remembered = newStretching(cost);
    const current =
      histry > 0 ? [{ ...remembered, digest: digestOf(stretch(pin, remembered)).toString('base64') }] : [];
    const stretching = newStretching(cost);
    const wrapped = seal(stretch(pin, stretching), `${header.serial}/${role}`, key).toString('base64');
    const file: PinFile = { ...stretching, wrapped, earlier: [...current, ...earlier].slice(0, histry) };
    writeWhole(this.contentPath(header, `${role}.json`), JSON.stringify(file));
    this.writePinTimes(header, role, { lastSetup: new Date().toISOString(), lastLogin: '' });
  }

  /** After a right PIN or a new one: both forget the wrong ones. */
  private writePinTimes(header: TokenHeader, role: Role, times: PinTimes): void {
    forgetWrongPins(this.contentPath(header, `${role}.failed`));
    try {
      writeWhole(this.contentPath(header, `${role}.state.json`), JSON.stringify(times), { durable: false });
    } catch {
      // The PIN has done its work, so this is no failure.
    }
  }
}
