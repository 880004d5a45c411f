/*
 * Builds the key store with the project's Vite configuration and tries the result from outside: as
 * a library loaded from a copied file, as a library in child processes, and as the command-line
 * utility. Several tests also open the same token folder through the library from the sources, so
 * that both sides meet in the files alone. The build has to come first, since the tests take what
 * they run from `libs`. Tokens in the home folder go after each test, while the copies in `alone`
 * stay.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'vite';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { CKP, CKR, CKS, CKU, ObjectClass } from '../../platform/cryptoki/constants';
import type { Session } from '../../platform/cryptoki/session';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import { load, makeToken, openSession, PIN, SO_PIN } from './fixture';

// The tests start many processes, which takes long on a busy machine.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

const libs = join(homedir(), 'libs');
const alone = join(homedir(), 'alone');
/**
 * Where no JSON file beside it says otherwise, the built library looks here by itself, and so does
 * the utility. `load(tokens)` points the library from the sources at the same files.
 */
const tokens = join(homedir(), '.halvern-keyward', 'tokens');
const data = { class: ObjectClass.DATA, application: 'test' };

beforeAll(async () => {
  const configFile = join(import.meta.dirname, '../vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: libs } });
  mkdirSync(alone);
});

afterEach(() => rmSync(tokens, { recursive: true, force: true }));

/**
 * Passes the arguments as a JSON array through standard input, so PINs and passwords don't appear
 * on the command line. The call blocks until the utility has ended.
 */
function runUtility(...args: string[]): { status: number | null; stderr: string } {
  const options = { encoding: 'utf8', input: JSON.stringify(args) } as const;
  const { status, stderr } = spawnSync(join(libs, 'hvswkeystore-util'), ['--stdin'], options);
  return { status, stderr };
}

/**
 * Copies one built file away from the rest of the build, so a library that needed a second chunk
 * would fail to load. The copy's name also leads the library to its settings, as `beside` does to
 * `beside.json`. A second call with the same name would get the cached module from `require`.
 */
function loadBuilt(file: string, name = file): Cryptoki {
  cpSync(join(libs, `${file}.cjs`), join(alone, `${name}.cjs`));
  const library = createRequire(import.meta.url)(join(alone, `${name}.cjs`)) as {
    createCryptoki(path: string): Cryptoki;
  };
  const cryptoki = library.createCryptoki(join(alone, `${name}.dylib`));
  cryptoki.C_Initialize();
  return cryptoki;
}

it('builds libraries that each run from one file', () => {
  for (const [name, label] of [
    ['hvswkeystore', ''],
    ['libpvpkcs11', 'MacOS Crypto'],
  ] as const) {
    const library = loadBuilt(name);
    expect(library.C_GetTokenInfo(library.C_GetSlotList(true)[0]!).label).toBe(label);
    library.close();
  }
});

it('becomes another device through a file beside it', () => {
  const slots = ['SafeNet eToken 5110', 'SafeNet eToken 5300'].map((description) => ({
    description,
    manufacturer: 'SafeNet',
    token: { label: description, serial: description.slice(-4), soPin: SO_PIN, pin: PIN },
  }));
  const write = (present: boolean) =>
    writeFileSync(
      join(alone, 'libeTPkcs11.json'),
      JSON.stringify({ removable: true, slots: [slots[0], { ...slots[1], present }] }),
    );
  write(false);
  const library = loadBuilt('hvswkeystore', 'libeTPkcs11');
  const plugged = () => library.C_GetSlotList(true).map((slot) => library.C_GetTokenInfo(slot).serialNumber);
  expect(plugged()).toEqual(['5110']);
  write(true);
  expect(plugged()).toEqual(['5110', '5300']);
  expect(readdirSync(join(alone, 'libeTPkcs11-tokens'))).toEqual(['slot-0', 'slot-1']);
});

describe('beside the event loop', () => {
  // Not of the form that programs give a PIN, so checking it takes longer and leaves
  // `whileOthersWork` time to count.
  const TYPED_PIN = 'typed-1234';
  const slots = [{ description: 'Reader', manufacturer: 'Halvern' }];
  const plug = (present: boolean) =>
    writeFileSync(join(alone, 'beside.json'), JSON.stringify({ slots: [{ ...slots[0], present }] }));
  let library: Cryptoki;
  let slot: Handle;
  let session: Session;

  beforeAll(async () => {
    plug(true);
    library = loadBuilt('hvswkeystore', 'beside');
    slot = library.C_GetSlotList(true)[0]!;
    await library.C_InitTokenAsync(slot, SO_PIN, 'Token');
    session = openSession(library, slot);
    session.login(SO_PIN, CKU.SO);
    await session.initPinAsync(TYPED_PIN);
    session.logout();
  });

  /** Fails when the event loop stood still all the time. */
  async function whileOthersWork<T>(work: Promise<T>): Promise<T> {
    // The timer can fire only when the event loop turns. The check stands in `finally` to cover
    // work that is meant to reject as well: a count that is too low then replaces the expected
    // rejection.
    let turns = 0;
    const timer = setInterval(() => turns++, 1);
    try {
      return await work;
    } finally {
      clearInterval(timer);
      expect(turns).toBeGreaterThan(2);
    }
  }

  it('checks PINs, and makes and uses keys', async () => {
    await expect(whileOthersWork(session.loginAsync('wrong-1234'))).rejects.toMatchObject({
      code: CKR.PIN_INCORRECT,
      method: 'C_Login',
    });
    await whileOthersWork(session.loginAsync(TYPED_PIN));
    const template = { parameterSet: CKP.SLH_DSA_SHA2_128F, token: true, verify: true };
    const { publicKey, privateKey } = await whileOthersWork(
      session.generateKeyPairAsync('SLH_DSA_KEY_PAIR_GEN', template, {
        token: true,
        private: true,
        sign: true,
      }),
    );
    session.createSign('SLH_DSA', privateKey);
    const signature = await whileOthersWork(library.C_SignAsync(session.handle, Buffer.from('data')));
    expect(session.createVerify('SLH_DSA', publicKey).once(Buffer.from('data'), signature)).toBe(true);
    session.logout();
  });

  it('logs nobody in on a token that is pulled out meanwhile', async () => {
    // Not awaited yet, because the device has to vanish while the PIN is still being checked.
    // `C_GetSlotList` makes the library notice the changed file, which ends the session that the
    // answer was meant for.
    const login = session.loginAsync(TYPED_PIN);
    plug(false);
    library.C_GetSlotList(true);
    await expect(login).rejects.toMatchObject({ code: CKR.SESSION_HANDLE_INVALID, method: 'C_Login' });
    plug(true);
    library.C_GetSlotList(true);
    expect(openSession(library, slot).state).toBe(CKS.RW_PUBLIC_SESSION);
  });
});

/** Creates, rewrites and removes objects without end, and tells each step that is finished. */
const WRITER = `
  const library = require(process.argv[2]).createCryptoki('store');
  library.C_Initialize();
  const session = library.C_OpenSession(library.C_GetSlotList(true)[0], 6);
  library.C_Login(session, 1, '${PIN}');
  const attribute = (type, value) => ({ type, value: Buffer.from(value) });
  const flag = (type, value) => ({ type, value: Buffer.of(value ? 1 : 0) });
  for (let index = 0; ; index++) {
    const object = library.C_CreateObject(session, [
      { type: 0, value: Buffer.alloc(8) }, flag(1, true), flag(2, index % 2),
      attribute(0x10, 'test'), attribute(3, 'first ' + index), attribute(0x11, 'x'.repeat(3000)),
    ]);
    require('node:fs').writeSync(1, 'first ' + index + '\\n');
    if (index % 3 === 0) {
      library.C_SetAttributeValue(session, object, [attribute(3, 'second ' + index)]);
      require('node:fs').writeSync(1, 'second ' + index + '\\n');
    }
  }`;

it('loses no finished object when a process is killed while it writes', async () => {
  const library = load(tokens);
  const { slot, session } = makeToken(library);
  const writer = join(homedir(), 'writer.cjs');
  writeFileSync(writer, WRITER);
  const finished = new Map<string, string>();
  for (let round = 0; round < 8; round++) {
    const child = spawn(process.execPath, [writer, join(libs, 'hvswkeystore.cjs')], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const lines = createInterface(child.stdout);
    // The key is the round and the index, so a later step replaces the earlier one of the same
    // object: in round 2, `second 3` takes the place of `first 3` under `2 3`. The map thus holds
    // the last label told for each object.
    lines.on('line', (line) => finished.set(`${round} ${line.split(' ')[1]}`, line));
    for (let step = 0; step < 5; step++) await once(lines, 'line');
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 150));
    child.kill('SIGKILL');
    // What the child wrote before it died may still lie in the pipe. Without this wait, steps that
    // were told could be missing from `finished`.
    await once(lines, 'close');
  }
  session.close();

  // A new library has to read what the killed processes left in the files. It needs the login
  // because objects with an odd index are private.
  const again = load(tokens);
  const reader = openSession(again, again.C_GetSlotList(true)[0]!);
  reader.login(PIN);
  const found = [...reader.find(data)].map((object) => {
    expect(object.getAttribute('value').toString()).toBe('x'.repeat(3000));
    return object.getAttribute('label');
  });
  // A step may have been finished without having been told: then the object is one label ahead.
  const missing = [...finished.values()].filter(
    (label) => !found.includes(label) && !found.includes(label.replace('first', 'second')),
  );
  // Five lines tell of four objects, 0 to 3, because object 0 takes two lines. Eight rounds
  // therefore give at least 32. Each kill may also leave one object that was created but not told,
  // so up to eight more may be found.
  expect(finished.size).toBeGreaterThan(20);
  expect(missing).toEqual([]);
  expect(found.length - finished.size).toBeLessThanOrEqual(8);
  again.C_Finalize();
  expect(library.C_GetTokenInfo(slot).label).toBe('Token');
});

/** Runs in a process of its own, with a session on the first token. */
const runScript = (script: string, shell = 'exec "$@"') => {
  const start = `
    const library = require(process.argv[1]).createCryptoki('store');
    library.C_Initialize();
    const session = library.C_OpenSession(library.C_GetSlotList(true)[0], 6);`;
  // With `-e` there is no script file, so the library's path is `process.argv[1]`, not `[2]` as in
  // `WRITER`.
  const command = [process.execPath, '-e', start + script, join(libs, 'hvswkeystore.cjs')];
  // The second `sh` becomes `$0` and the command becomes `$@`, so `shell` can set limits before
  // it. Nobody checks the exit code: tests must judge by what the process left in the token.
  return once(spawn('sh', ['-c', shell, 'sh', ...command], { stdio: 'ignore' }), 'close');
};

it('keeps the old object when the system takes only a part of the new one', async () => {
  const library = load(tokens);
  const { session } = makeToken(library);
  // Public, because the script changes it without logging in.
  const object = session.create({ ...data, token: true, private: false, value: Buffer.from('old') });
  const change = `
    library.C_FindObjectsInit(session, [{ type: 0x10, value: Buffer.from('test') }]);
    const [object] = library.C_FindObjects(session, 1);
    library.C_SetAttributeValue(session, object, [{ type: 0x11, value: Buffer.alloc(50000) }]);`;
  // The limit of 16 blocks is far below the 50000 bytes of the new value, so the write breaks off.
  // The second run, without a limit, shows that the script itself works and that the limit alone
  // held it back.
  await runScript(change, 'ulimit -f 16; exec "$@"');
  expect(object.getAttribute('value').toString()).toBe('old');
  await runScript(change);
  expect(object.getAttribute('value')).toHaveLength(50000);
});

it('counts every wrong PIN when several processes try at once', async () => {
  const library = load(tokens);
  const { slot } = makeToken(library);
  // All nine processes sleep until the same moment, so that different starting times don't spread
  // their guesses out. Nobody wakes `Atomics.wait`, so it lasts until its timeout.
  const startAt = Date.now() + 1500;
  const sleep = `Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ${startAt} - Date.now());`;
  const guess = `${sleep} library.C_Login(session, 1, 'wrong');`;
  await Promise.all(Array.from({ length: 9 }, () => runScript(guess)));
  // The flags for a low count, 0x10000, and for the final try, 0x20000. If one wrong PIN got lost,
  // the second flag would be missing; a locked PIN would add 0x40000, which the mask lets through.
  const onlyOneTryLeft = 0x30000;
  expect(library.C_GetTokenInfo(slot).flags & 0x70000).toBe(onlyOneTryLeft);
});

it('saves, deletes and restores a token with its serial number, PINs and objects', () => {
  const library = load(tokens);
  const { slot, session } = makeToken(library, 'Halvern Vaultline');
  const { serialNumber } = library.C_GetTokenInfo(slot);
  session.create({ ...data, token: true, private: true, label: 'kept' });
  library.C_Finalize();
  // As Finder does when somebody looks into the folder.
  for (const name of readdirSync(tokens)) writeFileSync(join(tokens, name, '.DS_Store'), 'Bud1');

  const file = join(homedir(), 'HVL.bkup');
  const outdir = join(homedir(), 'restored');
  mkdirSync(outdir);
  const pins = [`--so-pin=${SO_PIN}`, `--pin=${PIN}`];
  const backup = [...pins, '--bkpswd=password', `--bkfile=${file}`];
  const refused = runUtility('--backup', `--serial=${serialNumber}`, '--so-pin=wrong', ...backup.slice(1));
  expect(refused).toEqual({ status: 1, stderr: 'CKR_PIN_INCORRECT (so)\n' });
  expect(runUtility('--backup', `--serial=${serialNumber}`, ...backup)).toEqual({ status: 0, stderr: '' });
  expect(runUtility('--delete-token', '--serial', serialNumber)).toEqual({ status: 0, stderr: '' });
  expect(readdirSync(tokens)).toEqual([]);
  expect(runUtility('--delete-token', '--serial', serialNumber).status).toBe(1);

  const restore = (...args: string[]) =>
    runUtility('--restore', ...args, `--bkfile=${file}`, `--outdir=${outdir}`);
  expect(restore(...pins, '--bkpswd=other').stderr).toContain('EVP_DecryptFinal_ex');
  expect(restore(`--so-pin=${SO_PIN}`, '--pin=abc', '--bkpswd=password').stderr).toMatch(
    /^CKR_PIN_LEN_RANGE \{.*"minLen":4,/,
  );
  expect(readdirSync(outdir)).toEqual([]);
  expect(restore(...pins, '--bkpswd=password')).toEqual({ status: 0, stderr: '' });
  expect(readdirSync(outdir)).toHaveLength(1);
  // What lies there already is neither overwritten nor lost when the backup is refused.
  expect(restore(`--so-pin=${SO_PIN}`, '--pin=abc', '--bkpswd=password').stderr).toContain('EEXIST');
  expect(readdirSync(outdir)).toHaveLength(1);
  // `--outdir` kept the restored token away from the library's folder, so it has to be copied
  // there before `C_Initialize` and the search for slots.
  cpSync(outdir, tokens, { recursive: true });

  library.C_Initialize();
  const restored = library.C_GetSlotList(true)[0]!;
  expect(library.C_GetTokenInfo(restored)).toMatchObject({ label: 'Halvern Vaultline', serialNumber });
  const reopened = openSession(library, restored);
  reopened.login(PIN);
  expect(reopened.find(data).items(0).getAttribute('label')).toBe('kept');
});

it('changes nothing any more on behalf of a program that has ended', () => {
  const library = load(tokens);
  const { slot } = makeToken(library);
  const { serialNumber } = library.C_GetTokenInfo(slot);
  const file = join(homedir(), 'late.bkup');
  const pins = [`--so-pin=${SO_PIN}`, `--pin=${PIN}`, '--bkpswd=password', `--bkfile=${file}`];
  // The utility inherits the variable and refuses when the caller isn't its parent or, on Windows,
  // isn't running.
  const runFor = (caller: number, ...args: string[]) => {
    vi.stubEnv('HVSWKEYSTORE_CALLER', String(caller));
    return runUtility(...args);
  };
  const refused = { status: 1, stderr: 'The program that wanted this has ended\n' };
  const { pid: ended } = spawnSync('true');
  expect(runFor(ended, '--delete-token', '--serial', serialNumber)).toEqual(refused);
  expect(runFor(ended, '--backup', `--serial=${serialNumber}`, ...pins)).toEqual(refused);
  expect(existsSync(file)).toBe(false);
  expect(library.C_GetSlotList(true)).toContainEqual(slot);
  // The same command goes through for the running test process, so the refusals above were due to
  // the caller.
  expect(runFor(process.pid, '--delete-token', '--serial', serialNumber).status).toBe(0);
  vi.unstubAllEnvs();
});
