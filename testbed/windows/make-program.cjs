const { execFileSync } = require('node:child_process');
const { readFileSync, writeFileSync } = require('node:fs');
const koffi = require('@koromix/koffi-win32-x64');

/** Runs on Windows: makes a program of its own out of Node.js and one script. */

const [script, program] = process.argv.slice(2);

const settings = `${program}.json`;
const blobFile = `${program}.blob`;
writeFileSync(
  settings,
  JSON.stringify({ main: script, output: blobFile, disableExperimentalSEAWarning: true }),
);
execFileSync(process.execPath, ['--experimental-sea-config', settings]);
const blob = readFileSync(blobFile);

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
if (!update(handle, RT_RCDATA, 'NODE_SEA_BLOB', 0, blob, blob.length) || !end(handle, false)) {
  throw new Error(`${program} did not take the script`);
}
