/*
 * Writes a number as eight big-endian bytes: 258 becomes 0000000000000102.
 */
import type { Handle } from './types';

export function toHandle(value: number | bigint): Handle {
  const handle = Buffer.alloc(8);
  handle.writeBigUInt64BE(BigInt(value));
  return handle;
}
