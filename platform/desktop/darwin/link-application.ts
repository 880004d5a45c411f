import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Run } from '../run';
import type { DesktopLog, Openables } from '../types';

/**
 * The application to which macOS hands the program's addresses and files: it hands them to nothing else, and to no
 * application whose program is a script. The system's own tools make this one out of the text below. One that is changed
 * later counts as another application, so it is made aside, moved into place whole and then left alone.
 */

export interface LinkApplicationOptions {
  /** The application's name, which browsers show when they ask whether they may open an address. */
  name: string;
  /** Tells its identity, and the folder below "Application Support" that is its own. */
  id: string;
  opens: Openables;
  run: Run;
  log: Pick<DesktopLog, 'warn'>;
}

/** Tells macOS of applications. */
const REGISTER =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';
/** Tells which text the application is made of. */
const DIGEST_KEY = 'KeywardDigest';

const supportFolder = (id: string) => join(homedir(), 'Library', 'Application Support', id);

/** The shell script that gets each address or file as its argument. It can change without the application. */
export const linkScriptFile = (id: string) => join(supportFolder(id), 'open.sh');

/** Makes the application where it is missing, damaged or of another version. Gives its place. */
export async function installLinkApplication(options: LinkApplicationOptions): Promise<string> {
  const { name, run } = options;
  await removeEarlierBundles(options);
  const application = join(homedir(), 'Applications', `${name}.app`);
  const text = sourceText(options);
  const values = describe(options);
  const digest = createHash('sha256')
    .update(JSON.stringify([text, values]))
    .digest('hex');
  if (!isWhole(application, digest)) {
    await make(application, text, [...values, [DIGEST_KEY, '-string', digest]], options);
  }
  await run(REGISTER, ['-f', application]);
  return application;
}

async function make(
  application: string,
  text: string,
  values: Value[],
  options: LinkApplicationOptions,
): Promise<void> {
  const { name, id, run } = options;
  const earlier = readDescription(application);
  if (earlier !== '' && !earlier.includes(identifier(id))) {
    throw new Error(`${application} is the application of somebody else`);
  }
  const workshop = join(supportFolder(id), 'new');
  const made = join(workshop, `${name}.app`);
  await rm(workshop, { recursive: true, force: true });
  await mkdir(workshop, { recursive: true });
  await run('osacompile', ['-o', made, ...text.split('\n').flatMap((line) => ['-e', line])]);
  await complete(made, values, options);
  await mkdir(dirname(application), { recursive: true });
  if (existsSync(application)) await rename(application, join(workshop, 'old'));
  await rename(made, application);
  await rm(workshop, { recursive: true, force: true });
}

/** A double click on the application hands over an address too. */
function sourceText({ id, opens }: LinkApplicationOptions): string {
  return `on open location theAddress
  handOver(theAddress)
end open location
on open theFiles
  repeat with theFile in theFiles
    handOver(POSIX path of theFile)
  end repeat
end open
on run
  handOver("${opens.startAddress}")
end run
on handOver(theItem)
  do shell script "/bin/sh ~/'Library/Application Support/${id}/open.sh' " & quoted form of theItem
end handOver`;
}

type Value = [key: string, type: '-string' | '-bool' | '-json', value: string];

const identifier = (id: string) => `${id}.links`;

function describe({ name, id, opens }: LinkApplicationOptions): Value[] {
  const addresses = [{ CFBundleURLName: name, CFBundleURLSchemes: [opens.scheme] }];
  const files = [
    {
      CFBundleTypeName: name,
      CFBundleTypeRole: 'Viewer',
      LSHandlerRank: 'Owner',
      CFBundleTypeExtensions: [opens.extension],
    },
  ];
  return [
    ['CFBundleIdentifier', '-string', identifier(id)],
    ['CFBundleURLTypes', '-json', JSON.stringify(addresses)],
    ['CFBundleDocumentTypes', '-json', JSON.stringify(files)],
    // It shows nothing, so it needs no place in the dock.
    ['LSUIElement', '-bool', 'true'],
  ];
}

async function complete(application: string, values: Value[], { run, log }: LinkApplicationOptions) {
  const file = join(application, 'Contents/Info.plist');
  for (const [key, type, value] of values) {
    // It says already that it opens files of every kind.
    await run('plutil', ['-remove', key, file]).catch(() => undefined);
    await run('plutil', ['-insert', key, type, value, file]);
  }
  try {
    await run('codesign', ['--force', '--sign', '-', application]);
  } catch (error) {
    log.warn(`The application for links stays without a new signature: ${(error as Error).message}`);
  }
}

function readDescription(application: string): string {
  const file = join(application, 'Contents/Info.plist');
  return existsSync(file) ? readFileSync(file, 'latin1') : '';
}

function isWhole(application: string, digest: string): boolean {
  const inside = (path: string) => join(application, 'Contents', path);
  return (
    readDescription(application).includes(digest) &&
    existsSync(inside('Resources/Scripts/main.scpt')) &&
    existsSync(inside('MacOS')) &&
    readdirSync(inside('MacOS')).length > 0
  );
}

/** They claim the same addresses. */
async function removeEarlierBundles({ id, run }: LinkApplicationOptions): Promise<void> {
  const folder = supportFolder(id);
  for (const name of await readdir(folder)) {
    if (!name.endsWith('.app')) continue;
    await run(REGISTER, ['-u', join(folder, name)]).catch(() => undefined);
    await rm(join(folder, name), { recursive: true, force: true });
  }
}
