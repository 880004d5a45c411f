/*
 * Reads attribute values of one object in two rounds of C_GetAttributeValue. The first passes null
 * pointers and learns the lengths; the second passes room for the values that can be had. Both
 * rounds walk the filled structure entry by entry in the order type, pointer, length, so the reads
 * must keep that order.
 */
import koffi from 'koffi';
import { CKR } from './constants';
import { Pkcs11Error } from './error';
import type { NativeLibrary } from './native-library';
import { attributeFields, StructureReader } from './structures';
import type { AttributeAnswer, Handle } from './types';

/** Asks for the lengths first, then for all values in one call. */
export function readAttributes(
  library: NativeLibrary,
  session: Handle,
  object: Handle,
  types: number[],
  partial: boolean,
): AttributeAnswer[] {
  const lengths = askLengths(library, session, object, types, partial);
  const readable = types.flatMap((type, index) => {
    const length = lengths[index];
    // Attributes without a length are left out of the second call: lengths 2, undefined and 4 make
    // two entries.
    return length === undefined ? [] : [{ type, value: Buffer.alloc(length) }];
  });
  const memory = library.structure(attributeFields(readable));
  if (readable.length > 0) {
    library.call('C_GetAttributeValue', session, object, { to: memory }, readable.length);
  }
  // The values lie in the same memory as the entries, so a pointer minus this base is an offset
  // into it.
  const base = koffi.address(memory);
  const reader = new StructureReader(memory, library.ulongSize);
  return types.map((type, index) => {
    // Such a type has no entry in the structure, so the reader must not move on.
    if (lengths[index] === undefined) return { type, value: undefined };
    reader.ulong();
    const start = Number(reader.pointer() - base);
    // Copies the value out of the shared memory, with the length that the second call reported.
    return { type, value: Buffer.from(memory.subarray(start, start + reader.ulong())) };
  });
}

/** The length of each attribute's value, undefined where the token gives none. */
function askLengths(
  library: NativeLibrary,
  session: Handle,
  object: Handle,
  types: number[],
  partial: boolean,
): (number | undefined)[] {
  const memory = library.structure(types.flatMap((type) => [type, { to: undefined }, 0]));
  const result = library.invoke('C_GetAttributeValue', [session, object, { to: memory }, types.length]);
  // With `partial`, these two results still leave usable lengths for the other attributes.
  const isRefusal = result === CKR.ATTRIBUTE_SENSITIVE || result === CKR.ATTRIBUTE_TYPE_INVALID;
  if (result !== CKR.OK && !(partial && isRefusal)) throw new Pkcs11Error(result, 'C_GetAttributeValue');
  // For 4 bytes this is 4294967296, so 0xffffffff counts as unavailable. For 8 bytes, all bits set
  // rounds up to 2 ** 64 as a number, as does the limit, hence `>=`.
  const unavailable = 2 ** (8 * library.ulongSize);
  const reader = new StructureReader(memory, library.ulongSize);
  return types.map(() => {
    reader.ulong();
    reader.pointer();
    const length = reader.ulong();
    // CK_UNAVAILABLE_INFORMATION: all bits set.
    return length >= unavailable - 1 ? undefined : length;
  });
}
