import { CKA, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import type { MechanismRecord } from '../../platform/cryptoki/types';
import { type Attributes, bool, isTrue, numberOf } from './attributes';
import { makePublicHalf } from './objects';
import { Operations } from './operations';
import { Refusal } from './refusal';
import type { Settings } from './settings';
import type { Slot } from './slots';
import type { Token } from './token';

/** One session with the token in a slot, and what it may do there. */
export class Session {
  readonly token: Token;
  readonly operations = new Operations();
  /** What C_SignInit got. */
  signing?: { mechanism: MechanismRecord; key: Attributes };
  /** What C_SignUpdate collected. */
  parts: Uint8Array[] = [];

  constructor(
    readonly number: number,
    readonly slot: Slot,
    readonly readWrite: boolean,
    private readonly settings: () => Settings,
  ) {
    this.token = slot.token;
  }

  assertReadWrite(): void {
    if (!this.readWrite) throw new Refusal(CKR.SESSION_READ_ONLY);
  }

  assertWritable(object: Attributes): void {
    if (isTrue(object, CKA.TOKEN)) this.assertReadWrite();
  }

  /** A PIV card shows the public half of each private key that it gets. */
  add(object: Attributes): number {
    const isPrivateKey = numberOf(object, CKA.CLASS) === ObjectClass.PRIVATE_KEY;
    const isPair = isPrivateKey && this.settings().isPivCard;
    return this.addAll(isPair ? [object, makePublicHalf(object)] : [object])[0]!;
  }

  /** Objects that belong together. */
  addAll(objects: Attributes[]): number[] {
    for (const object of objects) {
      this.assertWritable(object);
      const id = object.get(CKA.ID)?.toString('hex') ?? '';
      const asksForPin = this.settings().alwaysAuthenticate.includes(id);
      if (asksForPin && object.has(CKA.ALWAYS_AUTHENTICATE)) object.set(CKA.ALWAYS_AUTHENTICATE, bool(true));
    }
    return this.token.add(objects, this, this.settings().isPivCard);
  }

  /** A key that may be used so. */
  getKey(handle: number, usage: CKA): Attributes {
    let key: Attributes;
    try {
      key = this.token.get(handle);
    } catch (error) {
      const isUnknown = error instanceof Refusal && error.code === CKR.OBJECT_HANDLE_INVALID;
      throw isUnknown ? new Refusal(CKR.KEY_HANDLE_INVALID) : error;
    }
    if (!key.has(CKA.KEY_TYPE)) throw new Refusal(CKR.KEY_HANDLE_INVALID);
    if (!isTrue(key, usage)) throw new Refusal(CKR.KEY_FUNCTION_NOT_PERMITTED);
    return key;
  }

  asksForPin(key: Attributes): boolean {
    return isTrue(key, CKA.ALWAYS_AUTHENTICATE) && this.settings().loginRequired;
  }
}

/** The open sessions of this process. No number comes twice. */
export class Sessions {
  private readonly byNumber = new Map<number, Session>();
  private lastNumber = 0;

  constructor(private readonly settings: () => Settings) {}

  open(slot: Slot, readWrite: boolean): Session {
    const session = new Session(++this.lastNumber, slot, readWrite, this.settings);
    this.byNumber.set(session.number, session);
    return session;
  }

  get(number: number): Session {
    const session = this.byNumber.get(number);
    if (!session) throw new Refusal(CKR.SESSION_HANDLE_INVALID);
    return session;
  }

  of(slot: Slot): Session[] {
    return [...this.byNumber.values()].filter((session) => session.slot === slot);
  }

  /** The token closes with its last session. */
  close(session: Session): void {
    this.byNumber.delete(session.number);
    session.token.endSession(session);
    if (this.of(session.slot).length === 0) session.token.close();
  }

  /** Leaves only the sessions with these slots open. */
  closeAllBut(slots: Slot[]): void {
    for (const session of this.byNumber.values()) {
      if (!slots.includes(session.slot)) this.close(session);
    }
  }
}
