import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ensurePackages, giveUp, root, run, windowsProgram } from './setup.mjs';

/** `npm run package [FOLDER]`: the program as an installer puts it on a computer with this system, in `out/`. */

const isWindows = process.platform === 'win32';
/** Linux stands in for macOS. */
const libraries = join(root, 'libs', isWindows ? `win-${process.arch}` : 'mac');

/** Tells a running program that it is installed. */
const MARK = 'packaged';

/** Copies what the last build has made. */
export function writePackage(folder) {
  // A wrong argument must not cost somebody his files.
  if (existsSync(folder) && !existsSync(join(folder, MARK))) giveUp(`${folder} isn't an earlier copy.`);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, MARK), '');
  const program = isWindows ? [windowsProgram] : [];
  for (const name of ['package.json', 'LICENSE', 'assets', 'dist', ...program]) {
    cpSync(join(root, name), join(folder, name), { recursive: true });
  }
  // The other components come from their makers. People are asked to install each one that is listed here.
  const { version: hkw } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  writeFileSync(join(folder, 'assets/version.json'), `${JSON.stringify({ hkw }, null, 2)}\n`);
  cpSync(libraries, join(folder, 'libs'), { recursive: true });
  for (const source of findPackages(root)) {
    // Those inside it are found by themselves.
    const filter = (file) => file === source || basename(file) !== 'node_modules';
    cpSync(source, join(folder, relative(root, source)), { recursive: true, filter });
  }
}

/** The folders of all packages that the one in `folder` needs when it runs. */
function findPackages(folder, found = new Set()) {
  const file = join(folder, 'package.json');
  const { dependencies, optionalDependencies } = JSON.parse(readFileSync(file, 'utf8'));
  for (const name of Object.keys({ ...dependencies, ...optionalDependencies })) {
    // The slash tells a package from a module of Node.js with the same name.
    const places = createRequire(file).resolve.paths(`${name}/`);
    const place = places.map((each) => join(each, name)).find(existsSync);
    // Optional ones may be for other systems.
    if (!place || found.has(place)) continue;
    found.add(place);
    findPackages(place, found);
  }
  return found;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  ensurePackages();
  run('The build', ['scripts/build.mjs']);
  const folder = resolve(process.argv[2] ?? join(root, 'out'));
  writePackage(folder);
  console.log(`The installed program lies in ${folder}`);
}
