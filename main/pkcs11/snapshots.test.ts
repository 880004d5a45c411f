/*
 * Checks how token and slot snapshots are read and compared, without a real PKCS#11 library. A
 * stub library hands `TokenInfo` a fixed record with some fields changed, and the tests look at
 * the values it derives or at whether two snapshots count as equal. Slots are compared as plain
 * `SlotInfo` objects filled by hand.
 */
import { expect, it } from 'vitest';
import { toHandle } from '../../platform/cryptoki/handle';
import type { CkTokenInfo, Cryptoki } from '../../platform/cryptoki/types';
import { SlotInfo } from './slot-info';
import { TokenInfo } from './token-info';

const MEBIBYTE = 1024 * 1024;
const version = { major: 1, minor: 2 };

/**
 * The base that each case changes. Two sizes lie above the 10 MiB cap, one is far beyond it and
 * one is below, so capped and uncapped values both occur.
 */
const TOKEN: CkTokenInfo = {
  label: 'Keys',
  manufacturerID: 'Maker',
  model: 'Model',
  serialNumber: '1234',
  flags: 0,
  maxSessionCount: 0,
  sessionCount: 0,
  maxRwSessionCount: 0,
  rwSessionCount: 0,
  maxPinLen: 48,
  minPinLen: 4,
  totalPublicMemory: 20 * MEBIBYTE,
  freePublicMemory: 12 * MEBIBYTE,
  totalPrivateMemory: 2 ** 64,
  freePrivateMemory: 5,
  hardwareVersion: version,
  firmwareVersion: version,
  utcTime: '2031020304050600',
};

function readToken(changes: Partial<CkTokenInfo> = {}): TokenInfo {
  // The stub has the one function that `TokenInfo` calls when it is built, and returns a fresh
  // record at each call.
  const lib = { C_GetTokenInfo: () => ({ ...TOKEN, ...changes }) } as Partial<Cryptoki> as Cryptoki;
  return new TokenInfo(toHandle(1), lib);
}

it.each([
  {
    name: 'memory beyond 10 MiB',
    info: {},
    shown: { totalPublicMemory: 10 * MEBIBYTE, freePrivateMemory: 5 },
  },
  { name: 'memory of unknown size', info: {}, shown: { totalPrivateMemory: 10 * MEBIBYTE } },
  { name: 'a YubiKey', info: { label: 'My YubiKey PIV' }, shown: { maxPinLen: 8 } },
  { name: 'another token', info: { label: 'my yubikey' }, shown: { maxPinLen: 48 } },
  { name: 'a label with blanks', info: { label: ' Mine ' }, shown: { label: 'Mine' } },
  { name: 'a token without a label', info: { label: '' }, shown: { label: 'Unknown' } },
  { name: 'a token without a clock', info: {}, shown: { utcTime: null } },
  {
    name: 'a token with a clock',
    info: { flags: 0x40 },
    shown: { utcTime: new Date('2031-02-03T04:05:06Z') },
  },
])('reads $name', ({ info, shown }) => {
  expect(readToken(info)).toMatchObject(shown);
});

// Session counts aren't compared. Free public memory of 12 MiB and 30 MiB is capped to 10 MiB on
// both sides, so that change vanishes too, while 5 against 4 bytes stays visible.
it.each([
  { changes: { sessionCount: 3, rwSessionCount: 1, freePublicMemory: 30 * MEBIBYTE }, isSame: true },
  { changes: { flags: 0x400 }, isSame: false },
  { changes: { firmwareVersion: { major: 1, minor: 3 } }, isSame: false },
  { changes: { freePrivateMemory: 4 }, isSame: false },
])('takes a token with $changes for the same one: $isSame', ({ changes, isSame }) => {
  expect(readToken().compare(readToken(changes))).toBe(isSame);
});

it('compares slots, and takes over another description', () => {
  const slot = new SlotInfo();
  const other = Object.assign(new SlotInfo(), {
    slotDescription: 'Reader',
    flags: 3,
    hardwareVersion: version,
  });
  expect(slot.compare(new SlotInfo())).toBe(true);
  expect(slot.compare(other)).toBe(false);
  // Without an argument the slot takes nothing from `other`, so the two still differ.
  slot.update();
  expect(slot.compare(other)).toBe(false);
  slot.update(other);
  expect(slot.compare(other)).toBe(true);
});
