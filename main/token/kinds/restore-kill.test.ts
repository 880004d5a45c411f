/*
 * Checks that a restore which is killed at a random moment leaves either the whole old token or
 * the whole new one. The program and the key store's companions are built first, then a token is
 * backed up between adding two objects, and one undisturbed restore shows how long it takes. Each
 * round puts the original folder back, restores in a child process, kills it and calls
 * undoReplacement. The labels tell the outcome: 'old,new' is the token from before, 'old' the one
 * from the backup.
 */
import { execFileSync, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { build } from 'vite';
import { beforeAll, expect, it, vi } from 'vitest';
import { bool, ulong } from '../../../companions/hvswkeystore/attributes';
import { TokenFolder } from '../../../companions/hvswkeystore/token-folder';
import { CKA, ObjectClass } from '../../../platform/cryptoki/constants';
import { PIN, SO_PIN } from '../../../testbed/harness/tokens';
import { until } from '../../../testbed/harness/until';
import { TOKEN_DIR } from '../../core/context-utils';
import { HVLToken } from './hvl-token';
import { OUTPUT, undoReplacement } from './token-files';

/** Each round starts a program, and many of them are killed in the second that a restore takes. */
const ROUNDS = Number(process.env.HKW_TEST_ROUNDS) || 8;
// With 8 rounds this allows 240 seconds.
vi.setConfig({ testTimeout: ROUNDS * 30_000 });

const root = join(import.meta.dirname, '../../..');
const application = join(homedir(), 'application');
const libraries = join(application, 'libs/mac');
const before = join(homedir(), 'before');
const backup = { file: join(homedir(), 'HVL.bkup'), password: 'for the backup' };

beforeAll(async () => {
  await build({
    root: import.meta.dirname,
    logLevel: 'warn',
    build: { ssr: 'restore-program.fixture.ts', outDir: application, emptyOutDir: false, target: 'node20' },
  });
  const configFile = join(root, 'companions/vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: libraries } });
  cpSync(join(root, 'package.json'), join(application, 'package.json'));
  // A server build leaves the dependencies out of the bundle, so the program has to find them
  // beside itself.
  symlinkSync(join(root, 'node_modules'), join(application, 'node_modules'));
});

/**
 * Read from the disk at each call, as the folder is replaced again and again.
 */
const token = () => TokenFolder.list(TOKEN_DIR).find(({ header }) => header.label === HVLToken.LABEL)!;

function addObject(label: string): void {
  const { header } = token();
  const template = [
    [CKA.CLASS, ulong(ObjectClass.DATA)],
    [CKA.TOKEN, bool(true)],
    [CKA.PRIVATE, bool(true)],
    [CKA.LABEL, Buffer.from(label)],
  ] as const;
  token()
    .openObjects(header)
    .add([new Map(template)], token().unlock('user', PIN));
}

const labels = () =>
  token()
    .openObjects(token().header)
    .list(token().unlock('user', PIN))
    .map(([, object]) => object.get(CKA.LABEL)?.toString());

const startRestore = () =>
  fork(join(application, 'restore-program.fixture.js'), [backup.file, backup.password], {
    env: { ...process.env, NODE_ENV: 'development', HKW_PLATFORM: 'mac' },
    silent: true,
  });

/** It belongs to no program any more once its own was killed. */
const isUtilityRunning = () =>
  execFileSync('ps', ['-A', '-o', 'args'], { encoding: 'utf8' }).includes(
    join(libraries, 'hvswkeystore-util'),
  );

it('has all keys of the old token or of the new one, whenever the program is killed and started again', async () => {
  new TokenFolder(join(TOKEN_DIR, randomBytes(8).toString('hex'))).initialize(SO_PIN, HVLToken.LABEL, {
    pin: PIN,
  });
  addObject('old');
  const serial = `--serial=${token().header.serial}`;
  const secrets = [`--so-pin=${SO_PIN}`, `--pin=${PIN}`, `--bkpswd=${backup.password}`];
  execFileSync(join(libraries, 'hvswkeystore-util'), [
    '--backup',
    serial,
    ...secrets,
    `--bkfile=${backup.file}`,
  ]);
  // Comes after the backup, so a restored token lacks it.
  addObject('new');
  cpSync(TOKEN_DIR, before, { recursive: true });

  const whole = startRestore();
  // The first message says that the restore begins and the second brings its result, so the
  // measured time leaves out the start of the program.
  await once(whole, 'message');
  const begin = performance.now();
  const [result] = await once(whole, 'message');
  const durationMs = performance.now() - begin;
  expect(result).toMatchObject({ success: true });
  expect(labels()).toEqual(['old']);

  for (let round = 0; round < ROUNDS; round++) {
    rmSync(TOKEN_DIR, { recursive: true });
    cpSync(before, TOKEN_DIR, { recursive: true });
    const program = startRestore();
    // Listens before the kill, since an exit that has already happened would never be reported.
    const ended = once(program, 'exit');
    await once(program, 'message');
    // Every other time in the short while in which the old token goes and the new one comes.
    const isLate = round % 2 === 1;
    const isUnpacked = () => existsSync(OUTPUT) && readdirSync(OUTPUT).length > 0;
    // A program that finishes first closes its channel, which ends this wait.
    while (isLate && program.connected && !isUnpacked()) await setTimeout(1);
    // If a whole restore takes 900 ms, a late kill comes up to 300 ms after the unpacking, and the
    // others up to 900 ms after the beginning.
    await setTimeout(Math.random() * (isLate ? durationMs / 3 : durationMs));
    program.kill('SIGKILL');
    await ended;
    undoReplacement();
    const atOnce = labels();
    expect(['old,new', 'old']).toContain(atOnce.join());
    // The utility can outlive the killed program. What it still does must not change the token any
    // more, so the labels are compared again once it is gone.
    await until(() => expect(isUtilityRunning()).toBe(false));
    expect(labels()).toEqual(atOnce);
  }
});
