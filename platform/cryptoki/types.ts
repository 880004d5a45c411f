import type { LibraryInfoRecord, SlotInfoRecord, TokenInfoRecord, VersionRecord } from '../../common/token';

/**
 * The PKCS#11 call interface. Everything above it (sessions, objects, tokens) sees only this, so a native
 * library and one written in TypeScript take each other's place. Every return value but CKR_OK becomes a
 * `Pkcs11Error`. Only the calls named `…Async` leave the event loop to others.
 */

/** A slot, session or object handle: eight opaque bytes, most significant first. */
export type Handle = Buffer;

/** One CK_ATTRIBUTE. Whole numbers stand in the library's own `ulongSize`, little-endian. */
export interface Attribute {
  type: number;
  value: Buffer;
}

/** What C_GetAttributeValue gives for one attribute: no value when the token withholds it or lacks it. */
export interface AttributeAnswer {
  type: number;
  value: Buffer | undefined;
}

export type CkVersion = VersionRecord;
export type CkInfo = LibraryInfoRecord;
export type CkSlotInfo = SlotInfoRecord;

/** CK_UNAVAILABLE_INFORMATION stays a large number (all bits of the CK_ULONG set). */
export interface CkTokenInfo extends TokenInfoRecord {
  /** Sixteen characters "YYYYMMDDhhmmss00", empty when the token has no clock. */
  utcTime: string;
}

export interface CkMechanismInfo {
  minKeySize: number;
  maxKeySize: number;
  flags: number;
}

export interface CkSessionInfo {
  slotID: Handle;
  state: number;
  flags: number;
  deviceError: number;
}

/** Which C structure a mechanism parameter stands for. */
export enum MechParams {
  AesCBC = 1,
  AesCCM = 2,
  AesGCM = 3,
  RsaOAEP = 4,
  RsaPSS = 5,
  EcDH = 6,
  AesGCMv240 = 7,
  SignAdditionalContext = 29,
  HashSignAdditionalContext = 30,
}

export type MechanismParameter =
  | Uint8Array
  | { type: MechParams.AesGCM; iv: Uint8Array; ivBits: number; aad: Uint8Array; tagBits: number }
  | { type: MechParams.AesGCMv240; iv: Uint8Array; ivBits: number; aad: Uint8Array; tagBits: number }
  | { type: MechParams.RsaOAEP; hashAlg: number; mgf: number; source: number; sourceData?: Uint8Array }
  | { type: MechParams.RsaPSS; hashAlg: number; mgf: number; saltLen: number }
  | { type: MechParams.EcDH; kdf: number; sharedData?: Uint8Array; publicData?: Uint8Array }
  | { type: MechParams.SignAdditionalContext; hedgeVariant: number; pContext?: Uint8Array }
  | { type: MechParams.HashSignAdditionalContext; hedgeVariant: number; pContext?: Uint8Array; hash: number };

/** CK_MECHANISM. */
export interface MechanismRecord {
  mechanism: number;
  parameter?: MechanismParameter;
}

export interface KeyPairHandles {
  publicKey: Handle;
  privateKey: Handle;
}

/** One loaded PKCS#11 library. After `close` every call throws. */
export interface Cryptoki {
  readonly libPath: string;
  /** Bytes of a CK_ULONG in attribute values: 8, and 4 on Windows. */
  readonly ulongSize: 4 | 8;
  /** Unloads the library. */
  close(): void;
  /** Only the path: a loaded library travels inside token records. */
  toJSON(): { libPath: string };

  C_Initialize(): void;
  C_Finalize(): void;
  C_GetInfo(): CkInfo;
  C_GetSlotList(tokenPresent: boolean): Handle[];
  C_GetSlotInfo(slot: Handle): CkSlotInfo;
  C_GetTokenInfo(slot: Handle): CkTokenInfo;
  C_GetMechanismList(slot: Handle): number[];
  C_GetMechanismInfo(slot: Handle, mechanism: number): CkMechanismInfo;
  /** Gives the label as the token holds it. PINs are UTF-8; an absent PIN asks for the token's own pad. */
  C_InitToken(slot: Handle, soPin: string | undefined, label: string): string;
  C_InitPIN(session: Handle, pin: string | undefined): void;
  C_SetPIN(session: Handle, oldPin: string | undefined, newPin: string | undefined): void;

  C_OpenSession(slot: Handle, flags: number): Handle;
  C_CloseSession(session: Handle): void;
  C_CloseAllSessions(slot: Handle): void;
  C_GetSessionInfo(session: Handle): CkSessionInfo;
  C_Login(session: Handle, userType: number, pin: string | undefined): void;
  C_Logout(session: Handle): void;
  C_GenerateRandom(session: Handle, length: number): Buffer;

  C_CreateObject(session: Handle, template: Attribute[]): Handle;
  C_CopyObject(session: Handle, object: Handle, template: Attribute[]): Handle;
  C_DestroyObject(session: Handle, object: Handle): void;
  /**
   * All of `types` in one call. Throws what the library answers, so CKR_ATTRIBUTE_SENSITIVE and
   * CKR_ATTRIBUTE_TYPE_INVALID too, unless `partial`: then such an attribute simply has no value.
   */
  C_GetAttributeValue(session: Handle, object: Handle, types: number[], partial?: boolean): AttributeAnswer[];
  C_SetAttributeValue(session: Handle, object: Handle, template: Attribute[]): void;
  C_FindObjectsInit(session: Handle, template: Attribute[]): void;
  C_FindObjects(session: Handle, max: number): Handle[];
  C_FindObjectsFinal(session: Handle): void;

  C_EncryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void;
  C_Encrypt(session: Handle, data: Uint8Array): Buffer;
  C_DecryptInit(session: Handle, mechanism: MechanismRecord, key: Handle): void;
  C_Decrypt(session: Handle, data: Uint8Array): Buffer;
  C_DigestInit(session: Handle, mechanism: MechanismRecord): void;
  C_Digest(session: Handle, data: Uint8Array): Buffer;
  C_SignInit(session: Handle, mechanism: MechanismRecord, key: Handle): void;
  /** `room`: the longest signature to expect, in bytes. */
  C_Sign(session: Handle, data: Uint8Array, room?: number): Buffer;
  C_SignUpdate(session: Handle, data: Uint8Array): void;
  C_SignFinal(session: Handle, room?: number): Buffer;
  C_VerifyInit(session: Handle, mechanism: MechanismRecord, key: Handle): void;
  /** False for CKR_SIGNATURE_INVALID and CKR_SIGNATURE_LEN_RANGE; every other failure throws. */
  C_Verify(session: Handle, data: Uint8Array, signature: Uint8Array): boolean;

  C_GenerateKey(session: Handle, mechanism: MechanismRecord, template: Attribute[]): Handle;
  C_GenerateKeyPair(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): KeyPairHandles;
  C_UnwrapKey(
    session: Handle,
    mechanism: MechanismRecord,
    unwrappingKey: Handle,
    wrapped: Uint8Array,
    template: Attribute[],
  ): Handle;
  C_DeriveKey(session: Handle, mechanism: MechanismRecord, baseKey: Handle, template: Attribute[]): Handle;

  /*
   * The calls that may take seconds, with the same outcome, beside the event loop as far as the library can. `runCall`
   * keeps account of them.
   */
  C_InitTokenAsync(slot: Handle, soPin: string | undefined, label: string): Promise<string>;
  C_InitPINAsync(session: Handle, pin: string | undefined): Promise<void>;
  C_SetPINAsync(session: Handle, oldPin: string | undefined, newPin: string | undefined): Promise<void>;
  C_LoginAsync(session: Handle, userType: number, pin: string | undefined): Promise<void>;
  C_SignAsync(session: Handle, data: Uint8Array, room?: number): Promise<Buffer>;
  C_GenerateKeyPairAsync(
    session: Handle,
    mechanism: MechanismRecord,
    publicTemplate: Attribute[],
    privateTemplate: Attribute[],
  ): Promise<KeyPairHandles>;
}
