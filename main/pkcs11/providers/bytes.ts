import * as core from 'webcrypto-core';
import { Assert } from '../assert';

export function toBytes(data: BufferSource): Uint8Array {
  return core.BufferSourceConverter.toUint8Array(data);
}

/** A copy: `Buffer` keeps small byte strings in a shared pool. */
export function toArrayBuffer(data: Uint8Array): ArrayBuffer {
  return new Uint8Array(data).buffer;
}

export function toBase64url(data: Uint8Array): string {
  return Buffer.from(data).toString('base64url');
}

/** The bytes of a member of a JSON web key. */
export function readMember<N extends string>(jwk: { [name in N]?: string }, name: N): Buffer {
  const value = jwk[name];
  Assert.requiredParameter(value, name);
  return Buffer.from(value!, 'base64url');
}
