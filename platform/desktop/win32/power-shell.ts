import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { toAsciiJson } from '../ascii-json';

const TIMEOUT_MS = 60_000;

/**
 * Runs a fixed script, which finds the values in `$data`. They come over the standard input, so that none of them is
 * ever read as a part of the script.
 */
export async function runPowerShell(
  script: readonly string[],
  data: Record<string, string | string[]>,
): Promise<void> {
  const lines = [
    "$ErrorActionPreference = 'Stop'",
    '$data = [Console]::In.ReadToEnd() | ConvertFrom-Json',
    ...script,
  ];
  const child = spawn('powershell', ['-NoProfile', '-NonInteractive', '-Command', lines.join('; ')], {
    stdio: ['pipe', 'ignore', 'pipe'],
    windowsHide: true,
    timeout: TIMEOUT_MS,
  });
  child.stdin.on('error', () => undefined).end(toAsciiJson(data));
  const ended = new Promise<number | null>((resolve, reject) =>
    child.on('error', reject).on('close', resolve),
  );
  const [code, error] = await Promise.all([ended, text(child.stderr)]);
  if (code !== 0) throw new Error(error.trim() || `PowerShell ended with code ${code}`);
}
