/*
 * Tries the key store through its library calls, and looks at its files, damages them or puts them
 * back in between. A second `load` of the same folder stands for another process, which shares
 * only the disk with the first. Most cases make a token with `makeToken`, whose session is already
 * logged in as the user, and then compare labels, flags or refusals. The later cases load special
 * settings, which turn the store into a device, a card or a store without login.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { CKC, CKF, CKR, CKU, ObjectClass } from '../../platform/cryptoki/constants';
import type { Session } from '../../platform/cryptoki/session';
import type { AttributeTemplate } from '../../platform/cryptoki/template';
import { startCpuClock } from '../../testbed/harness/cpu-clock';
import { load, makeToken, newFolder, openSession, PIN, SO_PIN } from './fixture';
import type { Settings } from './settings';

/**
 * Compares only the code, so the wording of a refusal is free to change.
 */
const refusal = (code: CKR) => expect.objectContaining({ code });

/**
 * A private token object unless the template says otherwise, since its entries come last and win.
 * The value contains the label, which gives a known text to search the files for.
 */
const data = (label: string, template: AttributeTemplate = {}): AttributeTemplate => ({
  class: ObjectClass.DATA,
  token: true,
  private: true,
  label,
  value: Buffer.from(`secret of ${label}`),
  ...template,
});

/**
 * The mark `test` keeps out other data objects, such as the one that holds the PIN rules.
 */
const labels = (session: Session) =>
  [...session.find({ class: ObjectClass.DATA, application: 'test' })].map((each) =>
    each.getAttribute('label'),
  );

function allTexts(folder: string): string {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
    .join('\n');
}

/**
 * Takes the first match, so the folder should hold only one such file when this is called. Without
 * a match `join` throws.
 */
const findFile = (folder: string, ending: string) =>
  join(
    folder,
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((name) => name.endsWith(ending))!,
  );

it('keeps tokens in the order of their making, and their objects in the order of theirs', () => {
  const folder = newFolder();
  const first = load(folder);
  const { session } = makeToken(first, 'One');
  // Not in alphabetical order, so sorting by label would be noticed.
  for (const label of ['c', 'a', 'b']) session.create(data(label, { application: 'test' }));
  makeToken(first, 'Two');
  first.C_Finalize();

  const second = load(folder);
  const slots = second.C_GetSlotList(true);
  // The empty label at the end is the free place for a new token.
  expect(slots.map((slot) => second.C_GetTokenInfo(slot).label)).toEqual(['One', 'Two', '']);
  const reopened = openSession(second, slots[0]!);
  reopened.login(PIN);
  expect(labels(reopened)).toEqual(['c', 'a', 'b']);
});

it('calls its objects by the same handles in the next process, also when others have come or gone', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  // The object that goes was made before the one that stays. Handles that merely counted the
  // objects would move up by one in the next process.
  const [gone, kept] = ['gone', 'kept'].map((label) => session.create(data(label)));
  session.destroy(gone!);

  const library = load(folder);
  const next = openSession(library, library.C_GetSlotList(true)[0]!);
  next.login(PIN);
  next.create(data('new'));
  expect([...next.find({ label: 'kept' })].map(({ handle }) => handle)).toEqual([kept!.handle]);
});

it('shows another process what is finished, changed and removed', () => {
  const folder = newFolder();
  const { session: ours } = makeToken(load(folder));
  const other = load(folder);
  const theirs = openSession(other, other.C_GetSlotList(true)[0]!);
  // The other process is logged in before the object exists, so each of its searches has to notice
  // what has changed on the disk since.
  theirs.login(PIN);

  const object = ours.create(data('new', { application: 'test' }));
  expect(labels(theirs)).toEqual(['new']);
  object.setAttribute('label', 'changed');
  expect(labels(theirs)).toEqual(['changed']);
  ours.destroy(object);
  expect(labels(theirs)).toEqual([]);
});

it('removes what a killed process left unfinished, but not what one is writing', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  session.create(data('done', { application: 'test' }));
  const [object] = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.object.json'),
  );
  // Named after a real object, as the unfinished file of a replacement would be.
  const unfinished = (name: string) => join(folder, `${object}.${name}.tmp`);
  for (const name of ['old', 'new']) writeFileSync(unfinished(name), '{');
  const yesterday = new Date(Date.now() - 24 * 60 * 60 * 1000);
  // Only the age tells the two apart: a file from yesterday has no writer any more, while the
  // fresh one may still have one.
  utimesSync(unfinished('old'), yesterday, yesterday);
  // This search is also what clears the old file away, so it has to come before the look at the
  // disk.
  expect(labels(session)).toEqual(['done']);
  expect(['old', 'new'].map((name) => existsSync(unfinished(name)))).toEqual([false, true]);
});

it('finds its own new objects where the file system counts whole seconds', () => {
  // Only `performance` stands still until the test moves it; dates and file times stay real.
  vi.useFakeTimers({ toFake: ['performance'] });
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  session.create(data('first', { application: 'test' }));
  const content = dirname(findFile(folder, '.object.json'));
  const { atime, mtime } = statSync(content);
  for (const label of ['second', 'third']) {
    // Looking first lets the store remember a listing without the new object, which is what could
    // mislead it afterwards.
    expect(labels(session)).not.toContain(label);
    vi.advanceTimersByTime(500);
    labels(session);
    session.create(data(label, { application: 'test' }));
    // Puts back the time the folder had before. So the folder looks unchanged although it has a
    // new file, as it would when both changes fall into the same second.
    utimesSync(content, atime, mtime);
    expect(labels(session)).toContain(label);
  }
  vi.useRealTimers();
});

it('removes the old keys that a process killed in a new initialisation left, when the token is opened', () => {
  const folder = newFolder();
  const library = load(folder);
  const { slot, session } = makeToken(library);
  session.create(data('old', { application: 'test' }));
  const old = dirname(findFile(folder, '.object.json'));
  // A token with open sessions can't be initialised again.
  library.C_CloseAllSessions(slot);
  // The new initialisation removes the old subfolder, so it is copied away first and put back
  // afterwards. That is the state after a process was killed just before the removal. The copy
  // lies beside the token's folder, and without a header it isn't taken for a token.
  cpSync(old, join(folder, 'kept'), { recursive: true });
  library.C_InitToken(slot, SO_PIN, 'New');
  cpSync(join(folder, 'kept'), old, { recursive: true });
  // What another process is just filling has PINs, and no objects yet.
  const filling = join(dirname(old), 'filling');
  mkdirSync(filling);
  writeFileSync(join(filling, 'so.json'), '{}');
  openSession(library, slot);
  // The old subfolder has objects but isn't the one that the header names, so it goes. The other
  // has no objects and stays.
  expect([old, filling].map((path) => existsSync(path))).toEqual([false, true]);
});

it('leaves the PINs alone of a token that another process has initialised anew', () => {
  const folder = newFolder();
  const library = load(folder);
  const { slot, session } = makeToken(library);
  session.logout();
  // From here on the session holds the key of the token as it was before the other process
  // replaced it.
  session.login(SO_PIN, CKU.SO);
  const other = load(folder);
  const theirs = other.C_GetSlotList(true)[0]!;
  other.C_InitToken(theirs, SO_PIN, 'Anew');
  // A PIN written now would seal the old key, which opens nothing in the new token.
  expect(() => session.initPin('stray-5678')).toThrow(refusal(CKR.USER_NOT_LOGGED_IN));
  // Nothing was left behind in the new token: it has no user PIN, and below its security officer
  // can still log in.
  expect(library.C_GetTokenInfo(slot).flags & CKF.USER_PIN_INITIALIZED).toBe(0);
  openSession(other, theirs).login(SO_PIN, CKU.SO);
});

it('writes nothing private in the clear, and ignores a damaged object', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  session.create(data('hidden', { application: 'test' }));
  // One public object beside the private one, so that both forms of file are damaged below.
  session.create(data('open', { application: 'test', private: false }));
  const texts = allTexts(folder);
  for (const text of ['hidden', 'secret of hidden', PIN, SO_PIN]) {
    expect(texts).not.toContain(text);
    // Values are stored in base64, so a text could lie open in that form as well.
    expect(texts).not.toContain(Buffer.from(text).toString('base64'));
  }
  const objects = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.object.json'),
  );
  expect(objects).toHaveLength(2);
  for (const name of objects) {
    const path = join(folder, name);
    const text = readFileSync(path, 'utf8');
    // Changes the character at position 60 and keeps the length. A '1' becomes '2' and anything
    // else becomes '1', so the text surely differs.
    writeFileSync(path, text.slice(0, 60) + (text[60] === '1' ? '2' : '1') + text.slice(61));
  }
  // Neither object is found, and the search doesn't fail because of them.
  expect(labels(session)).toEqual([]);
});

it('locks a PIN after too many wrong ones, across processes, until the security officer sets another', () => {
  const folder = newFolder();
  const library = load(folder);
  const { slot, session } = makeToken(library);
  session.logout();
  // The mask covers the three user flags: 0x10000 for a low count, 0x20000 for the final try and
  // 0x40000 for locked.
  const flags = () => library.C_GetTokenInfo(slot).flags & 0x70000;
  expect(flags()).toBe(0);
  // The default limit is 10, so nine failures leave one try, which gives 0x10000 and 0x20000
  // together.
  for (let attempt = 1; attempt <= 9; attempt++) {
    expect(() => session.login('wrong')).toThrow(refusal(CKR.PIN_INCORRECT));
  }
  expect(flags()).toBe(0x30000);
  const other = load(folder);
  const elsewhere = openSession(other, other.C_GetSlotList(true)[0]!);
  // The tenth attempt is still checked, because only a count above 10 is refused. Afterwards no
  // try is left, so the flags change to 0x10000 and 0x40000.
  expect(() => elsewhere.login('wrong')).toThrow(refusal(CKR.PIN_INCORRECT));
  expect(flags()).toBe(0x50000);
  // This is the eleventh attempt, which is refused before the PIN is looked at, so even the right
  // one doesn't help.
  expect(() => session.login(PIN)).toThrow(refusal(CKR.PIN_LOCKED));

  session.login(SO_PIN, CKU.SO);
  // Setting a PIN also forgets the wrong ones, which is why the flags are zero at the end.
  session.initPin('another');
  session.logout();
  session.login('another');
  expect(flags()).toBe(0);
});

/**
 * What a token keeps besides its PINs and objects. The right PIN has to work whatever state these
 * are in.
 */
const RECORDS = ['user.state.json', 'user.failed', 'rules.json'];

// In the wrong shape `maxtry` is 0. Taken as it stands it would lock the first login, since a
// count of 1 is already more than 0.
it.each([
  { name: 'cut off', damage: (path: string) => writeFileSync(path, '{"maxtry":') },
  { name: 'of a wrong shape', damage: (path: string) => writeFileSync(path, '{"maxtry":0,"lastLogin":[]}') },
  // Nobody can read, write or replace a folder as a file, not even root.
  {
    name: 'closed to everybody',
    damage: (path: string) => mkdirSync(join(path, 'in-the-way'), { recursive: true }),
  },
])('opens a token with the right PIN every time while its bookkeeping is $name', ({ name, damage }) => {
  const folder = newFolder();
  const library = load(folder);
  const { slot, session } = makeToken(library);
  session.create(data('kept', { application: 'test' }));
  session.logout();
  const content = dirname(findFile(folder, 'user.json'));
  for (const record of RECORDS) {
    // A folder can't be made where a file lies, so the record goes first. `force` allows for one
    // that was never written.
    rmSync(join(content, record), { force: true });
    // What counts wrong PINs counts its bytes.
    if (record !== 'user.failed' || name === 'closed to everybody') damage(join(content, record));
  }
  // One login more than the limit of 10. If each one left its count behind, the eleventh would be
  // refused as locked.
  for (let login = 1; login <= 11; login++) {
    session.login(PIN);
    expect(labels(session)).toEqual(['kept']);
    session.logout();
  }
  expect(library.C_GetTokenInfo(slot).flags & 0x70000).toBe(0);
});

it('shows the other tokens while the PIN file of one is unreadable', () => {
  const folder = newFolder();
  const library = load(folder);
  makeToken(library, 'Damaged');
  // Looked up before the second token exists, so it can only be the file of the first.
  const path = findFile(folder, 'user.json');
  makeToken(library, 'Sound');
  rmSync(path);
  // A folder in place of the file makes reading fail with an error other than a missing file.
  mkdirSync(path);
  const again = load(folder);
  const tokens = again.C_GetSlotList(true).map((slot) => again.C_GetTokenInfo(slot));
  // The damaged token is still listed and merely seems to have no user PIN. The last entry is the
  // free place.
  expect(tokens.map(({ label, flags }) => [label, flags & CKF.USER_PIN_INITIALIZED])).toEqual([
    ['Damaged', 0],
    ['Sound', CKF.USER_PIN_INITIALIZED],
    ['', 0],
  ]);
});

it('makes guesses at a PIN that people type as dear as those at the password of a backup', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  session.setPin(PIN, 'typed-1234');
  // The cost is the N of scrypt, here 131072. It is read from the file because it is stored beside
  // the salt of each PIN.
  expect(JSON.parse(readFileSync(findFile(folder, 'user.json'), 'utf8')).cost).toBe(2 ** 17);
});

it('never offers the place of a token with a damaged header for a new one, and says what it found', async () => {
  const folder = newFolder();
  const library = load(folder);
  const { slot, session } = makeToken(library);
  session.create(data('kept', { application: 'test' }));
  library.C_CloseAllSessions(slot);
  const path = findFile(folder, 'token.json');
  const header = readFileSync(path);
  // Listens before the damage is done: the warning comes only once for each path, so a later
  // listener would miss it.
  const warned = new Promise<Error>((resolve) => process.once('warning', resolve));
  // Twenty bytes are a piece of JSON that can't be parsed.
  writeFileSync(path, header.subarray(0, 20));
  // The header can't be read, but its file exists, so the place isn't free and nothing in it is
  // replaced.
  expect(() => library.C_InitToken(slot, SO_PIN, 'New')).toThrow(refusal(CKR.TOKEN_NOT_RECOGNIZED));
  expect((await warned).message).toContain(dirname(path));
  expect(library.C_GetSlotList(true)).not.toContainEqual(slot);

  // With the header put back the token is whole again, which shows that its keys and objects were
  // left alone.
  writeFileSync(path, header);
  const again = load(folder);
  const reopened = openSession(again, again.C_GetSlotList(true)[0]!);
  reopened.login(PIN);
  expect(labels(reopened)).toEqual(['kept']);
});

it('lists its tokens beside folders that can not be read or are damaged', () => {
  const folder = newFolder();
  makeToken(load(folder), 'Sound');
  // Here the header itself is a folder, so reading it fails with an error of the file system and
  // not of the JSON.
  mkdirSync(join(folder, 'closed/token.json'), { recursive: true });
  const header = { format: 1, label: 'Damaged', serial: '1', created: 1, content: 'x' };
  // Each entry spoils one field. The first three aren't texts, and the last is a text that would
  // lead out of the token's folder.
  const damages = [{ label: {} }, { serial: {} }, { content: {} }, { content: '../../outside' }];
  for (const [index, damage] of damages.entries()) {
    mkdirSync(join(folder, `damaged-${index}`));
    writeFileSync(join(folder, `damaged-${index}`, 'token.json'), JSON.stringify({ ...header, ...damage }));
  }
  const library = load(folder);
  const labels = library.C_GetSlotList(true).map((slot) => library.C_GetTokenInfo(slot).label);
  expect(labels).toEqual(['Sound', '']);
});

it('initialises a token again only with the PIN of its security officer, and keeps its serial number', () => {
  const library = load();
  const { slot, session } = makeToken(library);
  session.create(data('old', { application: 'test' }));
  const { serialNumber } = library.C_GetTokenInfo(slot);
  // With the right PIN, so that the open session is the only reason for the refusal.
  expect(() => library.C_InitToken(slot, SO_PIN, 'New')).toThrow(refusal(CKR.SESSION_EXISTS));
  library.C_CloseAllSessions(slot);
  expect(() => library.C_InitToken(slot, 'wrong', 'New')).toThrow(refusal(CKR.PIN_INCORRECT));
  library.C_InitToken(slot, SO_PIN, 'New');

  expect(library.C_GetTokenInfo(slot)).toMatchObject({ label: 'New', serialNumber });
  const reopened = openSession(library, slot);
  // Only the security officer's PIN is set anew, so the user has none until `initPin` gives one.
  expect(() => reopened.login(PIN)).toThrow(refusal(CKR.USER_PIN_NOT_INITIALIZED));
  reopened.login(SO_PIN, CKU.SO);
  reopened.initPin(PIN);
  reopened.logout();
  reopened.login(PIN);
  // The PIN is the same as before, but the token has a new key and an empty subfolder, so the old
  // object is gone.
  expect(labels(reopened)).toEqual([]);
});

it('refuses sessions that outlive their token, and ends them when the token is replaced', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  const other = load(folder);
  const slot = other.C_GetSlotList(true)[0]!;
  other.C_InitToken(slot, SO_PIN, 'Replaced');
  // The replaced token is empty for the old session: a search finds nothing and doesn't throw,
  // while the next line shows that creating is refused.
  expect(session.find({ class: ObjectClass.DATA, application: 'test' }).length).toBe(0);
  expect(() => session.create(data('late'))).toThrow(refusal(CKR.USER_NOT_LOGGED_IN));
  // Now the whole token is gone from the disk, which is a different refusal from a replaced one.
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
  expect(() => session.find()).toThrow(refusal(CKR.TOKEN_NOT_PRESENT));
});

/**
 * The PIN rules appear as a data object, which is found by this identifier.
 */
const RULES = { objectId: Buffer.from('0000000000008001', 'hex'), class: ObjectClass.DATA };

it('takes new PIN rules as a whole, shows them, and holds PINs to them', () => {
  const library = load();
  const { session } = makeToken(library);
  session.logout();
  const rules = session.find(RULES).items(0);
  const read = () => JSON.parse(rules.getAttribute('value').toString('utf8'));
  expect(read()).toMatchObject({
    minLen: 4,
    maxLen: 255,
    maxtry: 10,
    so: { failed: 0 },
    user: { status: 1 },
  });

  // A single rule can't be set before 0x80005352 has been set to 3.
  expect(() => rules.setAttribute(0x80005354, 8)).toThrow(refusal(CKR.ACTION_PROHIBITED));
  // The value at position n belongs to the attribute 0x80005352 + n. So 7 goes to 0x80005353 and
  // is read back as `idvers`, 8 goes to 0x80005354 as `minLen`, and the last 5 goes to 0x8000535a
  // as `maxtry`.
  const values = [3, 7, 8, 20, 90, 5, 3, 2, 5];
  rules.setAttribute(0x80005352, 3);
  values.slice(1).forEach((value, index) => {
    rules.setAttribute(0x80005353 + index, value);
  });
  // Everything has been set, yet the old rules still show. They change together when 0x80005352
  // becomes 1.
  expect(read()).toMatchObject({ idvers: 0, minLen: 4 });
  rules.setAttribute(0x80005352, 1);
  expect(read()).toMatchObject({
    idvers: 7,
    minLen: 8,
    maxLen: 20,
    expire: 90,
    format: 5,
    option: 3,
    histry: 2,
    maxtry: 5,
  });

  const change = (from: string, to: string) => () => session.setPin(from, to);
  // Six characters are fewer than the minimum of 8. The next two PINs have 12 and 18, which fits
  // the range up to 20, so they are refused for their characters.
  expect(change(PIN, 'Short1')).toThrow(refusal(CKR.PIN_LEN_RANGE));
  expect(change(PIN, 'no-capital-1')).toThrow(refusal(CKR.PIN_INVALID));
  expect(change(PIN, 'Three-111-in-a-row')).toThrow(refusal(CKR.PIN_INVALID));
  change(PIN, 'First-PIN-1')();
  // `histry` is 2, and the current PIN is one of the two remembered. After the second PIN the
  // first is still among them; after the third only the third and second are, so the first is
  // allowed again.
  expect(change('First-PIN-1', 'First-PIN-1')).toThrow(refusal(CKR.PIN_INVALID));
  change('First-PIN-1', 'Second-PIN-2')();
  expect(change('Second-PIN-2', 'First-PIN-1')).toThrow(refusal(CKR.PIN_INVALID));
  change('Second-PIN-2', 'Third-PIN-3')();
  change('Third-PIN-3', 'First-PIN-1')();
  // Each PIN is stretched, which takes long on a busy machine.
}, 300_000);

it('plays a device: plugged in and out, its own texts, the PIN before each use of one key', () => {
  const slot = {
    description: 'Yubico YubiKey CCID',
    manufacturer: 'Yubico',
    present: true,
    token: { label: 'YubiKey PIV', serial: '12345678', soPin: SO_PIN, pin: PIN },
  };
  // Names the identifier in hexadecimal of the key that wants the PIN before each use.
  const settings: Partial<Settings> = { removable: true, slots: [slot], alwaysAuthenticate: ['02'] };
  const library = load(newFolder(), settings);
  const [handle] = library.C_GetSlotList(true);
  expect(library.C_GetSlotInfo(handle!)).toMatchObject({
    slotDescription: slot.description,
    manufacturerID: 'Yubico',
    flags: CKF.TOKEN_PRESENT | CKF.REMOVABLE_DEVICE,
  });
  expect(library.C_GetTokenInfo(handle!)).toMatchObject({ label: 'YubiKey PIV', serialNumber: '12345678' });

  const session = openSession(library, handle!);
  session.login(PIN);
  const makeKey = (id: number) =>
    session.generateKeyPair(
      'EC_KEY_PAIR_GEN',
      { paramsEC: Buffer.from('06082a8648ce3d030107', 'hex') },
      { id: Buffer.of(id), sign: true },
    ).privateKey;
  // The first key signs after the normal login. The signature has 64 bytes, 32 each for r and s.
  expect(session.createSign('ECDSA_SHA256', makeKey(1)).once(Buffer.of(1))).toHaveLength(64);
  const asking = makeKey(2);
  // The login of the session isn't enough for the second key.
  expect(() => session.createSign('ECDSA_SHA256', asking).once(Buffer.of(1))).toThrow(
    refusal(CKR.USER_NOT_LOGGED_IN),
  );
  // The operation is started before the PIN is given, because a context-specific login belongs to
  // an operation that is already waiting.
  const signing = session.createSign('ECDSA_SHA256', asking);
  // A wrong PIN doesn't end the operation: the right one still lets the same one sign.
  expect(() => session.login('wrong', CKU.CONTEXT_SPECIFIC)).toThrow(refusal(CKR.PIN_INCORRECT));
  session.login(PIN, CKU.CONTEXT_SPECIFIC);
  expect(signing.once(Buffer.of(1))).toHaveLength(64);

  // Changes the settings that the library was loaded with, and the next listing reads them again.
  slot.present = false;
  expect(library.C_GetSlotList(true)).toEqual([]);
  // The slot without its token is still there under the same handle.
  expect(library.C_GetSlotList(false)).toEqual([handle]);
  // Unplugging has ended the session, and plugging in again doesn't bring it back.
  expect(() => session.find()).toThrow(refusal(CKR.SESSION_HANDLE_INVALID));
  slot.present = true;
  expect(library.C_GetSlotList(true)).toEqual([handle]);
});

it('plays a PIV card, in each of whose places a new key takes that of the old one, and its handle', () => {
  const slot = {
    description: 'Yubico YubiKey CCID',
    manufacturer: 'Yubico',
    token: { label: 'YubiKey PIV', serial: '12345678', soPin: SO_PIN, pin: PIN },
  };
  const library = load(newFolder(), { isPivCard: true, slots: [slot] });
  const session = openSession(library, library.C_GetSlotList(true)[0]!);
  session.login(PIN);
  const makeKey = (id: number) =>
    session.generateKeyPair(
      'EC_KEY_PAIR_GEN',
      { id: Buffer.of(id), paramsEC: Buffer.from('06082a8648ce3d030107', 'hex'), token: true },
      { id: Buffer.of(id), sign: true, token: true },
    );
  const count = (template: AttributeTemplate) => session.find(template).length;
  const first = makeKey(1);
  makeKey(2);
  // Read before the second key is made, because afterwards the same object shows the new point.
  const point = first.publicKey.getAttribute('pointEC');
  const second = makeKey(1);
  expect(second.privateKey.handle).toEqual(first.privateKey.handle);
  expect(first.publicKey.getAttribute('pointEC')).not.toEqual(point);
  // Three pairs were made, but the third took the place of the first, so two of each kind are
  // left.
  expect([ObjectClass.PRIVATE_KEY, ObjectClass.PUBLIC_KEY].map((kind) => count({ class: kind }))).toEqual([
    2, 2,
  ]);

  const certificate = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: true, id: Buffer.of(1) };
  // Both certificates have the same identifier, so the second replaces the first as a key does.
  for (const value of ['old', 'new']) session.create({ ...certificate, value: Buffer.from(value) });
  expect(count({ class: ObjectClass.CERTIFICATE })).toBe(1);
  expect(session.find(certificate).items(0).getAttribute('value').toString()).toBe('new');
});

it('plays a store without login, whose keys are there at once and next time', () => {
  const folder = newFolder();
  const settings = { loginRequired: false, slots: [{ description: 'System', manufacturer: 'Maker' }] };
  const library = load(folder, settings);
  const slot = library.C_GetSlotList(true)[0]!;
  // Without token settings the label comes from the description of the slot.
  expect(library.C_GetTokenInfo(slot)).toMatchObject({ label: 'System' });
  expect(library.C_GetTokenInfo(slot).flags & CKF.LOGIN_REQUIRED).toBe(0);
  // The object is private, yet no `login` comes before it.
  openSession(library, slot).create(data('kept', { application: 'test' }));
  library.C_Finalize();
  // The PIN that the store gave itself lies in the folder, so a later load with the same settings
  // opens the same token.
  const again = load(folder, settings);
  const session = openSession(again, again.C_GetSlotList(true)[0]!);
  expect(labels(session)).toEqual(['kept']);

  const EC = { paramsEC: Buffer.from('06082a8648ce3d030107', 'hex') };
  // Both keys are sensitive and differ only in `extractable`. In this store an extractable one
  // still shows its value, and the other refuses.
  const makeKey = (extractable: boolean) =>
    session.generateKeyPair('EC_KEY_PAIR_GEN', EC, { sign: true, sensitive: true, extractable }).privateKey;
  expect(makeKey(true).getAttribute('value')).toHaveLength(32);
  expect(() => makeKey(false).getAttribute('value')).toThrow(refusal(CKR.ATTRIBUTE_SENSITIVE));
});

it('keeps the PIN of a store without login out of reach, and opens one that wrong PINs have locked', () => {
  const folder = newFolder();
  const settings = { loginRequired: false, slots: [{ description: 'System', manufacturer: 'Maker' }] };
  const library = load(folder, settings);
  const slot = library.C_GetSlotList(true)[0]!;
  const session = openSession(library, slot);
  session.create(data('kept', { application: 'test' }));
  // The PIN is wrong on purpose: the refusal says that the function isn't there, and so doesn't
  // tell whether the PIN was right.
  expect(() => session.setPin('wrong', 'new-5678')).toThrow(refusal(CKR.FUNCTION_NOT_SUPPORTED));
  library.C_CloseAllSessions(slot);
  expect(() => library.C_InitToken(slot, SO_PIN, 'New')).toThrow(refusal(CKR.FUNCTION_NOT_SUPPORTED));
  // One byte stands for one wrong PIN, so 11 are more than the limit of 10. The store opens all
  // the same, as nobody types its PIN.
  writeFileSync(join(dirname(findFile(folder, 'user.json')), 'user.failed'), '.'.repeat(11));
  expect(labels(openSession(library, slot))).toEqual(['kept']);
});

it('reads 500 certificates one by one well under a second', () => {
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  const value = Buffer.alloc(1500, 'certificate');
  // Two bytes, the high one first, because 500 numbers don't fit into one: 499 becomes 01 f3.
  const id = (index: number) => Buffer.of(index >> 8, index & 0xff);
  for (let index = 0; index < 500; index++) {
    const type = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: true };
    session.create({ ...type, id: id(index), subject: Buffer.alloc(100), value });
  }

  // Loaded anew, so that nothing is remembered from the writing.
  const library = load(folder);
  const reader = openSession(library, library.C_GetSlotList(true)[0]!);
  // Started after loading and opening, so only the searches and reads are measured.
  const usedMs = startCpuClock();
  const whole = Array.from({ length: 500 }, (_, index) => {
    // Each certificate is searched for by itself, which is slow if every search reads all the
    // files again.
    const certificate = reader.find({ class: ObjectClass.CERTIFICATE, token: true, id: id(index) }).items(0);
    return certificate.getAttributes(['id', 'certType', 'label', 'subject', 'value']).value.equals(value);
  });
  expect(usedMs()).toBeLessThan(1000);
  // Checked after the time, so that a fast answer with wrong values doesn't pass.
  expect(whole.every(Boolean)).toBe(true);
});
