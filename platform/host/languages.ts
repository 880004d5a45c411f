import { execFileSync } from 'node:child_process';
import { registry } from './registry';

type Environment = Record<string, string | undefined>;
type Run = (program: string, args: string[]) => string;

const TIMEOUT_MS = 5_000;
const runNow: Run = (program, args) =>
  execFileSync(program, args, { encoding: 'utf8', timeout: TIMEOUT_MS, stdio: ['ignore', 'pipe', 'ignore'] });

/**
 * The user's languages as tags such as "fr-CA", the most preferred first. Read at once and not through the
 * desktop, since modules ask while they load.
 */
export function preferredLanguages(
  environment: Environment = process.env,
  system: NodeJS.Platform = process.platform,
  run: Run = runNow,
  readRegistry = registry.read,
): string[] {
  if (system !== 'win32' && system !== 'darwin') return fromEnvironment(environment);
  try {
    const tags = system === 'darwin' ? fromMac(run) : fromWindows(readRegistry);
    if (tags.length > 0) return tags;
  } catch {
    // The language of dates and numbers is the next best.
  }
  return [new Intl.DateTimeFormat().resolvedOptions().locale];
}

function fromEnvironment({ LANGUAGE, LC_ALL, LC_MESSAGES, LANG }: Environment): string[] {
  const names = [...(LANGUAGE ?? '').split(':'), LC_ALL || LC_MESSAGES || LANG || ''];
  const tags = names
    .map((name) => name.replace(/[.@].*$/, '').replaceAll('_', '-'))
    .filter((tag) => tag !== '' && tag !== 'C' && tag !== 'POSIX');
  return [...new Set(tags)];
}

/** The answer is a list in brackets with one quoted tag a line. */
function fromMac(run: Run): string[] {
  const answer = run('defaults', ['read', '-g', 'AppleLanguages']);
  return [...answer.matchAll(/[\w-]+/g)].map(([tag]) => tag);
}

function fromWindows(readRegistry: typeof registry.read): string[] {
  const languages = readRegistry('HKCU\\Control Panel\\International\\User Profile', 'Languages');
  return languages?.split('\0') ?? [];
}
