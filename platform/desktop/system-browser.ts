import { spawn } from 'node:child_process';
import { findBrowser, rootArguments } from './find-browser';
import { letNextToFront } from './win32/foreground';

/** Some systems keep the opener running as long as the browser runs. */
const STARTED_AFTER_MS = 5_000;
/** Until the opener has found that a browser refuses to start. */
const REFUSED_AFTER_MS = 20_000;

/** Opens a web address in the user's default browser. */
export async function openInSystemBrowser(address: string, system = process.platform): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // Other schemes would let a page or a server start programs on this machine.
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
    throw new Error(`Not a web address: ${address}`);
  const opener = openers[system] ?? ['xdg-open'];
  const own = rootArguments();
  if (own.length === 0) return start([...opener, url.href], STARTED_AFTER_MS);
  try {
    await start([...opener, url.href], REFUSED_AFTER_MS);
  } catch (error) {
    const browser = findBrowser();
    if (!browser) throw error;
    await start([browser, ...own, url.href], STARTED_AFTER_MS);
  }
}

const MAC_APPLICATION = /^.+?\.app(?=\/)/;
export const isMacApplication = (program: string) => MAC_APPLICATION.test(program);

/**
 * For an address, or a new window, that the system has asked of the browser of the windows: to macOS every running
 * instance of a browser is that browser. Another start reaches the user's own instance, or becomes it.
 */
export function openInUsersInstance(browser: string, address?: string): Promise<void> {
  const application = MAC_APPLICATION.exec(browser)?.[0];
  const wanted = address === undefined ? [] : [address];
  const command = application
    ? ['open', '-n', '-a', application, '--args', ...wanted]
    : [browser, ...rootArguments(), ...wanted];
  return start(command, STARTED_AFTER_MS);
}

/** Fails when the program does within this time. */
function start([program, ...args]: string[], patienceMs: number): Promise<void> {
  if (process.platform === 'win32') letNextToFront();
  return new Promise((resolve, reject) => {
    const child = spawn(program!, args, { stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, patienceMs);
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${program} ended with code ${code}`));
    });
    child.on('close', () => clearTimeout(timer));
    child.unref();
  });
}

const openers: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};
