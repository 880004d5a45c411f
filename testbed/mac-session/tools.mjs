import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { compile } from './apple-script.mjs';
import { digestOf, open, register, signatureFile, unregister } from './launch-services.mjs';
import { launchctl } from './launchd.mjs';
import { parsePropertyList, toPropertyList } from './property-list.mjs';

/** The tools of macOS for applications and login items. The first argument names the tool. */

const tools = { osacompile, plutil, codesign, launchctl, lsregister, open: ([item]) => open(item) };

/** As there: a script that takes files becomes a "droplet", which claims files of every kind. */
function osacompile([option, application, ...lines]) {
  // The real one may wait for the end of its input, too.
  readFileSync(0);
  if (option !== '-o' || !application.endsWith('.app')) throw new Error('It makes applications alone');
  if (lines.some((part, index) => index % 2 === 0 && part !== '-e')) throw new Error('Unknown option');
  const script = compile(lines.filter((_, index) => index % 2 === 1).join('\n'));
  const program = script.open ? 'droplet' : 'applet';
  const everyFile = { CFBundleTypeExtensions: ['*'], CFBundleTypeRole: 'Viewer' };
  const description = {
    CFBundleExecutable: program,
    CFBundleName: basename(application, '.app'),
    CFBundlePackageType: 'APPL',
    ...(script.open && { CFBundleDocumentTypes: [everyFile] }),
  };
  const contents = join(application, 'Contents');
  for (const folder of ['MacOS', 'Resources/Scripts']) mkdirSync(join(contents, folder), { recursive: true });
  writeFileSync(join(contents, 'Info.plist'), toPropertyList(description));
  writeFileSync(join(contents, 'Resources/Scripts/main.scpt'), JSON.stringify(script));
  copyFileSync('/bin/true', join(contents, 'MacOS', program));
  codesign(['--force', '--sign', '-', application]);
}

function plutil([command, key, ...rest]) {
  const file = rest.at(-1);
  const values = parsePropertyList(readFileSync(file, 'utf8'));
  if (command === '-remove') {
    if (!(key in values)) throw new Error(`${file}: Could not modify plist, error: No value to remove`);
    delete values[key];
  } else if (command === '-insert') {
    if (key in values) throw new Error(`${file}: Could not modify plist, error: Key "${key}" already exists`);
    const [type, text] = rest;
    const read = { '-string': () => text, '-bool': () => text === 'true', '-json': () => JSON.parse(text) };
    values[key] = read[type]();
  } else throw new Error(`Unrecognized option: ${command}`);
  writeFileSync(file, toPropertyList(values));
}

function codesign([...options]) {
  const application = options.pop();
  if (options.join(' ') !== '--force --sign -') throw new Error('It signs anew, and without an identity');
  if (!existsSync(application)) throw new Error(`${application}: No such file or directory`);
  mkdirSync(dirname(signatureFile(application)), { recursive: true });
  writeFileSync(signatureFile(application), digestOf(application));
}

function lsregister([option, application]) {
  if (option === '-f') register(application);
  else if (option === '-u') unregister(application);
  else throw new Error(`Unknown option: ${option}`);
}

const [name, ...args] = process.argv.slice(2);
try {
  await tools[name](args);
} catch (error) {
  console.error(error.message);
  process.exit(error.code ?? 1);
}
