/*
 * Leads one user through the built program, with openssl judging the signatures and keys that come
 * out. The tests build on each other: machine, tray panel, program and window are shared
 * variables, and tokens, PINs and files are left for later steps. The first group sets up a
 * software token, uses a certificate on it and logs out. The second restarts the program on the
 * same home with more key stores configured, and ends it from the tray. Once a step fails, the
 * remaining ones are skipped.
 */
import { execFile, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import german from '../../renderer/locales/de/common.json';
import { type Panel, startPanel } from '../world/tray-panel';
import { type Device, keyStore, makeDevice } from './key-stores';
import { type RunningProgram, startProgram } from './running-program';
import { PIN, SO_PIN } from './tokens';
import { until } from './until';
import { WindowUser } from './window-user';

/** One user's way through the built program, from the first start on a new machine to the last key. */

vi.setConfig({ testTimeout: 90_000 });

/**
 * The software token has this PIN from the PIN change onwards; the badge of the second group is
 * opened with the shared PIN.
 */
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
let user: WindowUser;

beforeAll(async () => {
  machine = await startMachine();
  panel = await startPanel();
  // Set before the first start, so that both runs of the program and softhsm2-util get it. The
  // file itself is written only for the second group.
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
  // Skipping ends the hook here, so a skipped test prints no output of its own.
  if (isBroken) skip();
  onTestFailed(() => {
    isBroken = true;
    console.log(program.output().slice(-10_000));
  });
});

const inHome = (name: string) => join(machine.home, name);

function openssl(command: string, ...more: string[]): string {
  // The command is split at each space. An argument that contains spaces has to come through
  // `more`, as the subject with the owner's name does.
  const args = [...command.split(' '), ...more];
  const { stdout, stderr } = spawnSync('openssl', args, { cwd: machine.home, encoding: 'utf8' });
  // Both streams count, since openssl writes some of its verdicts to standard error. The exit
  // status isn't looked at: callers judge by the text.
  return stdout + stderr;
}

/**
 * Reads `program` at each call, so it also works after the restart.
 */
const open = async (target?: string) => new WindowUser(await until(() => program.page(target)));
/**
 * Looks at the main area only; the same text in the navigation or in a message doesn't matter.
 */
const hides = (text: string) =>
  until(async () => expect(await user.page.$eval('main', (main) => main.textContent)).not.toContain(text));

const openCard = (label: string) => user.page.locator(`main .kit-card ::-p-text(${label})`).click();
const chooseFile = (name: string) => user.chooseFile(inHome(name));

/** Types the PINs one after the other; the last one is right. */
async function logIn(...pins: string[]): Promise<void> {
  await user.quickAction('Login token');
  const pinWindow = await open('pinpad');
  for (const [index, pin] of pins.entries()) {
    // A further PIN is typed only once the one before was refused. With 'wrong-1234' and PIN, the
    // first goes in at once, and the second after "Wrong PIN" has appeared.
    if (index > 0) await pinWindow.page.locator('::-p-text(Wrong PIN)').wait();
    await pinWindow.page.locator('input').fill(pin);
    await pinWindow.press('Submit');
  }
  await user.readMessage('Logged into token');
  await user.sees('Unlocked');
}

async function importBundle(name: string): Promise<void> {
  await user.quickAction('Import certificate');
  await chooseFile(name);
  await user.type({ Password: FILE_PASSWORD });
  await user.press('Verify');
  await user.sees('Verified');
  // A card doesn't ask: its keys never leave it.
  if (await user.page.$('::-p-text(Private key is exportable)')) {
    await user.page.locator('.hkw-modal label ::-p-text(Yes)').click();
  }
  await user.press('Import');
  await user.readMessage('Certificate imported');
  // The message alone isn't enough: the rows have to show the new certificate before the callers
  // act on it.
  await user.sees(OWNER);
}

/** Saves the owner's certificate with its key. Gives the file's name. */
async function exportBundle(format: string, ending: string): Promise<string> {
  await user.rowAction(OWNER, 'Export');
  await user.page.locator('.hkw-modal .ant-select').click();
  await user.page.locator(`.ant-select-item ::-p-text(${format})`).click();
  await user.type({ Password: FILE_PASSWORD });
  await user.press('Export');
  const exported = `Downloads/certificate.${ending}`;
  // The download may land some time after the click. The two formats differ in their ending, so
  // both exports stay side by side.
  await until(() => expect(existsSync(inHome(exported))).toBe(true));
  return exported;
}

/** Signs a file as the certificate's owner and has openssl judge the signature. */
async function sign(): Promise<string> {
  // Eleven characters repeated 10,000 times make a file of 110,000 bytes.
  writeFileSync(inHome('contract.txt'), 'I promise.\n'.repeat(10_000));
  await user.rowAction(OWNER, 'Generate signature');
  await chooseFile('contract.txt');
  await user.choose('Signature algorithm', 'sha256WithRsaEncryption');
  await user.press('Generate signature');
  await user.readMessage('Signature generated');
  const signature = await user.page.$eval('.hkw-modal textarea', (field) => field.value);
  // The window shows the signature as base64, while openssl wants the raw bytes.
  writeFileSync(inHome('contract.sig'), Buffer.from(signature, 'base64'));
  await user.press('Close');
  // Expects owner.pub in the machine's home; the import test writes it, and it still serves the
  // next morning.
  return openssl('dgst -sha256 -verify owner.pub -signature contract.sig contract.txt');
}

async function deleteOwner(): Promise<void> {
  await user.rowAction(OWNER, 'Delete');
  // The row's action only opens a question. The footer is named so that the click reaches the
  // dialog's button and not another "Delete".
  await user.page.locator('.hkw-modal-footer ::-p-text(Delete)').click();
  await user.readMessage('Certificate deleted');
  await hides(OWNER);
}

describe('a new user', () => {
  it('opens the dashboard from the tray', async () => {
    // The program has only just been started, so this is retried until its tray menu can be used.
    await until(() => panel.choose('Dashboard'));
    user = await open();
    await user.sees('Where is your certificate?');
  });

  it('initialises the software key store', async () => {
    await openCard('Halvern Vaultline');
    await user.quickAction('Initialize token');
    await user.type({ 'New token administrator password *': SO_PIN, 'New PIN for user *': PIN });
    await user.press('Initialize');
    await user.readMessage('Token initialized');
    await user.sees('Locked');
  });

  it('logs in at the second try', async () => {
    await logIn('wrong-1234', PIN);
  });

  it('makes a key and a request for it', async () => {
    await user.quickAction('Generate CSR');
    await user.choose('Key type', 'ECDSA');
    await user.choose('Curve', 'P-256');
    await user.choose('Signature algorithm', 'ecdsaWithSha256');
    await user.press('Generate');
    await user.readMessage('CSR generated');
    writeFileSync(inHome('new.csr'), await user.page.$eval('.hkw-modal textarea', (field) => field.value));
    await user.press('Close');
    // A request is signed with the very key it asks a certificate for, so this shows that the
    // token's key and the public key in it belong together.
    expect(openssl('req -verify -noout -in new.csr')).toContain('verify OK');
  });

  it('imports a certificate with its key, signs with it and takes both along', async () => {
    const names = '-keyout owner.key -out owner.pem';
    // The name has letters beyond ASCII, which openssl reads correctly from the subject only with
    // -utf8.
    openssl(`req -x509 -newkey rsa:2048 -nodes -utf8 -extensions v3_req ${names} -subj`, `/CN=${OWNER}`);
    openssl(`pkcs12 -export -inkey owner.key -in owner.pem -out owner.p12 -passout pass:${FILE_PASSWORD}`);
    // Has to be there before `sign` is called, which verifies against it.
    writeFileSync(inHome('owner.pub'), openssl('x509 -in owner.pem -noout -pubkey'));
    await importBundle('owner.p12');
    expect(await sign()).toContain('Verified OK');

    // Nothing here reads this file; the smart card imports it in the second group.
    await exportBundle('GLCK', 'glck');
    const exported = await exportBundle('PKCS#12', 'p12');
    openssl(`pkcs12 -in ${exported} -nocerts -nodes -out exported.key -passin pass:${FILE_PASSWORD}`);
    // Both keys pass through the same command because exported.key may carry further attributes as
    // text, which would spoil a comparison of the files.
    expect(openssl('pkey -in exported.key')).toBe(openssl('pkey -in owner.key'));
  });

  it('opens a bundle that was encrypted for that certificate', async () => {
    spawnSync('zip', ['owner.p12.zip', 'owner.p12'], { cwd: machine.home });
    // Encrypted to owner.pem, whose private key was imported into the token by the test before;
    // the program needs that key to open the letter.
    openssl('cms -encrypt -aes256 -binary -outform DER -in owner.p12.zip -out letter.p7m owner.pem');
    spawnSync('zip', ['My letter.smpb', 'owner.pem', 'letter.p7m'], { cwd: machine.home });
    // As a file manager does at a double click.
    execFile('gio', ['open', inHome('My letter.smpb')], { env: { ...process.env, PATH: systemPath } });
    // Until the box is there, `find` gives undefined and the call on it throws, which makes
    // `until` try again.
    const box = await until(async () => {
      const pages = await user.page.browser().pages();
      return pages.find((page) => page.url().startsWith('data:'))!.waitForSelector('button');
    });
    // What was encrypted was itself a zip file, so the result must equal it byte for byte, beside
    // the letter and under its name.
    expect(readFileSync(inHome('My letter.zip'))).toEqual(readFileSync(inHome('owner.p12.zip')));
    // The mouse would miss a box that has its text but takes no input yet.
    await box!.evaluate((button) => button.click());
  });

  it('changes the PIN', async () => {
    const change = async (current: string) => {
      await user.quickAction('PIN management', 'Change PIN');
      await user.type({ 'Current PIN *': current, 'New PIN *': NEW_PIN, 'Confirm PIN *': NEW_PIN });
      await user.press('Change PIN');
    };
    // A wrong current PIN also ends the login. That is why the token reads "Locked" afterwards and
    // needs `logIn` before the second attempt.
    await change('wrong-1234');
    await user.readMessage('Current PIN validation failed');
    await user.sees('Locked');
    await logIn(PIN);
    await change(PIN);
    await user.readMessage('Pin has been changed');
    await user.sees('Locked');
    // Proves that the new PIN is really the one in force, and leaves the token open for the
    // deletion that follows.
    await logIn(NEW_PIN);
  });

  it('deletes the certificate and logs out', async () => {
    await deleteOwner();
    await user.quickAction('Logout token');
    await user.readMessage('Logged out');
    await user.sees('Locked');
  });
});

describe('the next morning', () => {
  beforeAll(async () => {
    // The skipping above applies to tests, not to this hook, which would otherwise go on with a
    // program in an unknown state.
    if (isBroken) return;
    program.quit();
    // The old process must be gone before its configuration is changed and a second one uses the
    // same home.
    expect(await program.exit).toBe(1);
    device = makeDevice('etoken', ['Badge']);
    copyFileSync(join(import.meta.dirname, '../../libs/mac/hvswkeystore.cjs'), inHome('etoken.cjs'));
    // SoftHSM reads this file for the place of its tokens, so it and the folder have to exist
    // before the card is initialised.
    writeFileSync(process.env['SOFTHSM2_CONF']!, `directories.tokendir = ${inHome('cards')}\n`);
    mkdirSync(inHome('cards'));
    const card = ['--init-token', '--free', '--label', 'Smart card', '--so-pin', SO_PIN, '--pin', CARD_PIN];
    // Stops the set-up right here if there is no card, instead of letting a later step fail for
    // want of it.
    expect(spawnSync('softhsm2-util', card).status).toBe(0);
    const file = inHome('.halvern-keyward/config.json');
    const settings = JSON.parse(readFileSync(file, 'utf8'));
    // Keeps what the first run saved. An entry for ETOKEN is replaced rather than doubled, and the
    // card is added at the end.
    settings.keystores = [
      ...settings.keystores.filter(({ id }: { id: string }) => id !== 'ETOKEN'),
      keyStore('ETOKEN', device.library),
      keyStore('CARD', '/usr/lib/softhsm/libsofthsm2.so'),
    ];
    writeFileSync(file, JSON.stringify(settings));
    // With the address as an argument the window opens by itself, without the way through the
    // tray.
    program = startProgram('hvkeyward://dashboard');
    user = await open();
  });

  it("finds yesterday's token and uses a smart card", async () => {
    await user.sees('Halvern Vaultline');
    await openCard('Smart card');
    await logIn(CARD_PIN);
    await importBundle('Downloads/certificate.glck');
    // The public key is still that of the first import, so this also shows that the key survived
    // export and import unchanged.
    expect(await sign()).toContain('Verified OK');
    await deleteOwner();
  });

  it('leaves the page of a device that is pulled out', async () => {
    device.plug('Badge');
    await user.readMessage('Badge');
    await user.page.locator('nav ::-p-text(Badge)').click();
    await logIn(PIN);
    // Now no badge is plugged in. The window has to return to the dashboard by itself, with a
    // message that names the badge.
    device.plug();
    await user.sees('Where is your certificate?');
    await user.readMessage('Badge');
    await hides('Badge');
  });

  it('speaks German once the tray menu says so', async () => {
    await panel.choose('Language', 'Deutsch');
    await user.sees(german.dashboard['cert-where']);
    // The tray menu has changed its language too, so the entry goes by its German name here.
    await panel.choose('Sprache', 'English');
    await user.sees('Where is your certificate?');
  });

  it('opens the dashboard again at its address', async () => {
    await user.page.close();
    execFile('xdg-open', ['hvkeyward://dashboard'], { env: { ...process.env, PATH: systemPath } });
    // The closed page can't be used any more, so the new window needs a new user object.
    user = await open();
    await user.sees('Where is your certificate?');
  });

  it('ends from the tray and leaves no browser behind', async () => {
    const browsers = () =>
      readdirSync('/proc').filter((id) => {
        try {
          // The browser's folder lies in this test's home, so browsers started elsewhere don't
          // count.
          return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(inHome('.halvern-keyward/browser'));
        } catch {
          // Entries that are no processes have no such file, and a process can end between listing
          // and reading; both are left out.
          return false;
        }
      });
    // Without a match now, the empty list at the end would prove nothing.
    expect(browsers()).not.toEqual([]);
    await panel.choose('Exit');
    expect(await program.exit).toBe(1);
    // The browser's processes may outlast the program for a moment, hence the retries.
    await until(() => expect(browsers()).toEqual([]));
  });
});
