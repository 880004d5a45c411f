import { promisify } from 'node:util';
import koffi, { type LibraryHandle } from 'koffi';
import { CKR } from './constants';
import { Pkcs11Error } from './error';
import { type FunctionName, functionList } from './functions';
import { toHandle } from './handle';
import { type Field, StructureReader, type UlongSize, ulongBytes, writeStructure } from './structures';
import type { Handle } from './types';

/** A pointer argument: the bytes it leads to, or undefined for a null pointer. */
export type Pointer = { to: Uint8Array | undefined };
export type Argument = number | Handle | Pointer;

export const NULL: Pointer = { to: undefined };

type NativeFunction = ReturnType<LibraryHandle['func']>;

const ARGUMENT_TYPES: Record<string, string> = { u: 'ulong', b: 'uint8', p: 'void *' };
/** Larger than every information structure. */
const INFO_SIZE = 256;

/** Made once: koffi keeps every type for good, and libraries are loaded again and again. */
const prototypes = functionList.map(([, parameters]) =>
  koffi.proto(
    'ulong',
    [...parameters].map((parameter) => ARGUMENT_TYPES[parameter]!),
  ),
);

function bindFunctions(library: LibraryHandle, ulongSize: UlongSize): Map<FunctionName, NativeFunction> {
  const list = Buffer.alloc(8);
  const result = Number(library.func('C_GetFunctionList', 'ulong', ['void *'])(list));
  if (result !== CKR.OK) throw new Pkcs11Error(result, 'C_GetFunctionList');
  const start = ulongSize === 4 ? 2 : 8;
  const functions = new Map<FunctionName, NativeFunction>();
  functionList.forEach(([name, parameters], index) => {
    if (parameters === '') return;
    const pointer = koffi.decode(list.readBigUInt64LE(), start + index * 8, 'void *');
    if (pointer) functions.set(name, koffi.decode(pointer, prototypes[index]!));
  });
  return functions;
}

/** A loaded library file: its functions, and the ways in which they give their results. */
export class NativeLibrary {
  readonly ulongSize: UlongSize = process.platform === 'win32' ? 4 : 8;
  private readonly library: LibraryHandle;
  private functions: Map<FunctionName, NativeFunction> | undefined;

  constructor(path: string) {
    try {
      this.library = koffi.load(path);
    } catch (cause) {
      throw new Error(`${path} can't be loaded: ${(cause as Error).message}`, { cause });
    }
    this.functions = bindFunctions(this.library, this.ulongSize);
  }

  close(): void {
    if (!this.functions) return;
    this.functions = undefined;
    this.library.unload();
  }

  invoke(method: FunctionName, args: Argument[]): number {
    return Number(this.find(method)(...args.map(toValue)));
  }

  call(method: FunctionName, ...args: Argument[]): void {
    const result = this.invoke(method, args);
    if (result !== CKR.OK) throw new Pkcs11Error(result, method);
  }

  /** `call` in another thread, which only a library that was initialised for several may get. */
  async callBeside(method: FunctionName, ...args: Argument[]): Promise<void> {
    const values = args.map(toValue);
    try {
      const result = Number(await promisify(this.find(method).async)(...values));
      if (result !== CKR.OK) throw new Pkcs11Error(result, method);
    } finally {
      // A buffer that nobody needed any more could be collected while the library reads it.
      values.length = 0;
    }
  }

  /** For functions whose last argument takes the new handle. */
  newHandle(method: FunctionName, ...args: Argument[]): Handle {
    const handle = this.ulong();
    this.call(method, ...args, { to: handle });
    return toHandle(this.ulongs(handle, 1)[0]!);
  }

  /** For functions whose last argument is the structure to fill. */
  readInfo(method: FunctionName, ...args: Argument[]): StructureReader {
    const info = Buffer.alloc(INFO_SIZE);
    this.call(method, ...args, { to: info });
    return new StructureReader(info, this.ulongSize);
  }

  /** For functions whose last two arguments take a list and its length. */
  readList(method: FunctionName, ...args: Argument[]): bigint[] {
    const count = this.ulong();
    // A library may look for new readers only when it is asked for the length alone.
    this.call(method, ...args, NULL, { to: count });
    const length = Number(this.ulongs(count, 1)[0]);
    if (length === 0) return [];
    const list = Buffer.alloc(length * this.ulongSize);
    this.call(method, ...args, { to: list }, { to: count });
    return this.ulongs(list, this.ulongs(count, 1)[0]!);
  }

  /**
   * For functions whose last two arguments take bytes and their length. They get ample room at once: asking
   * for the length first would make some tokens work, and ask for a touch, twice.
   */
  output(method: FunctionName, room: number, ...args: Argument[]): Buffer {
    const length = this.ulong(room);
    let bytes = Buffer.alloc(room);
    let result = this.invoke(method, [...args, { to: bytes }, { to: length }]);
    if (result === CKR.BUFFER_TOO_SMALL) {
      bytes = Buffer.alloc(Number(this.ulongs(length, 1)[0]));
      result = this.invoke(method, [...args, { to: bytes }, { to: length }]);
    }
    if (result !== CKR.OK) throw new Pkcs11Error(result, method);
    return Buffer.from(bytes.subarray(0, Number(this.ulongs(length, 1)[0])));
  }

  /** A structure and all that it points to, to pass to a call. */
  structure(fields: Field[]): Buffer {
    return writeStructure(fields, this.ulongSize, koffi.address);
  }

  /** Room for one CK_ULONG that a call fills in. */
  ulong(value = 0): Buffer {
    return ulongBytes(value, this.ulongSize);
  }

  ulongs(bytes: Buffer, count: number | bigint): bigint[] {
    const reader = new StructureReader(bytes, this.ulongSize);
    return Array.from({ length: Number(count) }, () => reader.bigUlong());
  }

  private find(method: FunctionName): NativeFunction {
    if (!this.functions) throw new Pkcs11Error(CKR.CRYPTOKI_NOT_INITIALIZED, method);
    const call = this.functions.get(method);
    if (!call) throw new Pkcs11Error(CKR.FUNCTION_NOT_SUPPORTED, method);
    return call;
  }
}

function toValue(argument: Argument): unknown {
  if (typeof argument === 'number') return argument;
  if (Buffer.isBuffer(argument)) return argument.readBigUInt64BE();
  // An empty buffer has no address, and a null pointer would mean something else.
  return argument.to?.length === 0 ? Buffer.alloc(1) : (argument.to ?? null);
}
