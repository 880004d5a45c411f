import { spawn } from 'node:child_process';

/** Some systems keep the opener running as long as the browser runs. */
const STARTED_AFTER_MS = 5_000;

/** Opens a web address in the user's default browser. */
export async function openInSystemBrowser(address: string, system = process.platform): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // Other schemes would let a page or a server start programs on this machine.
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
    throw new Error(`Not a web address: ${address}`);
  const [program, ...args] = openers[system] ?? ['xdg-open'];
  await new Promise<void>((resolve, reject) => {
    const opener = spawn(program!, [...args, url.href], { stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, STARTED_AFTER_MS);
    opener.on('error', reject);
    opener.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${program} ended with code ${code}`));
    });
    opener.on('close', () => clearTimeout(timer));
    opener.unref();
  });
}

const openers: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};
