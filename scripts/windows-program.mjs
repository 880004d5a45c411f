import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { root } from './setup.mjs';

/**
 * On Windows, `node scripts/windows-program.mjs PROGRAM` makes the program that runs the main process: Node.js under
 * a name of its own, and without a console. With the path of a CommonJS script behind it, it makes a console program
 * that holds this script.
 */

const [program, script] = process.argv.slice(2);

const executable = NtExecutable.from(readFileSync(process.execPath), { ignoreCert: true });
const resources = NtExecutableResource.from(executable);
if (script) addScript();
else {
  nameProgram();
  const SUBSYSTEM_WINDOWS = 2;
  executable.newHeader.optionalHeader.subsystem = SUBSYSTEM_WINDOWS;
}
resources.outputResource(executable);
const bytes = Buffer.from(executable.generate());
if (script) {
  // Node.js looks for a script inside itself only when this sign is turned.
  const SIGN = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';
  bytes[bytes.indexOf(SIGN) + SIGN.length] = '1'.charCodeAt(0);
}
// Nobody can write to a program that runs, and a build may come while this one does.
if (!existsSync(program) || !bytes.equals(readFileSync(program))) writeFileSync(program, bytes);

function addScript() {
  const [settings, container] = ['json', 'blob'].map((ending) => `${program}.${ending}`);
  writeFileSync(
    settings,
    JSON.stringify({ main: script, output: container, disableExperimentalSEAWarning: true }),
  );
  execFileSync(process.execPath, ['--experimental-sea-config', settings], { stdio: 'pipe' });
  const RT_RCDATA = 10;
  const bin = readFileSync(container);
  resources.entries.push({ type: RT_RCDATA, id: 'NODE_SEA_BLOB', lang: 0, codepage: 0, bin });
  for (const file of [settings, container]) rmSync(file);
}

/** Browsers ask with the description whether they may open the program, and the task manager lists it by that. */
function nameProgram() {
  const { productName, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const [names] = Resource.VersionInfo.fromEntries(resources.entries);
  const [language] = names.getAllLanguagesForStringValues();
  names.setFileVersion(version, language.lang);
  names.setProductVersion(version, language.lang);
  // The copyright stays that of Node.js.
  names.setStringValues(language, {
    CompanyName: 'Halvern',
    FileDescription: productName,
    ProductName: productName,
    InternalName: productName,
    OriginalFilename: `${productName}.exe`,
  });
  names.outputToResourceEntries(resources.entries);

  const [icons] = Resource.IconGroupEntry.fromEntries(resources.entries);
  const image = readFileSync(join(root, 'assets/icons/hv-blue-256.png'));
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, icons.id, icons.lang, [
    Data.RawIconItem.from(image, 256, 256, 32),
  ]);
}
