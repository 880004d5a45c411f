import koffi from 'koffi';

/** The registry of Windows. Keys begin with "HKCU" or "HKLM", and a key's own value has an empty name. */
export interface Registry {
  /** Numbers come in decimal, bytes in hex, and the texts of a list parted by null characters. */
  read(key: string, name: string): string | undefined;
  /** Makes the key too where it isn't there. */
  write(key: string, name: string, text: string): void;
}

/** The handles that Windows has given its roots, as signed numbers. */
const ROOTS: Record<string, number> = { HKCU: -0x7fffffff, HKLM: -0x7ffffffe };

const REG_SZ = 1;
const REG_EXPAND_SZ = 2;
const REG_DWORD = 4;
const REG_MULTI_SZ = 7;
const ANY_TYPE = 0xffff;
const KEY_SET_VALUE = 2;

/** Many companies forbid `reg.exe`, but no program can do without these functions. */
function loadFunctions() {
  const advapi = koffi.load('advapi32.dll');
  return {
    get: advapi.func(
      `int32_t RegGetValueW(intptr_t root, str16 key, str16 name, uint32_t flags, _Out_ uint32_t *type, void *data,
        _Inout_ uint32_t *size)`,
    ),
    create: advapi.func(
      `int32_t RegCreateKeyExW(intptr_t root, str16 key, uint32_t reserved, void *className, uint32_t options,
        uint32_t access, void *security, _Out_ intptr_t *handle, void *disposition)`,
    ),
    set: advapi.func(
      `int32_t RegSetValueExW(intptr_t handle, str16 name, uint32_t reserved, uint32_t type, const void *data,
        uint32_t size)`,
    ),
    close: advapi.func('int32_t RegCloseKey(intptr_t handle)'),
  };
}

let functions: ReturnType<typeof loadFunctions> | undefined;

export const registry: Registry = {
  read(key, name) {
    functions ??= loadFunctions();
    const type = [0];
    const size = [0];
    const get = (data: Buffer | null) =>
      functions!.get(...split(key), name, ANY_TYPE, type, data, size) === 0;
    if (!get(null)) return undefined;
    const data = Buffer.alloc(size[0]!);
    return get(data) ? toText(type[0]!, data.subarray(0, size[0])) : undefined;
  },

  write(key, name, text) {
    functions ??= loadFunctions();
    const handle = [0];
    check(key, functions.create(...split(key), 0, null, 0, KEY_SET_VALUE, null, handle, null));
    try {
      const data = Buffer.from(`${text}\0`, 'utf16le');
      check(key, functions.set(handle[0], name, 0, REG_SZ, data, data.length));
    } finally {
      functions.close(handle[0]);
    }
  },
};

function split(key: string): [root: number, path: string] {
  const end = key.indexOf('\\');
  return [ROOTS[key.slice(0, end)]!, key.slice(end + 1)];
}

function toText(type: number, data: Buffer): string {
  switch (type) {
    case REG_SZ:
    case REG_EXPAND_SZ:
    case REG_MULTI_SZ:
      return data.toString('utf16le').replace(/\0+$/, '');
    case REG_DWORD:
      return String(data.readUInt32LE());
    default:
      return data.toString('hex');
  }
}

function check(key: string, result: number): void {
  if (result !== 0) throw new Error(`Windows refuses to write to ${key}: error ${result}`);
}
