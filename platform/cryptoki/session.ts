/*
 * Wraps one open PKCS#11 session so that callers work with objects, attribute templates and
 * mechanism names instead of handles and records. Templates and mechanisms are converted first,
 * then the library is called with the session's handle, and new handles come back as objects tied
 * to this session. The Async methods go through `runCall`, which lets others see that the library
 * is busy and wait for it. Signing, verifying, ciphers and digests take two steps: creating one
 * starts the operation in the library, and the returned functions carry it out.
 */
import { Collection } from './collection';
import { CKU } from './constants';
import { HandleObject } from './handle-object';
import { type MechanismType, toMechanismRecord } from './mechanism-record';
import { runCall } from './running-calls';
import { type AttributeTemplate, encodeAttributes, Template } from './template';
import { PrivateKeyObject, PublicKeyObject, SecretKeyObject, TokenObject } from './token-object';
import { tryTwice } from './try-twice';
import type { Attribute, CkSessionInfo, Cryptoki, Handle, KeyPairHandles } from './types';

/**
 * How many handles one C_FindObjects may return; a larger result takes several calls.
 */
const HANDLES_PER_CALL = 256;

export interface KeyPairObjects {
  publicKey: PublicKeyObject;
  privateKey: PrivateKeyObject;
}

/**
 * The objects of a search, made from their handles when they are asked for.
 */
class ObjectCollection extends Collection<TokenObject> {
  constructor(
    handles: Handle[],
    private readonly session: Session,
  ) {
    super(handles, session.lib, TokenObject);
  }

  /**
   * Gives the object this session, through which its attributes can be reached, and not merely the
   * library.
   */
  override items(index: number): TokenObject {
    return new TokenObject(this.innerItems[index]!, this.session);
  }
}

/** An open session on a slot. An operation starts when it is created and ends with `once`. */
export class Session<Slot = unknown> extends HandleObject {
  constructor(
    handle: Handle,
    readonly slot: Slot,
    lib: Cryptoki,
  ) {
    super(handle, lib);
  }

  /** Without a PIN the token asks for it on its own pad. */
  login(pin?: string, userType: number = CKU.USER): void {
    this.lib.C_Login(this.handle, userType, pin);
  }

  loginAsync(pin?: string, userType: number = CKU.USER): Promise<void> {
    // Registered as running, because closing the session or the library under this call could end
    // the program.
    return runCall(this.lib, (lib) => lib.C_LoginAsync(this.handle, userType, pin));
  }

  logout(): void {
    this.lib.C_Logout(this.handle);
  }

  /**
   * Doesn't wait for calls that still run beside the event loop; await `waitForCalls` before it.
   */
  close(): void {
    this.lib.C_CloseSession(this.handle);
  }

  initPin(pin?: string): void {
    this.lib.C_InitPIN(this.handle, pin);
  }

  initPinAsync(pin?: string): Promise<void> {
    return runCall(this.lib, (lib) => lib.C_InitPINAsync(this.handle, pin));
  }

  setPin(oldPin?: string, newPin?: string): void {
    this.lib.C_SetPIN(this.handle, oldPin, newPin);
  }

  setPinAsync(oldPin?: string, newPin?: string): Promise<void> {
    return runCall(this.lib, (lib) => lib.C_SetPINAsync(this.handle, oldPin, newPin));
  }

  getInfo(): CkSessionInfo {
    return this.lib.C_GetSessionInfo(this.handle);
  }

  /** One of CKS. */
  get state(): number {
    return this.getInfo().state;
  }

  generateRandom(length: number): Buffer {
    return this.lib.C_GenerateRandom(this.handle, length);
  }

  /** All objects that match, in the library's order. The search is over by then: a session admits no second one. */
  find(template: AttributeTemplate = {}): Collection<TokenObject> {
    // Encoded once, ahead of the search, so a template that can't be encoded throws before the
    // library is asked.
    const wanted = this.encode(template);
    return new ObjectCollection(
      tryTwice(() => this.search(wanted)),
      this,
    );
  }

  create(template: AttributeTemplate): TokenObject {
    return new TokenObject(this.lib.C_CreateObject(this.handle, this.encode(template)), this);
  }

  /**
   * The template holds the attributes in which the copy is to differ from the original.
   */
  copy(object: HandleObject, template: AttributeTemplate): TokenObject {
    const handle = this.lib.C_CopyObject(this.handle, object.handle, this.encode(template));
    return new TokenObject(handle, this);
  }

  destroy(object: HandleObject): void {
    this.lib.C_DestroyObject(this.handle, object.handle);
  }

  generateKey(mechanism: MechanismType, template: AttributeTemplate): SecretKeyObject {
    // An unknown mechanism name throws a TypeError here, before the library is called.
    const record = toMechanismRecord(mechanism);
    return new SecretKeyObject(this.lib.C_GenerateKey(this.handle, record, this.encode(template)), this);
  }

  generateKeyPair(
    mechanism: MechanismType,
    publicTemplate: AttributeTemplate,
    privateTemplate: AttributeTemplate,
  ): KeyPairObjects {
    const record = toMechanismRecord(mechanism);
    // Public template first, the order that the library's method expects.
    const templates = [this.encode(publicTemplate), this.encode(privateTemplate)] as const;
    return this.toObjects(this.lib.C_GenerateKeyPair(this.handle, record, ...templates));
  }

  async generateKeyPairAsync(
    mechanism: MechanismType,
    publicTemplate: AttributeTemplate,
    privateTemplate: AttributeTemplate,
  ): Promise<KeyPairObjects> {
    const { handle } = this;
    const record = toMechanismRecord(mechanism);
    const templates = [this.encode(publicTemplate), this.encode(privateTemplate)] as const;
    // The objects are made only once the call has ended, since the handles don't exist earlier.
    return this.toObjects(
      await runCall(this.lib, (lib) => lib.C_GenerateKeyPairAsync(handle, record, ...templates)),
    );
  }

  unwrapKey(
    mechanism: MechanismType,
    key: HandleObject,
    wrapped: Uint8Array,
    template: AttributeTemplate,
  ): TokenObject {
    const record = toMechanismRecord(mechanism);
    // `key` is the key that unwraps; the template describes the one that comes out.
    const handle = this.lib.C_UnwrapKey(this.handle, record, key.handle, wrapped, this.encode(template));
    return new TokenObject(handle, this);
  }

  deriveKey(mechanism: MechanismType, key: HandleObject, template: AttributeTemplate): SecretKeyObject {
    const record = toMechanismRecord(mechanism);
    const handle = this.lib.C_DeriveKey(this.handle, record, key.handle, this.encode(template));
    return new SecretKeyObject(handle, this);
  }

  /**
   * The operation is open on the session from here on. Finish it either with `once` alone, or with
   * any number of `update` calls and then `final`.
   */
  createSign(mechanism: MechanismType, key: HandleObject) {
    const { handle, lib } = this;
    lib.C_SignInit(handle, toMechanismRecord(mechanism), key.handle);
    return {
      once: (data: Uint8Array) => lib.C_Sign(handle, data),
      update: (data: Uint8Array) => lib.C_SignUpdate(handle, data),
      final: () => lib.C_SignFinal(handle),
    };
  }

  createVerify(mechanism: MechanismType, key: HandleObject) {
    this.lib.C_VerifyInit(this.handle, toMechanismRecord(mechanism), key.handle);
    return {
      // Resolves a mismatch to false, while other failures throw.
      once: (data: Uint8Array, signature: Uint8Array) => this.lib.C_Verify(this.handle, data, signature),
    };
  }

  createCipher(mechanism: MechanismType, key: HandleObject) {
    this.lib.C_EncryptInit(this.handle, toMechanismRecord(mechanism), key.handle);
    return { once: (data: Uint8Array) => this.lib.C_Encrypt(this.handle, data) };
  }

  createDecipher(mechanism: MechanismType, key: HandleObject) {
    this.lib.C_DecryptInit(this.handle, toMechanismRecord(mechanism), key.handle);
    return { once: (data: Uint8Array) => this.lib.C_Decrypt(this.handle, data) };
  }

  createDigest(mechanism: MechanismType) {
    this.lib.C_DigestInit(this.handle, toMechanismRecord(mechanism));
    return { once: (data: Uint8Array) => this.lib.C_Digest(this.handle, data) };
  }

  /**
   * Keeps the library and the slot out of the JSON: a session with handle 1 becomes { handle:
   * '0000000000000001' }.
   */
  toJSON(): { handle: string } {
    return { handle: this.handle.toString('hex') };
  }

  private toObjects({ publicKey, privateKey }: KeyPairHandles): KeyPairObjects {
    return {
      publicKey: new PublicKeyObject(publicKey, this),
      privateKey: new PrivateKeyObject(privateKey, this),
    };
  }

  private search(wanted: Attribute[]): Handle[] {
    try {
      // Inside the `try` on purpose: if an older search is still open and this is refused, the
      // `finally` closes that one, so a later search can start.
      this.lib.C_FindObjectsInit(this.handle, wanted);
      const handles: Handle[] = [];
      for (;;) {
        const next = this.lib.C_FindObjects(this.handle, HANDLES_PER_CALL);
        // Only an empty batch ends the loop, not a short one. For 500 objects the calls give 256,
        // 244 and 0 handles.
        if (next.length === 0) return handles;
        handles.push(...next);
      }
    } finally {
      // Runs after success and failure alike. It swallows its own errors, so it can't replace the
      // result or the error of the search.
      this.endSearch();
    }
  }

  /** Also one that an earlier failure left open: it would refuse all others. */
  private endSearch(): void {
    try {
      this.lib.C_FindObjectsFinal(this.handle);
    } catch {
      // What was found counts all the same.
    }
  }

  private encode(template: AttributeTemplate): Attribute[] {
    // The width of a CK_ULONG goes along, since numeric attributes have to be written in the size
    // this library reads.
    return encodeAttributes(Template.toPkcs11(template), this.lib.ulongSize);
  }
}
