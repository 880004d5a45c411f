import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { Settings } from '../../../companions/hvswkeystore/settings';
import { CKR } from '../../../platform/cryptoki/constants';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { FailingLibrary, type Fault } from '../../../testbed/harness/failing-library';
import {
  initializeToken,
  loadToken,
  openModule,
  PIN,
  SO_PIN,
  softwareLibrary,
} from '../../../testbed/harness/tokens';
import type { BaseToken } from '../base-token';
import { makeCertified } from './certificates.fixture';
import { replaceCalls, SOFTWARE, UNABLE } from './import.fixture';

/** The program's own store, a device that unwraps no keys, and one that has a place for each key. */
export type Card = 'store' | 'device' | 'YubiKey';

const MEMORY = '/dev/shm';
/** Each call that fails costs a card. On a disk their files would take longer than all the rest. */
const cards = mkdtempSync(join(existsSync(MEMORY) ? MEMORY : homedir(), 'keyward-cards-'));
afterAll(() => rmSync(cards, { recursive: true }));

export const NEW_PIN = '5d6e7f8091205e24d3b4c5d6e7f8091a';

/** What a card holds, as the next start of the program finds it. Certificates by their thumbprints. */
export interface Contents {
  /** Empty when the card has none. */
  pin: string;
  certificates: string[];
  signing: string[];
  /** CKA_IDs of the private keys. */
  keyIds: string[];
}

export interface Operation {
  name: string;
  card: Card;
  /** Brings the card into the state in which the operation finds it. */
  prepare?(token: BaseToken): Promise<unknown>;
  run(token: BaseToken): Promise<Result>;
  /** The certificates whose keys are meant to go. */
  ends?: string[] | 'all';
  /** What else is wrong, in words. */
  check?(after: Contents, result: Result, fault: Fault): string | false;
}

const yubiKeySlot = {
  description: 'Yubico YubiKey CCID',
  manufacturer: 'Yubico',
  token: { label: 'YubiKey PIV', serial: '12345678', soPin: SO_PIN, pin: PIN },
};
const SETTINGS: Record<Card, Partial<Settings>> = {
  store: {},
  device: {},
  YubiKey: { isPivCard: true, slots: [yubiKeySlot] },
};

function open(folder: string, card: Card, cover = (lib: Cryptoki) => lib): Promise<BaseToken> {
  const library = softwareLibrary({ folder, ...SETTINGS[card] });
  const lib = cover(card === 'store' ? library : replaceCalls(library, UNABLE));
  return loadToken(openModule(lib, card === 'store' ? SOFTWARE : {}), 0);
}

const SIGNATURES: Partial<Record<KeyTypeStr, { sigAlgo: string; format: string }>> = {
  [KeyTypeStr.RSA]: { sigAlgo: 'sha256WithRSAEncryption', format: 'RSASSA-PKCS1-V1_5' },
  [KeyTypeStr.ECDSA]: { sigAlgo: 'ecdsaWithSHA256', format: 'ECDSA' },
};

async function look(token: BaseToken): Promise<Contents> {
  let pin = '';
  for (const each of [PIN, NEW_PIN]) if (!pin && (await token.verifyPIN(each))) pin = each;
  const certificates = [...(await token.loadCertificates()).values()];
  const signing: string[] = [];
  for (const { id, keyType, thumbprintSha256 } of certificates) {
    const { success } = await token.sign({ certId: id, ...SIGNATURES[keyType]!, datab64: 'AAAA' });
    if (success) signing.push(thumbprintSha256);
  }
  const keys = await token.crypto!.keyStorage.keys();
  return {
    pin,
    certificates: certificates.map(({ thumbprintSha256 }) => thumbprintSha256),
    signing,
    keyIds: keys.filter((id) => id.startsWith('private')).map((id) => token.extractKeyId(id)),
  };
}

/** Once all is well again after the failure, and once the session is gone. */
const FAULTS: Omit<Fault, 'call'>[] = [{ code: CKR.GENERAL_ERROR }, { code: CKR.DEVICE_REMOVED }];
const READS = /^C_(Get|Find)/;

/**
 * Runs the operation once for each of its calls and each way in which that can fail, each time on the same card. Says
 * what was wrong afterwards. Another key on the card must always survive.
 */
export async function findHarm(operation: Operation): Promise<string[]> {
  const { card, prepare, run, ends = [], check } = operation;
  const folder = mkdtempSync(join(cards, 'card-'));
  if (card !== 'YubiKey') initializeToken(openModule(softwareLibrary({ folder })));
  const token = await open(folder, card);
  await makeCertified(token, KeyTypeStr.ECDSA, '256', '02');
  await prepare?.(token);
  const before = await look(await open(folder, card));

  const harm: string[] = [];
  /** Gives the name of the call. */
  const attempt = async (fault: Fault): Promise<string> => {
    const copy = mkdtempSync(join(cards, 'card-'));
    cpSync(folder, copy, { recursive: true });
    const failing = new FailingLibrary();
    const token = await open(copy, card, (lib) => failing.cover(lib));
    await token.login(UserType.USER, PIN);
    await token.loadCertificates();
    failing.fault = fault;
    const result = await run(token);
    failing.fault = undefined;
    if (!failing.failed) return '';
    const after = await look(await open(copy, card));
    rmSync(copy, { recursive: true });
    const isRemoved = fault.code === CKR.DEVICE_REMOVED;
    const faults = [
      ends !== 'all' &&
        before.signing.some((each) => !ends.includes(each) && !after.signing.includes(each)) &&
        'a lost key',
      new Set(after.keyIds).size < after.keyIds.length && 'two keys under one id',
      !isRemoved && new Set(after.certificates).size < after.certificates.length && 'a needless copy',
      check?.(after, result, fault),
    ].filter((each) => each);
    if (faults.length > 0) harm.push(`${failing.failed} ${JSON.stringify({ fault, faults, result })}`);
    return failing.failed;
  };
  for (let call = 1; ; call++) {
    let name = '';
    for (const fault of FAULTS) name = await attempt({ ...fault, call });
    if (!name) return harm;
    // The card has done what it denies.
    if (!READS.test(name)) await attempt({ call, code: CKR.FUNCTION_FAILED, isDone: true });
  }
}
