import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { CKR } from '../../platform/cryptoki/constants';
import { isMissing, readJson, writeWhole } from './files';
import { ObjectFolder } from './object-folder';
import { assertPinAllowed, defaultRules, type PinRules } from './pin-rules';
import { Refusal } from './refusal';
import { KEY_SIZE, newStretching, type Stretching, seal, stretch, unseal } from './sealing';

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
 *   <content>/so.state.json  {failed, lastSetup, lastLogin}: wrong attempts since the last right one, and times.
 *   <content>/user.state.json
 *   <content>/rules.json     The PIN rules; without the file the default ones hold.
 *   <content>/<name>.object.json
 *                            One object. Public: {attributes, digest}, where `attributes` maps attribute types in
 *                            hexadecimal to values in base64 and `digest` (SHA-256 of its JSON text) shows damage.
 *                            Private: {sealed}, the JSON text of `attributes` sealed with the token's key at the
 *                            place "<serial>/<name>". Names sort in the order of creation.
 *
 * Sealed means: 12 bytes nonce, AES-256-GCM cipher text, 16 bytes tag, in base64, with the place as associated
 * data. All files are replaced whole (written to "*.tmp", then renamed). Keys are always private objects, so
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

export interface PinState {
  failed: number;
  lastSetup: string;
  lastLogin: string;
}

const HEADER = 'token.json';
const PIN_COST = 2 ** 14;
const digestOf = (key: Buffer) => createHash('sha256').update(key).digest();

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
      .map((name) => new TokenFolder(join(root, name)))
      .map((folder) => ({ folder, header: folder.readHeader() }))
      .filter((each) => each.header !== undefined)
      .sort((a, b) => a.header!.created - b.header!.created || (a.folder.path < b.folder.path ? -1 : 1))
      .map((each) => each.folder);
  }

  readHeader(): TokenHeader | undefined {
    try {
      const header = readJson<TokenHeader>(join(this.path, HEADER));
      return header?.format === 1 ? header : undefined;
    } catch (error) {
      // One damaged token must not hide the others.
      if (error instanceof SyntaxError) return undefined;
      throw error;
    }
  }

  /** The header of a token that must be there. */
  get header(): TokenHeader {
    const header = this.readHeader();
    if (!header) throw new Refusal(CKR.TOKEN_NOT_PRESENT);
    return header;
  }

  /** Makes an empty token here. One that was here keeps its serial number and loses everything else. */
  initialize(soPin: string, label: string, serial?: string): void {
    assertPinAllowed(soPin, defaultRules);
    const old = this.readHeader();
    const content = randomBytes(8).toString('hex');
    const header: TokenHeader = {
      format: 1,
      label,
      serial: serial ?? old?.serial ?? randomBytes(8).toString('hex'),
      created: old?.created ?? Date.now(),
      content,
    };
    mkdirSync(join(this.path, content), { recursive: true, mode: 0o700 });
    this.writePin(header, 'so', soPin, randomBytes(KEY_SIZE));
    writeWhole(join(this.path, HEADER), JSON.stringify(header));
    for (const name of readdirSync(this.path)) {
      if (name !== HEADER && name !== content)
        rmSync(join(this.path, name), { recursive: true, force: true });
    }
  }

  remove(): void {
    // Without its header the rest is no token any more, however far the removal gets.
    rmSync(join(this.path, HEADER), { force: true });
    rmSync(this.path, { recursive: true, force: true });
  }

  openObjects({ content, serial }: TokenHeader): ObjectFolder {
    return new ObjectFolder(join(this.path, content), serial);
  }

  hasPin(role: Role): boolean {
    return this.readPin(this.header, role) !== undefined;
  }

  /** The token's key. A wrong PIN counts, and too many lock the role. */
  unlock(role: Role, pin: string): Buffer {
    const { header } = this;
    const file = this.readPin(header, role);
    if (!file) throw new Refusal(CKR.USER_PIN_NOT_INITIALIZED);
    const state = this.readPinState(role);
    if (state.failed >= this.readRules().maxtry) throw new Refusal(CKR.PIN_LOCKED);
    // Counted before the check, so that ending the process in between gains no attempt.
    this.writePinState(header, role, { ...state, failed: state.failed + 1 });
    const key = unseal(stretch(pin, file), `${header.serial}/${role}`, Buffer.from(file.wrapped, 'base64'));
    if (!key) throw new Refusal(CKR.PIN_INCORRECT);
    this.writePinState(header, role, { ...state, failed: 0, lastLogin: new Date().toISOString() });
    return key;
  }

  /** Sets a PIN with the token's key, which the caller has from `unlock`. */
  setPin(role: Role, pin: string, key: Buffer): void {
    assertPinAllowed(pin, this.readRules());
    this.writePin(this.header, role, pin, key);
  }

  readPinState(role: Role): PinState {
    const path = this.contentPath(this.header, `${role}.state.json`);
    return readJson<PinState>(path) ?? { failed: 0, lastSetup: '', lastLogin: '' };
  }

  readRules(): PinRules {
    return { ...defaultRules, ...readJson<PinRules>(this.contentPath(this.header, 'rules.json')) };
  }

  writeRules(rules: PinRules): void {
    writeWhole(this.contentPath(this.header, 'rules.json'), JSON.stringify(rules));
  }

  private contentPath({ content }: TokenHeader, name: string): string {
    return join(this.path, content, name);
  }

  private readPin(header: TokenHeader, role: Role): PinFile | undefined {
    return readJson<PinFile>(this.contentPath(header, `${role}.json`));
  }

  private writePin(header: TokenHeader, role: Role, pin: string, key: Buffer): void {
    const { histry } = { ...defaultRules, ...readJson<PinRules>(this.contentPath(header, 'rules.json')) };
    const earlier = this.readPin(header, role)?.earlier ?? [];
    for (const each of earlier.slice(0, histry)) {
      if (timingSafeEqual(digestOf(stretch(pin, each)), Buffer.from(each.digest, 'base64'))) {
        throw new Refusal(CKR.PIN_INVALID);
      }
    }
    const remembered = newStretching(PIN_COST);
    const current =
      histry > 0 ? [{ ...remembered, digest: digestOf(stretch(pin, remembered)).toString('base64') }] : [];
    const stretching = newStretching(PIN_COST);
    const wrapped = seal(stretch(pin, stretching), `${header.serial}/${role}`, key).toString('base64');
    const file: PinFile = { ...stretching, wrapped, earlier: [...current, ...earlier].slice(0, histry) };
    writeWhole(this.contentPath(header, `${role}.json`), JSON.stringify(file));
    this.writePinState(header, role, { failed: 0, lastSetup: new Date().toISOString(), lastLogin: '' });
  }

  private writePinState(header: TokenHeader, role: Role, state: PinState): void {
    writeWhole(this.contentPath(header, `${role}.state.json`), JSON.stringify(state), { durable: false });
  }
}
