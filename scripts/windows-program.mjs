import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import koffi from 'koffi';

/** `node scripts/windows-program.mjs SCRIPT PROGRAM` on Windows: makes a program of Node.js and one CommonJS script. */

const [script, program] = process.argv.slice(2);

const [settings, container] = ['json', 'blob'].map((ending) => `${program}.${ending}`);
writeFileSync(
  settings,
  JSON.stringify({ main: script, output: container, disableExperimentalSEAWarning: true }),
);
execFileSync(process.execPath, ['--experimental-sea-config', settings], { stdio: 'pipe' });
const content = readFileSync(container);
for (const file of [settings, container]) rmSync(file);

// Node.js looks for a script inside itself only when this sign is turned.
const SIGN = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';
const bytes = readFileSync(process.execPath);
bytes[bytes.indexOf(SIGN) + SIGN.length] = '1'.charCodeAt(0);
writeFileSync(program, bytes);

const RT_RCDATA = 10;
const kernel = koffi.load('kernel32.dll');
const begin = kernel.func('void *BeginUpdateResourceW(str16 file, bool clear)');
const update = kernel.func(
  'bool UpdateResourceW(void *update, uintptr_t type, str16 name, uint16_t language, const void *data, uint32_t size)',
);
const end = kernel.func('bool EndUpdateResourceW(void *update, bool discard)');
const handle = begin(program, false);
if (!update(handle, RT_RCDATA, 'NODE_SEA_BLOB', 0, content, content.length) || !end(handle, false)) {
  throw new Error(`${program} did not take the script`);
}
