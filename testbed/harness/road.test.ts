import { execFile, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import german from '../../renderer/locales/de/common.json';
import { type Panel, startPanel } from '../world/tray-panel';
import { type Device, keyStore, makeDevice } from './key-stores';
import { type RunningProgram, startProgram } from './running-program';
import { PIN, SO_PIN } from './tokens';

/** One user's way through the built program, from the first start on a new machine to the last key. */

vi.setConfig({ testTimeout: 90_000 });

const NEW_PIN = 'user-5678';
const CARD_PIN = '123456';
const OWNER = 'María Peña (Signature)';
const FILE_PASSWORD = 'bundle-1234';

/** Without the machine's own `xdg-open`. */
const systemPath = process.env['PATH'];

let machine: Machine;
let panel: Panel;
let device: Device;
let program: RunningProgram;
let window: Page;

beforeAll(async () => {
  machine = await startMachine();
  panel = await startPanel();
  process.env['SOFTHSM2_CONF'] = join(machine.home, 'softhsm2.conf');
  program = startProgram();
});

afterAll(async () => {
  program?.quit();
  await program?.exit;
  panel?.close();
  await machine?.stop();
});

// Each step needs those before it.
let isBroken = false;
beforeEach(({ skip, onTestFailed }) => {
  if (isBroken) skip();
  onTestFailed(() => {
    isBroken = true;
    console.log(program.output().slice(-10_000));
  });
});

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 60_000, interval: 50 });
const inHome = (name: string) => join(machine.home, name);

function openssl(command: string, ...more: string[]): string {
  const args = [...command.split(' '), ...more];
  const { stdout, stderr } = spawnSync('openssl', args, { cwd: machine.home, encoding: 'utf8' });
  return stdout + stderr;
}

async function open(target?: string): Promise<Page> {
  const page = await eventually(() => program.page(target));
  page.setDefaultTimeout(60_000);
  return page;
}

const shows = (text: string) =>
  eventually(async () => expect(await window.$eval('body', (body) => body.textContent)).toContain(text));
const hides = (text: string) =>
  eventually(async () => expect(await window.$eval('main', (main) => main.textContent)).not.toContain(text));

const press = (name: string, page = window) =>
  page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
const openCard = (label: string) => window.locator(`main .kit-card ::-p-text(${label})`).click();

async function quickAction(...entries: string[]): Promise<void> {
  await press('Quick actions');
  const find = (entry: string) => window.locator(`.ant-dropdown-menu ::-p-text(${entry})`);
  for (const entry of entries.slice(0, -1)) await find(entry).hover();
  await find(entries.at(-1)!).click();
}

async function certificateAction(certificate: string, entry: string): Promise<void> {
  const row = `//*[contains(@class, "tableRow")][contains(., "${certificate}")]`;
  await window.locator(`::-p-xpath(${row})`).hover();
  await window.locator(`::-p-xpath(${row}//*[@aria-haspopup="menu"])`).click();
  await window.locator(`.kit-menu ::-p-text(${entry})`).click();
}

/** Reads the message on the screen and takes it away, so that the next one shows. */
async function message(text: string): Promise<void> {
  await eventually(async () =>
    expect(await window.$eval('.toast', (toast) => toast.textContent)).toContain(text),
  );
  await window.locator('.toast button').click();
}

async function choose(label: string, value: string): Promise<void> {
  await window.locator(`.dropdown-select ::-p-text(${label}) + button`).click();
  await window.locator(`.dropdown-select-list:not(.ant-dropdown-hidden) ::-p-text(${value})`).click();
}

async function type(texts: Record<string, string>, page = window): Promise<void> {
  for (const [label, text] of Object.entries(texts)) {
    await page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text);
  }
}

async function chooseFile(name: string): Promise<void> {
  const chooser = await window.waitForSelector('.hkw-modal input[type=file]');
  await chooser!.uploadFile(inHome(name));
}

/** Types the PINs one after the other; the last one is right. */
async function logIn(...pins: string[]): Promise<void> {
  await quickAction('Login token');
  const pinWindow = await open('pinpad');
  for (const [index, pin] of pins.entries()) {
    if (index > 0) await pinWindow.locator('::-p-text(Wrong PIN)').wait();
    await pinWindow.locator('input').fill(pin);
    await press('Submit', pinWindow);
  }
  await message('Logged into token');
  await shows('Unlocked');
}

async function importBundle(name: string): Promise<void> {
  await quickAction('Import certificate');
  await chooseFile(name);
  await type({ Password: FILE_PASSWORD });
  await press('Verify');
  await shows('Verified');
  // A card doesn't ask: its keys never leave it.
  if (await window.$('::-p-text(Private key is exportable)')) {
    await window.locator('.hkw-modal label ::-p-text(Yes)').click();
  }
  await press('Import');
  await message('Certificate imported');
  await shows(OWNER);
}

/** Saves the owner's certificate with its key. Gives the file's name. */
async function exportBundle(format: string, ending: string): Promise<string> {
  await certificateAction(OWNER, 'Export');
  await window.locator('.hkw-modal .ant-select').click();
  await window.locator(`.ant-select-item ::-p-text(${format})`).click();
  await type({ Password: FILE_PASSWORD });
  await press('Export');
  const exported = `Downloads/certificate.${ending}`;
  await eventually(() => expect(existsSync(inHome(exported))).toBe(true));
  return exported;
}

/** Signs a file as the certificate's owner and has openssl judge the signature. */
async function sign(): Promise<string> {
  writeFileSync(inHome('contract.txt'), 'I promise.\n'.repeat(10_000));
  await certificateAction(OWNER, 'Generate signature');
  await chooseFile('contract.txt');
  await choose('Signature algorithm', 'sha256WithRsaEncryption');
  await press('Generate signature');
  await message('Signature generated');
  const signature = await window.$eval('.hkw-modal textarea', (field) => field.value);
  writeFileSync(inHome('contract.sig'), Buffer.from(signature, 'base64'));
  await press('Close');
  return openssl('dgst -sha256 -verify owner.pub -signature contract.sig contract.txt');
}

async function deleteOwner(): Promise<void> {
  await certificateAction(OWNER, 'Delete');
  await window.locator('.hkw-modal-footer ::-p-text(Delete)').click();
  await message('Certificate deleted');
  await hides(OWNER);
}

describe('a new user', () => {
  it('opens the dashboard from the tray', async () => {
    await eventually(() => panel.choose('Dashboard'));
    window = await open();
    await shows('Where is your certificate?');
  });

  it('initialises the software key store', async () => {
    await openCard('Halvern Vaultline');
    await quickAction('Initialize token');
    await type({ 'New token administrator password *': SO_PIN, 'New PIN for user *': PIN });
    await press('Initialize');
    await message('Token initialized');
    await shows('Locked');
  });

  it('logs in at the second try', async () => {
    await logIn('wrong-1234', PIN);
  });

  it('makes a key and a request for it', async () => {
    await quickAction('Generate CSR');
    await choose('Key type', 'ECDSA');
    await choose('Curve', 'P-256');
    await choose('Signature algorithm', 'ecdsaWithSha256');
    await press('Generate');
    await message('CSR generated');
    writeFileSync(inHome('new.csr'), await window.$eval('.hkw-modal textarea', (field) => field.value));
    await press('Close');
    expect(openssl('req -verify -noout -in new.csr')).toContain('verify OK');
  });

  it('imports a certificate with its key, signs with it and takes both along', async () => {
    const names = '-keyout owner.key -out owner.pem';
    openssl(`req -x509 -newkey rsa:2048 -nodes -utf8 -extensions v3_req ${names} -subj`, `/CN=${OWNER}`);
    openssl(`pkcs12 -export -inkey owner.key -in owner.pem -out owner.p12 -passout pass:${FILE_PASSWORD}`);
    writeFileSync(inHome('owner.pub'), openssl('x509 -in owner.pem -noout -pubkey'));
    await importBundle('owner.p12');
    expect(await sign()).toContain('Verified OK');

    await exportBundle('GLCK', 'glck');
    const exported = await exportBundle('PKCS#12', 'p12');
    openssl(`pkcs12 -in ${exported} -nocerts -nodes -out exported.key -passin pass:${FILE_PASSWORD}`);
    expect(openssl('pkey -in exported.key')).toBe(openssl('pkey -in owner.key'));
  });

  it('opens a bundle that was encrypted for that certificate', async () => {
    spawnSync('zip', ['owner.p12.zip', 'owner.p12'], { cwd: machine.home });
    openssl('cms -encrypt -aes256 -binary -outform DER -in owner.p12.zip -out letter.p7m owner.pem');
    spawnSync('zip', ['My letter.smpb', 'owner.pem', 'letter.p7m'], { cwd: machine.home });
    // As a file manager does at a double click.
    execFile('gio', ['open', inHome('My letter.smpb')], { env: { ...process.env, PATH: systemPath } });
    const box = await eventually(async () => {
      const pages = await window.browser().pages();
      return pages.find((page) => page.url().startsWith('data:'))!.waitForSelector('button');
    });
    expect(readFileSync(inHome('My letter.zip'))).toEqual(readFileSync(inHome('owner.p12.zip')));
    await box!.click();
  });

  it('changes the PIN', async () => {
    const change = async (current: string) => {
      await quickAction('PIN management', 'Change PIN');
      await type({ 'Current PIN *': current, 'New PIN *': NEW_PIN, 'Confirm PIN *': NEW_PIN });
      await press('Change PIN');
    };
    await change('wrong-1234');
    await message('Current PIN validation failed');
    await shows('Locked');
    await logIn(PIN);
    await change(PIN);
    await message('Pin has been changed');
    await shows('Locked');
    await logIn(NEW_PIN);
  });

  it('deletes the certificate and logs out', async () => {
    await deleteOwner();
    await quickAction('Logout token');
    await message('Logged out');
    await shows('Locked');
  });
});

describe('the next morning', () => {
  beforeAll(async () => {
    if (isBroken) return;
    program.quit();
    expect(await program.exit).toBe(1);
    device = makeDevice('etoken', ['Badge']);
    copyFileSync(join(import.meta.dirname, '../../libs/mac/hvswkeystore.cjs'), inHome('etoken.cjs'));
    writeFileSync(process.env['SOFTHSM2_CONF']!, `directories.tokendir = ${inHome('cards')}\n`);
    mkdirSync(inHome('cards'));
    const card = ['--init-token', '--free', '--label', 'Smart card', '--so-pin', SO_PIN, '--pin', CARD_PIN];
    expect(spawnSync('softhsm2-util', card).status).toBe(0);
    const file = inHome('.halvern-keyward/config.json');
    const settings = JSON.parse(readFileSync(file, 'utf8'));
    settings.keystores = [
      ...settings.keystores.filter(({ id }: { id: string }) => id !== 'ETOKEN'),
      keyStore('ETOKEN', device.library),
      keyStore('CARD', '/usr/lib/softhsm/libsofthsm2.so'),
    ];
    writeFileSync(file, JSON.stringify(settings));
    program = startProgram('hvkeyward://dashboard');
    window = await open();
  });

  it("finds yesterday's token and uses a smart card", async () => {
    await shows('Halvern Vaultline');
    await openCard('Smart card');
    await logIn(CARD_PIN);
    await importBundle('Downloads/certificate.glck');
    expect(await sign()).toContain('Verified OK');
    await deleteOwner();
  });

  it('leaves the page of a device that is pulled out', async () => {
    device.plug('Badge');
    await message('Badge');
    await window.locator('nav ::-p-text(Badge)').click();
    await logIn(PIN);
    device.plug();
    await shows('Where is your certificate?');
    await message('Badge');
    await hides('Badge');
  });

  it('speaks German once the tray menu says so', async () => {
    await panel.choose('Language', 'Deutsch');
    await shows(german.dashboard['cert-where']);
    await panel.choose('Sprache', 'English');
    await shows('Where is your certificate?');
  });

  it('opens the dashboard again at its address', async () => {
    await window.close();
    execFile('xdg-open', ['hvkeyward://dashboard'], { env: { ...process.env, PATH: systemPath } });
    window = await open();
    await shows('Where is your certificate?');
  });

  it('ends from the tray and leaves no browser behind', async () => {
    const browsers = () =>
      readdirSync('/proc').filter((id) => {
        try {
          return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(inHome('.halvern-keyward/browser'));
        } catch {
          return false;
        }
      });
    expect(browsers()).not.toEqual([]);
    await panel.choose('Exit');
    expect(await program.exit).toBe(1);
    await eventually(() => expect(browsers()).toEqual([]));
  });
});
