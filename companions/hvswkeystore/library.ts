/*
 * Implements the PKCS#11 calls by turning handles into slots, sessions and keys and leaving the
 * work to the modules behind them. C_Initialize must come first; it sets up the slots that the
 * other calls look for before anything else. Cryptographic calls come in pairs: an Init call
 * checks the key and leaves a prepared function in the session, and the next call takes it out and
 * runs it. The Async variants move slow work elsewhere and keep the checks and the storing here.
 */
import { randomBytes } from 'node:crypto';
import { CKA, CKF, CKR, CKS, CKU, KeyType, MechanismEnum } from '../../platform/cryptoki/constants';
import { toHandle } from '../../platform/cryptoki/handle';
import { padLabel } from '../../platform/cryptoki/structures';
import type {
  Attribute,
  AttributeAnswer,
  CkInfo,
  CkMechanismInfo,
  CkSessionInfo,
  CkSlotInfo,
  CkTokenInfo,
  Cryptoki,
  Handle,
  KeyPairHandles,
  MechanismRecord,
} from '../../platform/cryptoki/types';
import { type Attributes, change, isWithheld, numberOf, parseTemplate, ULONG_SIZE } from './attributes';
import { runBeside } from './beside';
import { prepareCipher, prepareDigest } from './ciphers';
import type { KeyPair } from './generation';
import { mechanismInfo, mechanismNumbers } from './mechanisms';
import { copyObject, deriveKey, makeKeyPair, makeObject, makeSecretKey, unwrapKey } from './objects';
import { Refusal } from './refusal';
import { costOf, GUESSING_COST } from './sealing';
import { type Session, Sessions } from './sessions';
import type { Settings } from './settings';
import { prepareSign, prepareVerify } from './signatures';
import { Slots } from './slots';
import { parseRole, type Token } from './token';
import type { Role, TokenHeader } from './token-folder';

/** A login whose PIN is still to be checked. */
interface PendingLogin {
  token: Token;
  role: Role;
  /**
   * The PIN is checked against this header, and a normal login hands the same one on to the token.
   */
  header: TokenHeader;
  /**
   * Runs only after the PIN has opened the key. A login for a single operation ignores the key.
   */
  accept(key: Buffer): void;
}

/**
 * Gives the label without trailing blanks after its padding, so that C_InitToken returns the same
 * text that it stores.
 */
const fitLabel = (label: string) => padLabel(label).toString().trimEnd();

/**
 * Handles are 8 bytes with the highest first, so 00 00 00 00 00 00 00 05 is 5. One of another
 * length becomes 0 instead of failing here.
 */
function toNumber(handle: Handle): number {
  return handle.length === 8 ? Number(handle.readBigUInt64BE()) : 0;
}

function needPin(pin: string | undefined): string {
  // There is no pad on which the token could ask for it.
  if (pin === undefined) throw new Refusal(CKR.ARGUMENTS_BAD);
  return pin;
}

/** The calls of the library. What they refuse leaves them as a `Refusal`. */
export class KeyStoreLibrary implements Cryptoki {
  readonly ulongSize = ULONG_SIZE;
  /**
   * Undefined until C_Initialize and again after C_Finalize.
   */
  #slots: Slots | undefined;
  /**
   * The settings are fetched through a function because no slots exist yet when this field is set,
   * and a new C_Initialize brings new ones.
   */
  readonly #sessions = new Sessions(() => this.#needSlots().settings);
  /**
   * Nothing sets this back to false, so a closed library can't be initialised again, while a
   * finalized one can.
   */
  #isClosed = false;
  readonly #readSettings: () => Settings;

  constructor(
    readonly libPath: string,
    readSettings: () => Settings,
  ) {
    this.#readSettings = readSettings;
  }

  /**
   * Unlike C_Finalize, this also works on a library that isn't initialised.
   */
  close(): void {
    this.#end();
    this.#isClosed = true;
  }

  toJSON(): { libPath: string } {
    return { libPath: this.libPath };
  }

  C_Initialize(): void {
    if (this.#isClosed) throw new Refusal(CKR.CRYPTOKI_NOT_INITIALIZED);
    if (this.#slots) throw new Refusal(CKR.CRYPTOKI_ALREADY_INITIALIZED);
    this.#slots = new Slots(this.#readSettings);
  }

  C_Finalize(): void {
    this.#needSlots();
    this.#end();
  }

  C_GetInfo(): CkInfo {
    const { manufacturer, description } = this.#needSlots().settings;
    return {
      cryptokiVersion: { major: 3, minor: 2 },
      manufacturerID: manufacturer,
      flags: 0,
      libraryDescription: description,
      libraryVersion: { major: 1, minor: 0 },
    };
  }

  C_GetSlotList(tokenPresent: boolean): Handle[] {
    const slots = this.#needSlots();
    // The present slots are listed even if the caller wants all of them, because the sessions are
    // cleared up by this list.
    const present = slots.list(true);
    // The sessions of a token end when it is pulled out.
    this.#sessions.closeAllBut(present);
    return (tokenPresent ? present : slots.list(false)).map((slot) => toHandle(slot.id));
  }

  C_GetSlotInfo(slot: Handle): CkSlotInfo {
    const slots = this.#needSlots();
    // Takes an empty slot too, where the calls about tokens and mechanisms go through getPresent.
    return slots.describeSlot(slots.get(toNumber(slot)));
  }

  C_GetTokenInfo(slot: Handle): CkTokenInfo {
    const slots = this.#needSlots();
    const present = slots.getPresent(toNumber(slot));
    const sessions = this.#sessions.of(present);
    const readWrite = sessions.filter((session) => session.readWrite).length;
    // The first number includes the second: two read-only sessions and one read-write give 3 and
    // 1.
    return slots.describeToken(present, { all: sessions.length, readWrite });
  }

  C_GetMechanismList(slot: Handle): number[] {
    // The result isn't used; the call is there to check the slot.
    this.#needSlots().getPresent(toNumber(slot));
    // A copy, so that a caller who changes the list doesn't change it for everyone.
    return [...mechanismNumbers];
  }

  C_GetMechanismInfo(slot: Handle, mechanism: number): CkMechanismInfo {
    this.#needSlots().getPresent(toNumber(slot));
    return { ...mechanismInfo(mechanism) };
  }

  C_InitToken(slot: Handle, soPin: string | undefined, label: string): string {
    const fitting = fitLabel(label);
    // The slot is checked before the PIN, so open sessions are reported even when the PIN is
    // missing.
    this.#needUnused(slot).folder.initializeAnew(needPin(soPin), fitting);
    return fitting;
  }

  async C_InitTokenAsync(slot: Handle, soPin: string | undefined, label: string): Promise<string> {
    const fitting = fitLabel(label);
    // Only the path of the folder goes along, not the token object. The checks in the arguments
    // run before the work is started.
    await runBeside('initializeAnew', this.#needUnused(slot).folder.path, needPin(soPin), fitting);
    return fitting;
  }

  C_InitPIN(session: Handle, pin: string | undefined): void {
    const { folder, officerAccess } = this.#needReadWrite(session).token;
    // The user's PIN is set with the key and header of the officer's access, so no old PIN is
    // asked for.
    folder.setPin('user', needPin(pin), officerAccess.key, officerAccess.header);
  }

  async C_InitPINAsync(session: Handle, pin: string | undefined): Promise<void> {
    const { folder, officerAccess } = this.#needReadWrite(session).token;
    await runBeside('setPin', folder.path, 'user', needPin(pin), officerAccess.key, officerAccess.header);
  }

  C_SetPIN(session: Handle, oldPin: string | undefined, newPin: string | undefined): void {
    this.#assertHasPins();
    // The PIN that changes is that of whoever is logged in. With nobody logged in it is the
    // user's.
    const { folder, role = 'user' } = this.#needReadWrite(session).token;
    folder.changePin(role, needPin(oldPin), needPin(newPin));
  }

  async C_SetPINAsync(
    session: Handle,
    oldPin: string | undefined,
    newPin: string | undefined,
  ): Promise<void> {
    this.#assertHasPins();
    const { folder, role = 'user' } = this.#needReadWrite(session).token;
    await runBeside('changePin', folder.path, role, needPin(oldPin), needPin(newPin));
  }

  C_OpenSession(slot: Handle, flags: number): Handle {
    const present = this.#needSlots().getPresent(toNumber(slot));
    // PKCS#11 demands this flag on every session, although there is no other kind.
    if (!(flags & CKF.SERIAL_SESSION)) throw new Refusal(CKR.SESSION_PARALLEL_NOT_SUPPORTED);
    const { token } = present;
    // A token without a header has not been initialised, so there is nothing to open a session on.
    if (!token.folder.readHeader()) throw new Refusal(CKR.TOKEN_NOT_RECOGNIZED);
    const readWrite = (flags & CKF.RW_SESSION) !== 0;
    // The security officer works in read-write sessions only. #prepareLogin keeps the same rule
    // from the other side.
    if (token.role === 'so' && !readWrite) throw new Refusal(CKR.SESSION_READ_WRITE_SO_EXISTS);
    // Comes before the session is registered, so that a failure here leaves no session behind.
    token.open();
    return toHandle(this.#sessions.open(present, readWrite).number);
  }

  C_CloseSession(session: Handle): void {
    this.#sessions.close(this.#session(session));
  }

  C_CloseAllSessions(slot: Handle): void {
    // Uses get and not getPresent, since closing sessions doesn't need the token to be there.
    const closed = this.#needSlots().get(toNumber(slot));
    for (const session of this.#sessions.of(closed)) this.#sessions.close(session);
  }

  C_GetSessionInfo(session: Handle): CkSessionInfo {
    const { slot, token, readWrite } = this.#session(session);
    // The state depends on the kind of session and on who is logged in to the token: a user in a
    // read-write session gives RW_USER_FUNCTIONS. The officer's entry for read-only sessions
    // completes the table, as the rules for opening and login keep the two apart.
    const states = readWrite
      ? { so: CKS.RW_SO_FUNCTIONS, user: CKS.RW_USER_FUNCTIONS, nobody: CKS.RW_PUBLIC_SESSION }
      : { so: CKS.RO_PUBLIC_SESSION, user: CKS.RO_USER_FUNCTIONS, nobody: CKS.RO_PUBLIC_SESSION };
    return {
      slotID: toHandle(slot.id),
      state: states[token.role ?? 'nobody'],
      flags: CKF.SERIAL_SESSION | (readWrite ? CKF.RW_SESSION : 0),
      deviceError: 0,
    };
  }

  C_Login(session: Handle, userType: number, pin: string | undefined): void {
    const { token, role, header, accept } = this.#prepareLogin(session, userType);
    // If unlock throws, accept is never called and the login state stays as it was.
    accept(token.folder.unlock(role, needPin(pin), header));
  }

  async C_LoginAsync(session: Handle, userType: number, pin: string | undefined): Promise<void> {
    const { token, role, header, accept } = this.#prepareLogin(session, userType);
    const given = needPin(pin);
    // The PINs of programs cost less than a thread.
    const isQuick = costOf(given) < GUESSING_COST;
    // Both ways give the same kind of key. The quick one runs right here, the other gets the path
    // because the folder object stays behind.
    const key = isQuick
      ? token.folder.unlock(role, given, header)
      : await runBeside('unlock', token.folder.path, role, given, header);
    // The token may have been pulled out meanwhile.
    this.#session(session);
    accept(key);
  }

  C_Logout(session: Handle): void {
    const { token } = this.#session(session);
    const { loginRequired } = this.#needSlots().settings;
    // A store without login counts as not logged in here, even if its token has a role.
    if (!token.role || !loginRequired) throw new Refusal(CKR.USER_NOT_LOGGED_IN);
    token.logout();
  }

  C_GenerateRandom(session: Handle, length: number): Buffer {
    // The random bytes don't depend on the session, but the call still needs a valid one.
    this.#session(session);
    return randomBytes(length);
  }

  C_CreateObject(session: Handle, template: Attribute[]): Handle {
    // The object is made before the session is looked up, so a bad template is reported ahead of a
    // bad session handle.
    return this.#add(session, makeObject(parseTemplate(template)));
  }

  C_CopyObject(session: Handle, object: Handle, template: Attribute[]): Handle {
    const original = this.#session(session).token.get(toNumber(object));
    return this.#add(session, copyObject(original, parseTemplate(template)));
  }

  C_DestroyObject(session: Handle, object: Handle): void {
    const current = this.#session(session);
    // The session must be allowed to change this very object, so it is fetched and checked before
    // the removal.
    current.assertWritable(current.token.get(toNumber(object)));
    current.token.remove(toNumber(object));
  }

  C_GetAttributeValue(session: Handle, object: Handle, types: number[], partial = false): AttributeAnswer[] {
    const attributes = this.#session(session).token.get(toNumber(object));
    const { loginRequired } = this.#needSlots().settings;
    // With `partial`, a withheld or missing attribute is answered with undefined and the others
    // still come through. Without it, the first such attribute ends the whole call. If the label
    // is readable and the value withheld, the caller gets either the label and undefined, or only
    // ATTRIBUTE_SENSITIVE.
    return types.map((type) => {
      const value = attributes.get(type);
      const withheld = isWithheld(attributes, type, loginRequired);
      // A copy, so that callers can't reach into the stored key through the answer.
      if (value && !withheld) return { type, value: Buffer.from(value) };
      if (partial) return { type, value: undefined };
      throw new Refusal(withheld ? CKR.ATTRIBUTE_SENSITIVE : CKR.ATTRIBUTE_TYPE_INVALID);
    });
  }

  C_SetAttributeValue(session: Handle, object: Handle, template: Attribute[]): void {
    const current = this.#session(session);
    const { token } = current;
    const handle = toNumber(object);
    const attributes = token.get(handle);
    current.assertWritable(attributes);
    const changes = parseTemplate(template);
    // The token gets the first chance to take the changes itself. Only if it doesn't are they
    // applied to the attributes and the object replaced.
    if (!token.changeRules(handle, changes)) token.replace(handle, change(attributes, changes));
  }

  C_FindObjectsInit(session: Handle, template: Attribute[]): void {
    const { token, operations } = this.#session(session);
    // The list of matches becomes the state of the search, from which C_FindObjects takes its
    // portions.
    operations.start('search', () => token.find(parseTemplate(template)));
  }

  C_FindObjects(session: Handle, max: number): Handle[] {
    // Cuts the handles off the front of what is left. Five matches with a `max` of 2 come as 2, 2
    // and 1, and then an empty list tells the caller to stop.
    return this.#session(session).operations.get('search').splice(0, max).map(toHandle);
  }

  C_FindObjectsFinal(session: Handle): void {
    this.#session(session).operations.finish('search');
  }

  C_EncryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    const current = this.#session(session);
    // The key is asked for together with its use, here and in the other Init calls, so that its
    // attributes can forbid an operation before it starts.
    const attributes = current.getKey(toNumber(key), CKA.ENCRYPT);
    current.operations.start('encrypt', () => prepareCipher(mechanism, attributes, 'encrypt'));
  }

  C_Encrypt(session: Handle, data: Uint8Array): Buffer {
    // The operation is finished before the data is run through it, so each C_EncryptInit serves
    // one call.
    return this.#session(session).operations.finish('encrypt')(data);
  }

  C_DecryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    const current = this.#session(session);
    const attributes = current.getKey(toNumber(key), CKA.DECRYPT);
    // The last argument tells whether this key wants a PIN for each use. Then the operation waits
    // until a context-specific login releases it. Encrypting and verifying pass no such argument.
    current.operations.start(
      'decrypt',
      () => prepareCipher(mechanism, attributes, 'decrypt'),
      current.asksForPin(attributes),
    );
  }

  C_Decrypt(session: Handle, data: Uint8Array): Buffer {
    return this.#session(session).operations.finish('decrypt')(data);
  }

  C_DigestInit(session: Handle, mechanism: MechanismRecord): void {
    this.#session(session).operations.start('digest', () => prepareDigest(mechanism));
  }

  C_Digest(session: Handle, data: Uint8Array): Buffer {
    return this.#session(session).operations.finish('digest')(data);
  }

  C_SignInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    const current = this.#session(session);
    const attributes = current.getKey(toNumber(key), CKA.SIGN);
    current.operations.start(
      'sign',
      () => prepareSign(mechanism, attributes),
      current.asksForPin(attributes),
    );
    // C_SignAsync needs the mechanism and key once more, since it may sign elsewhere and can't
    // send the prepared function there.
    current.signing = { mechanism, key: attributes };
    // Parts left from a signature that was never finished must not get into the next one.
    current.parts = [];
  }

  C_Sign(session: Handle, data: Uint8Array): Buffer {
    return this.#session(session).operations.finish('sign')(data);
  }

  async C_SignAsync(session: Handle, data: Uint8Array): Promise<Buffer> {
    const { operations, signing } = this.#session(session);
    // Called even if the function goes unused, because the operation has to end either way and a
    // waiting PIN has to be noticed here.
    const sign = operations.finish('sign');
    const { mechanism, key } = signing!;
    // The post-quantum signatures take long enough to hold up the program, so they are made beside
    // it. RSA and EC sign at once.
    const isSlow = [KeyType.ML_DSA, KeyType.SLH_DSA].includes(numberOf(key, CKA.KEY_TYPE)!);
    return isSlow ? runBeside('sign', mechanism, key, data) : sign(data);
  }

  C_SignUpdate(session: Handle, data: Uint8Array): void {
    const { operations, parts } = this.#session(session);
    // Only checks that a signature is under way; the operation stays open for more parts.
    operations.get('sign');
    // Copied because the caller may fill the same buffer again for the next part.
    parts.push(Buffer.from(data));
  }

  C_SignFinal(session: Handle): Buffer {
    const { operations, parts } = this.#session(session);
    // The prepared function takes a whole message, so the parts are kept in memory and joined
    // here. Without any part, the empty message is signed.
    return operations.finish('sign')(Buffer.concat(parts));
  }

  C_VerifyInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    const current = this.#session(session);
    const attributes = current.getKey(toNumber(key), CKA.VERIFY);
    current.operations.start('verify', () => prepareVerify(mechanism, attributes));
  }

  C_Verify(session: Handle, data: Uint8Array, signature: Uint8Array): boolean {
    return this.#session(session).operations.finish('verify')(data, signature);
  }

  C_GenerateKey(session: Handle, mechanism: MechanismRecord, template: Attribute[]): Handle {
    return this.#add(session, makeSecretKey(mechanism, parseTemplate(template)));
  }

  C_GenerateKeyPair(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): KeyPairHandles {
    // Both templates are read before any key is made, so a mistake in the second costs no key
    // generation. The tuple type lets them be spread into two arguments.
    const templates = [parseTemplate(publicTemplate), parseTemplate(privateTemplate)] as const;
    return this.#addPair(session, makeKeyPair(mechanism, ...templates));
  }

  async C_GenerateKeyPairAsync(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): Promise<KeyPairHandles> {
    const templates = [parseTemplate(publicTemplate), parseTemplate(privateTemplate)] as const;
    // EC keys are quick to make. The search for RSA primes and the post-quantum keys go beside.
    const isQuick = mechanism.mechanism === MechanismEnum.EC_KEY_PAIR_GEN;
    const pair = isQuick
      ? makeKeyPair(mechanism, ...templates)
      : await runBeside('makeKeyPair', mechanism, ...templates);
    // The session is looked up only now, after the wait, so one that was closed meanwhile is not
    // given the keys.
    return this.#addPair(session, pair);
  }

  C_UnwrapKey(
    session: Handle,
    mechanism: MechanismRecord,
    unwrappingKey: Handle,
    wrapped: Uint8Array,
    template: Attribute[],
  ): Handle {
    // The unwrapping key must allow this use before any of the wrapped bytes are decrypted.
    const key = this.#session(session).getKey(toNumber(unwrappingKey), CKA.UNWRAP);
    return this.#add(session, unwrapKey(mechanism, key, wrapped, parseTemplate(template)));
  }

  C_DeriveKey(session: Handle, mechanism: MechanismRecord, baseKey: Handle, template: Attribute[]): Handle {
    const key = this.#session(session).getKey(toNumber(baseKey), CKA.DERIVE);
    return this.#add(session, deriveKey(mechanism, key, parseTemplate(template)));
  }

  #needSlots(): Slots {
    if (!this.#slots) throw new Refusal(CKR.CRYPTOKI_NOT_INITIALIZED);
    return this.#slots;
  }

  /** A store without login opens itself with a PIN of its own. */
  #assertHasPins(): void {
    if (!this.#needSlots().settings.loginRequired) throw new Refusal(CKR.FUNCTION_NOT_SUPPORTED);
  }

  /** The token of a slot, when no session uses it. */
  #needUnused(slot: Handle): Token {
    const present = this.#needSlots().getPresent(toNumber(slot));
    this.#assertHasPins();
    // Counts the sessions of this library only, not those that another one has on the same folder.
    if (this.#sessions.of(present).length > 0) throw new Refusal(CKR.SESSION_EXISTS);
    return present.token;
  }

  #prepareLogin(session: Handle, userType: number): PendingLogin {
    const { slot, token, operations } = this.#session(session);
    if (userType === CKU.CONTEXT_SPECIFIC) {
      if (!operations.waitsForPin) throw new Refusal(CKR.OPERATION_NOT_INITIALIZED);
      // A login for one operation checks the user's PIN again but drops the key and leaves the
      // token's role alone. Accepting it just releases the operation that waits in this session.
      return { token, role: 'user', header: token.folder.header, accept: () => operations.acceptPin() };
    }
    // A PIV card has no officer here: whatever user type the caller gives, the user logs in.
    const role = this.#needSlots().settings.isPivCard ? 'user' : parseRole(userType);
    // An officer's login counts for all sessions of the slot, so a single read-only one is enough
    // to refuse it.
    if (role === 'so' && this.#sessions.of(slot).some((each) => !each.readWrite)) {
      throw new Refusal(CKR.SESSION_READ_ONLY_EXISTS);
    }
    // This runs before the PIN is tried, and its header is used both for opening the key and for
    // the login itself.
    const header = token.prepareLogin(role);
    return { token, role, header, accept: (key) => token.logIn(role, key, header) };
  }

  #end(): void {
    // The sessions go first, while their function for the settings can still reach the slots.
    this.#sessions.closeAllBut([]);
    this.#slots = undefined;
  }

  #session(handle: Handle): Session {
    // Checked first, so that a library that isn't initialised says so instead of complaining about
    // the handle.
    this.#needSlots();
    return this.#sessions.get(toNumber(handle));
  }

  #needReadWrite(handle: Handle): Session {
    const session = this.#session(handle);
    session.assertReadWrite();
    return session;
  }

  #add(session: Handle, attributes: Attributes): Handle {
    return toHandle(this.#session(session).add(attributes));
  }

  #addPair(session: Handle, { privateKey, publicKey }: KeyPair): KeyPairHandles {
    // Both halves are added in one call, so that a refusal of one can keep out the other. The
    // handles come back in the order given, the private one first.
    const [privateHandle, publicHandle] = this.#session(session).addAll([privateKey, publicKey]);
    return { publicKey: toHandle(publicHandle!), privateKey: toHandle(privateHandle!) };
  }
}
