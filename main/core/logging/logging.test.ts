import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Logger } from '../logger';
import { DailyFile } from './daily-file';
import type { DailyRotateConfig } from './log-files';
import { cleanupRotatedLogs, parseMaxFiles } from './retention';
import { startLogging } from './start-logging';

let dirname: string;
let time: Date;
const now = () => time;
const log = Logger.getLogger('Test');

function settings(changes: Partial<DailyRotateConfig> = {}) {
  const dailyRotate: DailyRotateConfig = {
    enable: true,
    dirname,
    filename: 'keyward-%DATE%.log',
    datePattern: 'YYYYMMDD',
    zippedArchive: true,
    maxSize: '1k',
    maxFiles: '7d',
    ...changes,
  };
  return { format: { level: 'info', timestamp: 'YYYY-MM-DD HH:mm:ss.SSS' }, dailyRotate };
}

const march = (day: number, ...clock: number[]) => new Date(2025, 2, day, ...clock);
const files = () => readdirSync(dirname).sort();

function read(name: string): string {
  const bytes = readFileSync(join(dirname, name));
  return (name.endsWith('.gz') ? gunzipSync(bytes) : bytes).toString();
}

beforeEach(() => {
  dirname = mkdtempSync(join(homedir(), 'logs-'));
  time = march(4, 9, 15, 2, 117);
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

it('writes one line for each call, and follows the level at once', () => {
  startLogging({ ...settings(), console: { enable: true } }, now);
  log.debug('run(): hidden');
  log.error('run(): 100% \nfailed');
  Logger.setLogLevel('silly');
  log.silly('run(): shown');
  expect(log.isSillyEnabled()).toBe(true);
  const text =
    '2025-03-04 09:15:02.117 [error] Test.run(): 100% \nfailed\n2025-03-04 09:15:02.117 [silly] Test.run(): shown\n';
  expect(read('keyward-20250304.log')).toBe(text);
  expect(vi.mocked(console.log).mock.calls.slice(-2).join('\n')).toBe(text.trimEnd());
});

it('cuts what a caller has sent too long, but not for whoever looks for everything', () => {
  startLogging({ ...settings({ maxSize: '1m' }), format: { level: 'debug', timestamp: '' } }, now);
  log.error('x'.repeat(20_000));
  log.debug('y'.repeat(20_000));
  const [error, debug] = read('keyward-20250304.log').split('\n');
  expect(error).toMatch(/Test\.x{10000}\.\.\. \(20000 characters\)$/);
  expect(debug).toMatch(/Test\.y{20000}$/);
});

it('writes also with a format of time that is no text', () => {
  startLogging({ ...settings(), format: { level: 'info', timestamp: 5 as never } }, now);
  log.info('here');
  expect(read('keyward-20250304.log')).toContain('here');
});

it.each([
  { level: 'Debug', text: 'debug error ' },
  { level: 'loud', text: 'error ' },
])('writes at the level "$level" of an edit by hand: $text', ({ level, text }) => {
  startLogging({ ...settings(), format: { level, timestamp: '' } }, now);
  log.debug('debug ');
  log.error('error ');
  expect(read('keyward-20250304.log').replace(/^.*Test\.|\n/gm, '')).toBe(text);
});

it('rotates, compresses and deletes log files over days and restarts', async () => {
  const written: string[] = [];
  for (let day = 1; day <= 10; day++) {
    for (const hour of [8, 12, 16]) {
      time = march(day, hour);
      startLogging(settings(), now);
      for (let line = 0; line < 15; line++) {
        const text = `${String(day).padStart(2, '0')}/${hour}/${line};`;
        if (day >= 3) written.push(text);
        log.info(text + '.'.repeat(50));
      }
      await vi.waitFor(() => expect(files().filter((name) => !name.endsWith('.gz'))).toHaveLength(1), 10_000);
    }
  }
  await vi.waitFor(() => expect(files()[0]).toMatch(/^keyward-20250303/), 10_000);

  const counter = (name: string) => Number(/log\.(\d+)/.exec(name)?.[1] ?? 0);
  const inOrder = files().sort(
    (a, b) => a.slice(0, 16).localeCompare(b.slice(0, 16)) || counter(a) - counter(b),
  );
  const texts = inOrder.map(read);
  expect(texts.join('').match(/\d+\/\d+\/\d+;/g)).toEqual(written);
  expect(Math.max(...texts.map((text) => text.length))).toBeLessThan(1024 + 200);
  // Each day's three starts went on in the same files.
  expect(inOrder.filter((name, at) => counter(name) > 0 && texts[at - 1]!.length < 1024)).toEqual([]);
  expect(inOrder.at(-1)).toMatch(/^keyward-20250310\.log\.\d+$/);
});

it('leaves files of other people alone', async () => {
  writeFileSync(join(dirname, 'keyward-mynotes1.log'), '');
  const file = new DailyFile(settings().dailyRotate, now);
  const isReady = new Promise((resolve) => file.once('new', resolve));
  file.write('line\n');
  await isReady;
  expect(files()).toEqual(['keyward-20250304.log', 'keyward-mynotes1.log']);
});

it('goes on writing after the folder was away', () => {
  const file = new DailyFile(settings().dailyRotate, now);
  rmSync(dirname, { recursive: true });
  writeFileSync(dirname, 'in the way');
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  file.write('lost\n');
  file.write('lost\n');
  expect(complaint).toHaveBeenCalledTimes(1);
  rmSync(dirname);
  file.write('kept\n');
  expect(read('keyward-20250304.log')).toBe('kept\n');
});

describe('retention', () => {
  const put = (...names: string[]) => {
    for (const name of names) writeFileSync(join(dirname, name), '');
  };

  it.each([
    { maxFiles: '7d', gone: ['keyward-20250301.log.gz', 'keyward-20250302.log.1.gz'] },
    {
      maxFiles: ' 2D ',
      gone: ['keyward-20250301.log.gz', 'keyward-20250302.log.1.gz', 'keyward-20250303.log'],
    },
    {
      maxFiles: '4',
      gone: ['keyward-20250301.log.gz', 'keyward-20250302.log.1.gz'],
    },
    { maxFiles: '0', gone: [] },
    { maxFiles: '', gone: [] },
  ])('of "$maxFiles" on 10 March deletes $gone', async ({ maxFiles, gone }) => {
    put(
      'keyward-20250301.log.gz',
      'keyward-20250302.log.1.gz',
      'keyward-20250303.log',
      'keyward-20250309.log.gz',
      'keyward-20250310.log.gz',
      'keyward-20250310.log.1',
      'keyward-20260101.log',
      // None of these is a log file.
      'keyward-20250230.log',
      'keyward-2025030.log.gz',
      'keyward-20250301.txt',
      'keyward-20250301.log.gz.gz',
      'keyward-20250301.log.',
      'keyward-20250301.log-1',
    );
    const before = files();
    await cleanupRotatedLogs(settings({ maxFiles }).dailyRotate, march(10), log);
    expect(before.filter((name) => !files().includes(name))).toEqual(gone);
  });

  it('keeps the higher name of two files of one day', async () => {
    put('keyward-20250308.log.gz', 'keyward-20250308.log.1.gz', 'keyward-20250309.log.gz');
    await cleanupRotatedLogs(settings({ maxFiles: '3' }).dailyRotate, march(10), log);
    expect(files()).toEqual(['keyward-20250308.log.gz', 'keyward-20250309.log.gz']);
  });

  it.each(['-3', '2.5', 'd', 'x', '7dd'])('is not given by "%s"', (text) => {
    expect(parseMaxFiles(text)).toBeUndefined();
  });
});
