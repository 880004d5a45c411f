/*
 * Translates between the program's values and the C calls of a native PKCS#11 library. Arguments
 * become numbers, handles and `{ to: bytes }` pointers, with templates, mechanisms and PINs built
 * by the private helpers at the end; `NativeLibrary` makes the call and collects the handles,
 * lists, structures or bytes it gives. A result other than CKR.OK becomes a Pkcs11Error, except
 * where a method gives it a meaning of its own, as C_Initialize and C_Verify do. C_Initialize also
 * settles whether `callBeside` may use another thread, so it has to run before the calls that
 * depend on it.
 */
import { CKF, CKR } from './constants';
import { Pkcs11Error } from './error';
import type { FunctionName } from './functions';
import { toHandle } from './handle';
import { readAttributes } from './native-attributes';
import { type Argument, NativeLibrary, NULL, type Pointer } from './native-library';
import { attributeFields, mechanismFields, padLabel } from './structures';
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
} from './types';

/** The longest signature, of SLH-DSA, has 49,856 bytes. */
const SIGNATURE_ROOM = 50_000;
/** What an encryption can add to its data: padding, a tag, or a whole RSA block. */
const CIPHER_ROOM = 1024;
/** CKF_OS_LOCKING_OK */
const SEVERAL_THREADS = 2;

/** A PKCS#11 library of the operating system's own kind. */
export class NativeCryptoki implements Cryptoki {
  /**
   * Bytes in a CK_ULONG: 4 on Windows, 8 elsewhere. Whoever encodes attribute values for this
   * library needs it.
   */
  readonly ulongSize: 4 | 8;
  private readonly library: NativeLibrary;
  /**
   * Whether the library agreed to locking of its own in C_Initialize; until then, calls stay on
   * the event loop's thread.
   */
  private takesThreads = false;

  constructor(readonly libPath: string) {
    // Loads the file at once, so a path that can't be loaded makes the constructor throw.
    this.library = new NativeLibrary(libPath);
    this.ulongSize = this.library.ulongSize;
  }

  /**
   * Unloads the file. Later calls fail with CKR.CRYPTOKI_NOT_INITIALIZED, and closing again does
   * nothing.
   */
  close(): void {
    this.library.close();
  }

  toJSON(): { libPath: string } {
    return { libPath: this.libPath };
  }

  C_Initialize(): void {
    const noFunction = { to: undefined };
    // The fields of CK_C_INITIALIZE_ARGS in order: four mutex callbacks, left null so that the
    // library uses the system's locks, then the flags and the reserved pointer.
    const locking = [noFunction, noFunction, noFunction, noFunction, SEVERAL_THREADS, { to: undefined }];
    const result = this.library.invoke('C_Initialize', [{ to: this.library.structure(locking) }]);
    this.takesThreads = result === CKR.OK;
    // A library that can't lock, or doesn't accept the structure, gets a second chance without
    // arguments. `takesThreads` is false by then, so it is only ever called from one thread.
    if (result === CKR.CANT_LOCK || result === CKR.ARGUMENTS_BAD) this.library.call('C_Initialize', NULL);
    else if (result !== CKR.OK) throw new Pkcs11Error(result, 'C_Initialize');
  }

  C_Finalize(): void {
    this.library.call('C_Finalize', NULL);
  }

  /**
   * The reader moves forward with each read, so the properties must stay in the order of the C
   * structure. The same holds for the other information methods.
   */
  C_GetInfo(): CkInfo {
    const info = this.library.readInfo('C_GetInfo');
    return {
      cryptokiVersion: info.version(),
      manufacturerID: info.text(32),
      flags: info.ulong(),
      libraryDescription: info.text(32),
      libraryVersion: info.version(),
    };
  }

  C_GetSlotList(tokenPresent: boolean): Handle[] {
    // The list comes as bigints, which `toHandle` turns into eight bytes whatever the size of a
    // CK_ULONG.
    return this.library.readList('C_GetSlotList', tokenPresent ? 1 : 0).map(toHandle);
  }

  C_GetSlotInfo(slot: Handle): CkSlotInfo {
    const info = this.library.readInfo('C_GetSlotInfo', slot);
    return {
      slotDescription: info.text(64),
      manufacturerID: info.text(32),
      flags: info.ulong(),
      hardwareVersion: info.version(),
      firmwareVersion: info.version(),
    };
  }

  C_GetTokenInfo(slot: Handle): CkTokenInfo {
    const info = this.library.readInfo('C_GetTokenInfo', slot);
    const token = {
      label: info.text(32),
      manufacturerID: info.text(32),
      model: info.text(16),
      serialNumber: info.text(16),
      flags: info.ulong(),
      maxSessionCount: info.ulong(),
      sessionCount: info.ulong(),
      maxRwSessionCount: info.ulong(),
      rwSessionCount: info.ulong(),
      maxPinLen: info.ulong(),
      minPinLen: info.ulong(),
      totalPublicMemory: info.ulong(),
      freePublicMemory: info.ulong(),
      totalPrivateMemory: info.ulong(),
      freePrivateMemory: info.ulong(),
      hardwareVersion: info.version(),
      firmwareVersion: info.version(),
      utcTime: info.text(16),
    };
    // Without a clock on the token the field has no meaning, whatever bytes the library left
    // there.
    if (!(token.flags & CKF.CLOCK_ON_TOKEN)) token.utcTime = '';
    return token;
  }

  C_GetMechanismList(slot: Handle): number[] {
    return this.library.readList('C_GetMechanismList', slot).map(Number);
  }

  C_GetMechanismInfo(slot: Handle, mechanism: number): CkMechanismInfo {
    const info = this.library.readInfo('C_GetMechanismInfo', slot, mechanism);
    return { minKeySize: info.ulong(), maxKeySize: info.ulong(), flags: info.ulong() };
  }

  /**
   * Gives back the label as it was sent, without the spaces at its end: a label "work " comes back
   * as "work".
   */
  C_InitToken(slot: Handle, soPin: string | undefined, label: string): string {
    const padded = padLabel(label);
    // Bytes must be wrapped in `to`: a bare Buffer is taken for a handle and passed as a number.
    this.library.call('C_InitToken', slot, ...this.pin(soPin), { to: padded });
    return padded.toString().trimEnd();
  }

  async C_InitTokenAsync(slot: Handle, soPin: string | undefined, label: string): Promise<string> {
    const padded = padLabel(label);
    await this.callBeside('C_InitToken', slot, ...this.pin(soPin), { to: padded });
    return padded.toString().trimEnd();
  }

  C_InitPIN(session: Handle, pin: string | undefined): void {
    this.library.call('C_InitPIN', session, ...this.pin(pin));
  }

  C_InitPINAsync(session: Handle, pin: string | undefined): Promise<void> {
    return this.callBeside('C_InitPIN', session, ...this.pin(pin));
  }

  C_SetPIN(session: Handle, oldPin: string | undefined, newPin: string | undefined): void {
    // Two pairs of pointer and length, the old PIN first. Either may be left out for entry on the
    // token's own pad.
    this.library.call('C_SetPIN', session, ...this.pin(oldPin), ...this.pin(newPin));
  }

  C_SetPINAsync(session: Handle, oldPin: string | undefined, newPin: string | undefined): Promise<void> {
    return this.callBeside('C_SetPIN', session, ...this.pin(oldPin), ...this.pin(newPin));
  }

  C_OpenSession(slot: Handle, flags: number): Handle {
    // The two null pointers stand for the application's data and the notification callback,
    // neither of which is used. `newHandle` appends the room for the session handle.
    return this.library.newHandle('C_OpenSession', slot, flags, NULL, NULL);
  }

  C_CloseSession(session: Handle): void {
    this.library.call('C_CloseSession', session);
  }

  C_CloseAllSessions(slot: Handle): void {
    this.library.call('C_CloseAllSessions', slot);
  }

  C_GetSessionInfo(session: Handle): CkSessionInfo {
    const info = this.library.readInfo('C_GetSessionInfo', session);
    // Read as a bigint, because a slot number of 64 bits may not fit exactly into a JavaScript
    // number.
    return {
      slotID: toHandle(info.bigUlong()),
      state: info.ulong(),
      flags: info.ulong(),
      deviceError: info.ulong(),
    };
  }

  /**
   * An undefined `pin` goes out as a null pointer, which asks for entry on the token's own pad.
   * The user type travels as the plain CKU number.
   */
  C_Login(session: Handle, userType: number, pin: string | undefined): void {
    this.library.call('C_Login', session, userType, ...this.pin(pin));
  }

  C_LoginAsync(session: Handle, userType: number, pin: string | undefined): Promise<void> {
    return this.callBeside('C_Login', session, userType, ...this.pin(pin));
  }

  C_Logout(session: Handle): void {
    this.library.call('C_Logout', session);
  }

  C_GenerateRandom(session: Handle, length: number): Buffer {
    // The library writes straight into this buffer, which is then handed out without a copy.
    const bytes = Buffer.alloc(length);
    this.library.call('C_GenerateRandom', session, { to: bytes }, length);
    return bytes;
  }

  C_CreateObject(session: Handle, template: Attribute[]): Handle {
    return this.library.newHandle('C_CreateObject', session, ...this.template(template));
  }

  C_CopyObject(session: Handle, object: Handle, template: Attribute[]): Handle {
    return this.library.newHandle('C_CopyObject', session, object, ...this.template(template));
  }

  C_DestroyObject(session: Handle, object: Handle): void {
    this.library.call('C_DestroyObject', session, object);
  }

  /**
   * By default a sensitive or unknown attribute makes the whole call throw. With `partial` its
   * value is undefined and the others are still read.
   */
  C_GetAttributeValue(session: Handle, object: Handle, types: number[], partial = false): AttributeAnswer[] {
    return readAttributes(this.library, session, object, types, partial);
  }

  /**
   * Unlike C_CopyObject, this changes the object itself, so there is no new handle to give back.
   */
  C_SetAttributeValue(session: Handle, object: Handle, template: Attribute[]): void {
    this.library.call('C_SetAttributeValue', session, object, ...this.template(template));
  }

  /**
   * Opens the search that C_FindObjects continues. It stays open on the session until
   * C_FindObjectsFinal, even when no more handles come.
   */
  C_FindObjectsInit(session: Handle, template: Attribute[]): void {
    this.library.call('C_FindObjectsInit', session, ...this.template(template));
  }

  C_FindObjects(session: Handle, max: number): Handle[] {
    // Room for `max` handles in the library's own width: 256 of them take 2048 bytes where a
    // CK_ULONG has 8.
    const handles = Buffer.alloc(max * this.ulongSize);
    const count = this.library.ulong();
    this.library.call('C_FindObjects', session, { to: handles }, max, { to: count });
    // Only as many handles as the library counted are read; the rest of the room is still zero. An
    // empty list means that the search has reached its end.
    return this.library.ulongs(handles, this.library.ulongs(count, 1)[0]!).map(toHandle);
  }

  C_FindObjectsFinal(session: Handle): void {
    this.library.call('C_FindObjectsFinal', session);
  }

  /**
   * Sets mechanism and key for the one C_Encrypt that follows on the same session.
   */
  C_EncryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    this.library.call('C_EncryptInit', session, this.mechanism(mechanism), key);
  }

  C_Encrypt(session: Handle, data: Uint8Array): Buffer {
    // Room for 16 bytes of data is 1040. Should that not do, `output` repeats the call with the
    // length the library names, and the result is cut to the real length.
    return this.library.output('C_Encrypt', data.length + CIPHER_ROOM, session, { to: data }, data.length);
  }

  C_DecryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    this.library.call('C_DecryptInit', session, this.mechanism(mechanism), key);
  }

  C_Decrypt(session: Handle, data: Uint8Array): Buffer {
    return this.library.output('C_Decrypt', data.length + CIPHER_ROOM, session, { to: data }, data.length);
  }

  C_DigestInit(session: Handle, mechanism: MechanismRecord): void {
    this.library.call('C_DigestInit', session, this.mechanism(mechanism));
  }

  C_Digest(session: Handle, data: Uint8Array): Buffer {
    // The room doesn't depend on the data, since a digest has a fixed length however long its
    // input is.
    return this.library.output('C_Digest', CIPHER_ROOM, session, { to: data }, data.length);
  }

  C_SignInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    this.library.call('C_SignInit', session, this.mechanism(mechanism), key);
  }

  /**
   * A smaller `room` saves memory where the signature's length is known. One that is too small
   * costs a second call, not the signature.
   */
  C_Sign(session: Handle, data: Uint8Array, room = SIGNATURE_ROOM): Buffer {
    return this.library.output('C_Sign', room, session, { to: data }, data.length);
  }

  /** Holds up the event loop: until it ends, a session takes no search, and others may search through this one. */
  async C_SignAsync(session: Handle, data: Uint8Array, room?: number): Promise<Buffer> {
    return this.C_Sign(session, data, room);
  }

  /**
   * Takes one part of the data. Parts must come in order, after C_SignInit and before C_SignFinal,
   * which gives the signature over all of them.
   */
  C_SignUpdate(session: Handle, data: Uint8Array): void {
    this.library.call('C_SignUpdate', session, { to: data }, data.length);
  }

  C_SignFinal(session: Handle, room = SIGNATURE_ROOM): Buffer {
    return this.library.output('C_SignFinal', room, session);
  }

  C_VerifyInit(session: Handle, mechanism: MechanismRecord, key: Handle): void {
    this.library.call('C_VerifyInit', session, this.mechanism(mechanism), key);
  }

  /**
   * Uses `invoke` instead of `call`, because a signature that doesn't match is an answer here and
   * not a failure.
   */
  C_Verify(session: Handle, data: Uint8Array, signature: Uint8Array): boolean {
    const result = this.library.invoke('C_Verify', [
      session,
      { to: data },
      data.length,
      { to: signature },
      signature.length,
    ]);
    // A wrong length also means that the signature doesn't fit the data. Other results, such as a
    // removed token, throw below and must not pass for a false signature.
    if (result === CKR.SIGNATURE_INVALID || result === CKR.SIGNATURE_LEN_RANGE) return false;
    if (result !== CKR.OK) throw new Pkcs11Error(result, 'C_Verify');
    return true;
  }

  C_GenerateKey(session: Handle, mechanism: MechanismRecord, template: Attribute[]): Handle {
    return this.library.newHandle(
      'C_GenerateKey',
      session,
      this.mechanism(mechanism),
      ...this.template(template),
    );
  }

  C_GenerateKeyPair(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): KeyPairHandles {
    const templates = [...this.template(publicTemplate), ...this.template(privateTemplate)];
    // The library fills two handles here, while `newHandle` has room for only one.
    const pair = this.roomForPair();
    this.library.call(
      'C_GenerateKeyPair',
      session,
      this.mechanism(mechanism),
      ...templates,
      ...pair.pointers,
    );
    return pair.read();
  }

  async C_GenerateKeyPairAsync(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): Promise<KeyPairHandles> {
    // All arguments are encoded before the first await, so the caller may change its templates
    // once it holds the promise.
    const templates = [...this.template(publicTemplate), ...this.template(privateTemplate)];
    const pair = this.roomForPair();
    const args = [this.mechanism(mechanism), ...templates, ...pair.pointers];
    await this.callBeside('C_GenerateKeyPair', session, ...args);
    // The handles are there only after the call has ended, and a failed call throws before this
    // point.
    return pair.read();
  }

  C_UnwrapKey(
    session: Handle,
    mechanism: MechanismRecord,
    unwrappingKey: Handle,
    wrapped: Uint8Array,
    template: Attribute[],
  ): Handle {
    // The wrapped bytes and their length come before the template of the new key, as the C
    // function expects.
    return this.library.newHandle(
      'C_UnwrapKey',
      session,
      this.mechanism(mechanism),
      unwrappingKey,
      { to: wrapped },
      wrapped.length,
      ...this.template(template),
    );
  }

  C_DeriveKey(session: Handle, mechanism: MechanismRecord, baseKey: Handle, template: Attribute[]): Handle {
    return this.library.newHandle(
      'C_DeriveKey',
      session,
      this.mechanism(mechanism),
      baseKey,
      ...this.template(template),
    );
  }

  /**
   * Runs the call in another thread if the library takes that, otherwise right here, holding up
   * the event loop. Either way a failure arrives as a rejected promise.
   */
  private async callBeside(method: FunctionName, ...args: Argument[]): Promise<void> {
    if (this.takesThreads) await this.library.callBeside(method, ...args);
    else this.library.call(method, ...args);
  }

  /**
   * Provides the last two arguments of C_GenerateKeyPair, public key first, and a way to read them
   * afterwards.
   */
  private roomForPair(): { pointers: Pointer[]; read(): KeyPairHandles } {
    const [publicKey, privateKey] = [this.library.ulong(), this.library.ulong()];
    const toKey = (room: Buffer) => toHandle(this.library.ulongs(room, 1)[0]!);
    return {
      pointers: [{ to: publicKey }, { to: privateKey }],
      // Must be called after the library has filled both rooms: before that they hold zeros.
      read: () => ({ publicKey: toKey(publicKey), privateKey: toKey(privateKey) }),
    };
  }

  /**
   * The count is that of the attributes, not of bytes: three attributes give 3, however long their
   * values are.
   */
  private template(template: Attribute[]): [Pointer, number] {
    return [{ to: this.library.structure(attributeFields(template)) }, template.length];
  }

  private mechanism(mechanism: MechanismRecord): Pointer {
    return { to: this.library.structure(mechanismFields(mechanism, this.ulongSize)) };
  }

  /**
   * The length counts UTF-8 bytes, not characters: "pä55" has 5. Without a PIN the pointer is null
   * and the length 0.
   */
  private pin(pin: string | undefined): [Pointer, number] {
    if (pin === undefined) return [NULL, 0];
    const bytes = Buffer.from(pin, 'utf8');
    return [{ to: bytes }, bytes.length];
  }
}
