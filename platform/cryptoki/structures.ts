import { type Attribute, type CkVersion, type MechanismRecord, MechParams } from './types';

/** Bytes of a CK_ULONG. Only Windows has four, and it packs its structures. */
export type UlongSize = 4 | 8;

const POINTER_SIZE = 8;

/** One field of a structure: a CK_ULONG, or a pointer to bytes or to a further structure. */
export type Field = number | { to: Uint8Array | Field[] | undefined };

const sizeOf = (fields: Field[], ulongSize: UlongSize) =>
  fields.reduce<number>((size, field) => size + (typeof field === 'number' ? ulongSize : POINTER_SIZE), 0);

// Libraries read a CK_ULONG straight from where an attribute's value lies. An empty value gets room too,
// since its pointer must not be null.
const roomFor = (size: number) => Math.ceil(Math.max(size, 1) / 8) * 8;

function totalSize(target: Uint8Array | Field[], ulongSize: UlongSize): number {
  if (target instanceof Uint8Array) return roomFor(target.length);
  return target.reduce<number>(
    (size, field) => size + (typeof field === 'number' || !field.to ? 0 : totalSize(field.to, ulongSize)),
    roomFor(sizeOf(target, ulongSize)),
  );
}

/**
 * Writes a structure and all that it points to into one buffer. Whoever passes the buffer to a call thereby
 * keeps everything alive until the call returns.
 */
export function writeStructure(
  structure: Field[],
  ulongSize: UlongSize,
  addressOf: (bytes: Buffer) => bigint,
): Buffer {
  const memory = Buffer.alloc(totalSize(structure, ulongSize));
  const base = addressOf(memory);
  let free = 0;

  const place = (target: Uint8Array | Field[]): number => {
    const start = free;
    if (target instanceof Uint8Array) {
      free += roomFor(target.length);
      memory.set(target, start);
      return start;
    }
    free += roomFor(sizeOf(target, ulongSize));
    let position = start;
    for (const field of target) {
      if (typeof field === 'number') {
        ulongBytes(field, ulongSize).copy(memory, position);
        position += ulongSize;
      } else {
        if (field.to) memory.writeBigUInt64LE(base + BigInt(place(field.to)), position);
        position += POINTER_SIZE;
      }
    }
    return start;
  };
  place(structure);
  return memory;
}

/** A CK_ULONG as it lies in memory. */
export function ulongBytes(value: number, size: UlongSize): Buffer {
  const bytes = Buffer.alloc(size);
  if (size === 4) bytes.writeUInt32LE(value);
  else bytes.writeBigUInt64LE(BigInt(value));
  return bytes;
}

/** Reads the fields of an information structure one after the other. */
export class StructureReader {
  private position = 0;

  constructor(
    private readonly bytes: Buffer,
    private readonly ulongSize: UlongSize,
  ) {}

  ulong(): number {
    return Number(this.bigUlong());
  }

  bigUlong(): bigint {
    const isPacked = this.ulongSize === 4;
    if (!isPacked) this.position = Math.ceil(this.position / 8) * 8;
    const value = isPacked
      ? BigInt(this.bytes.readUInt32LE(this.position))
      : this.bytes.readBigUInt64LE(this.position);
    this.position += this.ulongSize;
    return value;
  }

  pointer(): bigint {
    const value = this.bytes.readBigUInt64LE(this.position);
    this.position += POINTER_SIZE;
    return value;
  }

  /** Fixed fields are filled up with blanks; some libraries fill with zeros instead. */
  text(length: number): string {
    const text = this.bytes.toString('utf8', this.position, this.position + length);
    this.position += length;
    return text.replace(/[ \0]+$/, '');
  }

  version(): CkVersion {
    const [major = 0, minor = 0] = this.bytes.subarray(this.position, this.position + 2);
    this.position += 2;
    return { major, minor };
  }
}

/** As much of a token's label as CK_TOKEN_INFO holds. */
export function padLabel(label: string): Buffer {
  const padded = Buffer.alloc(32, ' ');
  // `write` never cuts a character in two.
  padded.write(label);
  return padded;
}

const lengthOf = (bytes: Uint8Array | undefined) => bytes?.length ?? 0;

/** CK_ATTRIBUTE[] */
export function attributeFields(template: Attribute[]): Field[] {
  return template.flatMap(({ type, value }) => [type, { to: value }, value.length]);
}

/** CK_MECHANISM */
export function mechanismFields({ mechanism, parameter }: MechanismRecord, ulongSize: UlongSize): Field[] {
  if (parameter === undefined) return [mechanism, { to: undefined }, 0];
  if (parameter instanceof Uint8Array) return [mechanism, { to: parameter }, parameter.length];
  const fields = parameterFields(parameter);
  return [mechanism, { to: fields }, sizeOf(fields, ulongSize)];
}

type ParameterStructure = Exclude<MechanismRecord['parameter'], Uint8Array | undefined>;

function parameterFields(parameter: ParameterStructure): Field[] {
  switch (parameter.type) {
    // Before Cryptoki 2.40 CK_GCM_PARAMS had no ulIvBits.
    case MechParams.AesGCM: {
      const { iv, aad, tagBits } = parameter;
      return [{ to: iv }, iv.length, { to: aad }, aad.length, tagBits];
    }
    case MechParams.AesGCMv240: {
      const { iv, ivBits, aad, tagBits } = parameter;
      return [{ to: iv }, iv.length, ivBits, { to: aad }, aad.length, tagBits];
    }
    case MechParams.RsaOAEP: {
      const { hashAlg, mgf, source, sourceData } = parameter;
      return [hashAlg, mgf, source, { to: sourceData }, lengthOf(sourceData)];
    }
    case MechParams.RsaPSS:
      return [parameter.hashAlg, parameter.mgf, parameter.saltLen];
    case MechParams.EcDH: {
      const { kdf, sharedData, publicData } = parameter;
      return [kdf, lengthOf(sharedData), { to: sharedData }, lengthOf(publicData), { to: publicData }];
    }
    case MechParams.SignAdditionalContext:
      return contextFields(parameter);
    case MechParams.HashSignAdditionalContext:
      return [...contextFields(parameter), parameter.hash];
  }
}

function contextFields({ hedgeVariant, pContext }: { hedgeVariant: number; pContext?: Uint8Array }): Field[] {
  return [hedgeVariant, { to: pContext }, lengthOf(pContext)];
}
