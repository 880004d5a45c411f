import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { extname, join, relative } from 'node:path';
import { parsePropertyList } from './property-list.mjs';
import { changeSession, readSession, sessionEnvironment } from './session.mjs';

/** Launch Services: which application opens what, and whether macOS hands it anything at all. */

const SIGNATURE = 'Contents/_CodeSignature/CodeResources';
/** In the environment of all that an application has started. */
const MARK = 'MAC_STARTED_BY';

export const readDescription = (application) =>
  parsePropertyList(readFileSync(join(application, 'Contents/Info.plist'), 'utf8'));

/** Of all that an application consists of, but its signature. */
export function digestOf(application) {
  const digest = createHash('sha256');
  for (const name of readdirSync(application, { recursive: true, encoding: 'utf8' }).sort()) {
    const file = join(application, name);
    if (name !== SIGNATURE && statSync(file).isFile()) digest.update(name).update(readFileSync(file));
  }
  return digest.digest('hex');
}

export const signatureFile = (application) => join(application, SIGNATURE);

const isSigned = (application) =>
  existsSync(signatureFile(application)) &&
  readFileSync(signatureFile(application), 'utf8') === digestOf(application);

export function register(application) {
  const known = { path: application, inode: statSync(application).ino, digest: digestOf(application) };
  changeSession((session) => {
    const earlier = session.applications.find(({ path }) => path === application);
    if (!earlier) session.applications.push(known);
    // One that somebody has changed in its place is another one, unless it is signed anew.
    else if (earlier.inode !== known.inode || isSigned(application)) Object.assign(earlier, known);
  });
}

export function unregister(application) {
  changeSession((session) => {
    session.applications = session.applications.filter(({ path }) => path !== application);
  });
}

/** Why macOS hands the application nothing. */
function findFault({ path, digest }) {
  const inHome = relative(homedir(), path);
  const isOutside = inHome.startsWith('..');
  if (isOutside && !relative(tmpdir(), path).startsWith('..')) return 'in-temp-dir';
  if (!isOutside && /(^|\/)(tmp|temp|caches|TemporaryItems)\//i.test(inHome)) return 'in-temp-dir';
  const program = join(path, 'Contents/MacOS', readDescription(path).CFBundleExecutable);
  if (!existsSync(program) || (statSync(program).mode & 0o100) === 0) return 'no-program';
  if (readFileSync(program).subarray(0, 2).toString() === '#!') return 'launch-disabled';
  return digestOf(path) === digest || isSigned(path) ? undefined : 'changed';
}

/** The application that opens an address or a file: the one that macOS has met first. */
export function handlerOf(item) {
  const isFile = item.startsWith('/');
  const opens = ({ path }) => {
    const { CFBundleURLTypes: addresses = [], CFBundleDocumentTypes: files = [] } = readDescription(path);
    return isFile
      ? files.some((type) => type.CFBundleTypeExtensions?.includes(extname(item).slice(1)))
      : addresses.some((type) => type.CFBundleURLSchemes.includes(item.split(':', 1)[0]));
  };
  const there = readSession().applications.filter(({ path }) =>
    existsSync(join(path, 'Contents/Info.plist')),
  );
  return there.find((one) => !findFault(one) && opens(one))?.path;
}

/** Opens an address, a file, or an application itself, and waits until that has ended. */
export function open(item) {
  const isApplication = item.endsWith('.app');
  const application = isApplication ? item : handlerOf(item);
  if (!application) throw new Error(`No application knows how to open ${item}`);
  if (isRunning(application)) throw new Error(`${application} still runs and gets nothing`);
  const event = isApplication ? ['run'] : item.startsWith('/') ? ['open', item] : ['open location', item];
  const { status, stderr } = spawnSync(
    process.execPath,
    [join(import.meta.dirname, 'applet.mjs'), application, ...event],
    { cwd: '/', env: { ...sessionEnvironment(), [MARK]: application }, encoding: 'utf8' },
  );
  if (status !== 0) throw new Error(stderr);
}

const isRunning = (application) =>
  readdirSync('/proc').some((id) => {
    try {
      return readFileSync(`/proc/${id}/environ`, 'utf8').split('\0').includes(`${MARK}=${application}`);
    } catch {
      return false;
    }
  });
