import { CKA, CKR, CKU } from '../../platform/cryptoki/constants';
import { type Attributes, isKeyWithSecret, isTrue, matches, required } from './attributes';
import { isMissing } from './files';
import type { ObjectFolder } from './object-folder';
import { PinRulesObject } from './pin-rules';
import { Refusal } from './refusal';
import type { Role, TokenFolder, TokenHeader } from './token-folder';

interface Login {
  role: Role;
  key: Buffer;
}

/** An object as the sessions of this process see it. */
interface SessionObject {
  attributes: Attributes;
  owner: object;
}

let lastHandle = 0;
/** The numbers of objects on the disk lie above all that this process counts. */
const FIRST_STORED_HANDLE = 2 ** 32;

/**
 * One token as this process uses it: who is logged in, the objects that live only in sessions, and the numbers
 * by which all objects are called.
 */
export class Token {
  private login: Login | undefined;
  private opened: { header: TokenHeader; objects: ObjectFolder } | undefined;
  private readonly sessionObjects = new Map<number, SessionObject>();
  private readonly names = new Map<number, string>();
  private readonly handles = new Map<string, number>();
  private readonly rulesHandle = ++lastHandle;
  private readonly rules: PinRulesObject;

  constructor(
    readonly folder: TokenFolder,
    /** The PIN of a store without login. */
    private readonly ownPin: string | undefined,
  ) {
    this.rules = new PinRulesObject(
      () => folder.readRules(),
      (rules) => folder.writeRules(rules),
      () => ({ so: this.describePin('so'), user: this.describePin('user') }),
    );
  }

  get role(): Role | undefined {
    return this.login?.role;
  }

  /** Takes notice of a token that was initialised anew or replaced, which ends the login. */
  open(): void {
    const { header } = this.folder;
    if (this.opened?.header.content === header.content) return;
    this.logout();
    this.folder.clearLeftovers();
    this.opened = { header, objects: this.folder.openObjects(header) };
    if (this.ownPin !== undefined) {
      this.login = { role: 'user', key: this.folder.readKey('user', this.ownPin, header) };
    }
  }

  /** Gives the header with which the PIN opens the key for `logIn`. */
  prepareLogin(role: Role): TokenHeader {
    this.assertNobodyLoggedIn(role);
    this.open();
    return this.opened!.header;
  }

  /** Others may have had their turn since `prepareLogin`. */
  logIn(role: Role, key: Buffer, header: TokenHeader): void {
    this.assertNobodyLoggedIn(role);
    if (this.opened?.header.content !== header.content) throw new Refusal(CKR.TOKEN_NOT_PRESENT);
    this.login = { role, key };
  }

  /** Private objects of sessions end with the login. */
  logout(): void {
    this.login = undefined;
    this.opened?.objects.lock();
    for (const [handle, { attributes }] of this.sessionObjects) {
      if (isTrue(attributes, CKA.PRIVATE)) this.sessionObjects.delete(handle);
    }
  }

  /** The last session is closed: nobody stays logged in, and the next session looks anew. */
  close(): void {
    this.logout();
    this.sessionObjects.clear();
    this.opened = undefined;
  }

  /** What the security officer needs to set the user's PIN. */
  get officerAccess(): { key: Buffer; header: TokenHeader } {
    if (this.login?.role !== 'so') throw new Refusal(CKR.USER_NOT_LOGGED_IN);
    return { key: this.login.key, header: this.opened!.header };
  }

  /** The visible objects that match: those of the token in the order of their creation, then those of sessions. */
  find(wanted: Attributes): number[] {
    const stored = this.withObjects((objects) => objects.list(this.key));
    return [
      ...(this.rules.matches(wanted) ? [this.rulesHandle] : []),
      ...stored.filter(([, object]) => matches(object, wanted)).map(([name]) => this.handleOf(name)),
      ...[...this.sessionObjects]
        .filter(([, { attributes }]) => matches(attributes, wanted))
        .map(([handle]) => handle),
    ];
  }

  get(handle: number): Attributes {
    if (handle === this.rulesHandle) return this.rules.attributes;
    const name = this.names.get(handle);
    const attributes =
      name === undefined
        ? this.sessionObjects.get(handle)?.attributes
        : this.withObjects((objects) => objects.get(name, this.key));
    if (!attributes) throw new Refusal(CKR.OBJECT_HANDLE_INVALID);
    return attributes;
  }

  /**
   * Objects that belong together. `owner` is the session with which those end that aren't the token's. With
   * `hasPlaces` the token has room for one object of a kind under each CKA_ID.
   */
  add(added: readonly Attributes[], owner: object, hasPlaces = false): number[] {
    for (const attributes of added) this.assertWritable(attributes);
    const stored = added.filter((attributes) => isTrue(attributes, CKA.TOKEN));
    const taken = hasPlaces ? stored.map((attributes) => this.findInPlaceOf(attributes)) : [];
    const names =
      stored.length > 0 ? this.withObjects((objects) => objects.add(stored, this.key, taken)) : [];
    return added.map((attributes) => {
      if (isTrue(attributes, CKA.TOKEN)) return this.handleOf(names.shift()!);
      this.sessionObjects.set(++lastHandle, { attributes, owner });
      return lastHandle;
    });
  }

  replace(handle: number, attributes: Attributes): void {
    this.assertWritable(attributes);
    const name = this.names.get(handle);
    if (name !== undefined) this.withObjects((objects) => objects.write(name, attributes, this.key));
    else this.sessionObjects.get(handle)!.attributes = attributes;
  }

  /** True when `handle` is the object of the PIN rules, which keeps itself. */
  changeRules(handle: number, changes: Attributes): boolean {
    if (handle !== this.rulesHandle) return false;
    this.rules.change(changes);
    return true;
  }

  remove(handle: number): void {
    if (handle === this.rulesHandle) throw new Refusal(CKR.ACTION_PROHIBITED);
    const name = this.names.get(handle);
    if (name === undefined) this.sessionObjects.delete(handle);
    else this.withObjects((objects) => objects.remove(name));
  }

  endSession(owner: object): void {
    for (const [handle, object] of this.sessionObjects) {
      if (object.owner === owner) this.sessionObjects.delete(handle);
    }
  }

  /** Only the user reaches private objects; the security officer sets PINs. */
  private get key(): Buffer | undefined {
    return this.login?.role === 'user' ? this.login.key : undefined;
  }

  private assertNobodyLoggedIn(role: Role): void {
    if (!this.login) return;
    throw new Refusal(
      this.login.role === role ? CKR.USER_ALREADY_LOGGED_IN : CKR.USER_ANOTHER_ALREADY_LOGGED_IN,
    );
  }

  private assertWritable(attributes: Attributes): void {
    const isPrivate = isTrue(attributes, CKA.PRIVATE);
    if (isPrivate && !this.key) throw new Refusal(CKR.USER_NOT_LOGGED_IN);
    // Such a key would lie open on the disk.
    if (!isPrivate && isTrue(attributes, CKA.TOKEN) && isKeyWithSecret(attributes)) {
      throw new Refusal(CKR.TEMPLATE_INCONSISTENT);
    }
  }

  private findInPlaceOf(attributes: Attributes): string | undefined {
    const place = new Map([CKA.CLASS, CKA.ID].map((type) => [type, required(attributes, type)]));
    const stored = this.withObjects((objects) => objects.list(this.key));
    return stored.find(([, object]) => matches(object, place))?.[0];
  }

  private withObjects<T>(work: (objects: ObjectFolder) => T): T {
    if (!this.opened) this.open();
    try {
      return work(this.opened!.objects);
    } catch (error) {
      if (!isMissing(error)) throw error;
      this.opened = undefined;
      this.open();
      return work(this.opened!.objects);
    }
  }

  /** The random part of the object's name, so that it is the same in each process: web pages keep it. */
  private handleOf(name: string): number {
    const known = this.handles.get(name);
    if (known !== undefined) return known;
    let handle = FIRST_STORED_HANDLE + (Number.parseInt(name.slice(-8), 16) || 0);
    while (this.names.has(handle)) handle++;
    this.handles.set(name, handle);
    this.names.set(handle, name);
    return handle;
  }

  private describePin(role: Role): object {
    const { lastSetup, lastLogin } = this.folder.readPinTimes(role);
    return {
      status: this.folder.hasPin(role) ? 1 : 0,
      lsetup: lastSetup,
      llogin: lastLogin,
      failed: this.folder.countFailed(role),
      update: 0,
    };
  }
}

export function parseRole(userType: number): Role {
  if (userType === CKU.SO) return 'so';
  if (userType === CKU.USER) return 'user';
  throw new Refusal(CKR.USER_TYPE_INVALID);
}
