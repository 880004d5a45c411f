/*
 * These tests check that a registration survives the program being killed halfway through a
 * change. `recordMoments` runs an operation and copies the token's folder and the service's device
 * records after each change to either. The program is then restarted on each copy, and
 * `describeState` compares what it finds there with the records of the same moment. The resulting
 * states must follow the expected order, with no broken state in between.
 */
import { cpSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import type { Device } from '../../../testbed/world/state';
import { folder, idsOf, manager, register, restart, turnClock, world } from './computer.fixture';

/** What was there at some moment: the token's files, and what the web service knew. */
interface Moment {
  folder: string;
  devices: Device[];
}

const CHANGES = [
  'C_CreateObject',
  'C_DestroyObject',
  'C_GenerateKeyPairAsync',
  'C_SetAttributeValue',
] as const;

/** Runs `work`, and keeps the moment after each change on either side. */
async function recordMoments(work: () => Promise<unknown>): Promise<Moment[]> {
  const moments: Moment[] = [];
  const keep = () => {
    // Each moment needs a folder of its own, because restarting on a copy may change it. The
    // records are cloned because the service goes on altering them.
    const copy = mkdtempSync(join(homedir(), 'moment-'));
    cpSync(folder, copy, { recursive: true });
    moments.push({ folder: copy, devices: structuredClone(world.state.devices) });
  };
  // Starts again on the same folder, so what `prepare` registered is still there, now behind the
  // watching library.
  await restart(folder, (library) => {
    // Functions not listed in `CHANGES` are inherited from the real library unchanged.
    const watched: Cryptoki = Object.create(library);
    for (const name of CHANGES) {
      const change = library[name].bind(library) as (...args: unknown[]) => unknown;
      const value = (...args: unknown[]) => {
        const result = change(...args);
        // An asynchronous change is copied only once it has settled, and the caller waits for the
        // copy too.
        if (result instanceof Promise) return result.finally(keep);
        keep();
        return result;
      };
      Object.defineProperty(watched, name, { value });
    }
    return watched;
  });
  const save = world.save.bind(world);
  vi.spyOn(world, 'save').mockImplementation(() => {
    save();
    keep();
  });
  await work();
  return moments;
}

describe('Killed between any two steps', () => {
  it.each([
    {
      name: 'a first registration',
      prepare: async () => {},
      work: () => register('mara'),
      states: ['signed out', 'signed in'],
    },
    {
      name: 'signing in again',
      // The certificate lasts 10 days and the clock moves 11, so it has expired. The setting goes
      // back to 365 so that the new certificate is valid.
      prepare: async () => {
        world.state.settings.deviceCertDays = 10;
        await register('mara');
        world.state.settings.deviceCertDays = 365;
        turnClock(11);
      },
      work: () => register('mara'),
      states: ['expired', 'signed in'],
    },
    {
      name: 'a renewal',
      prepare: async () => {
        world.state.settings.deviceCertDays = 20;
        await register('mara');
        world.state.settings.deviceCertDays = 365;
      },
      work: () => manager.deviceCertReissue(),
      states: ['signed in'],
    },
    {
      name: 'signing out',
      prepare: () => register('mara'),
      // Moments begin after the first change, so 'signed in' is not among the states: that change
      // must already have ended the registration on the token. Were the service told first, a
      // moment would read 'refused by the service'.
      work: async () => {
        const [id] = idsOf(await manager.getUsableDeviceSettings());
        await manager.invalidateDeviceSetting(id!, true, true);
      },
      states: ['signed out'],
    },
  ])('of $name, the program comes up in one of: $states', async ({ prepare, work, states }) => {
    await prepare();
    const moments = await recordMoments(work);
    expect(moments.length).toBeGreaterThan(2);
    // Repeats are folded below: 'signed out', 'signed out', 'signed in' counts as two states,
    // while falling back to 'signed out' would add a third and fail.
    const found: string[] = [];
    for (const moment of moments) {
      await restart(moment.folder);
      found.push(await describeState(moment.devices));
    }
    // Each state once, in this order.
    expect(found.filter((state, index) => state !== found[index - 1])).toEqual(states);
  });
});

async function describeState(devices: Device[]): Promise<string> {
  const valid = [...(await manager.getAllDeviceSettings()).values()].filter((setting) => setting.valid);
  const [setting, ...others] = valid;
  if (!setting) return 'signed out';
  if (others.length > 0) return `${valid.length} registrations of one user`;
  const known = devices.find(({ id }) => id === setting.id);
  // A registration in force is worth nothing unless the service holds the same certificate for it,
  // so this is tested before expiry.
  if (!known?.isValid || known.thumbprint !== setting.cert.thumbprintSha256) return 'refused by the service';
  return manager.checkExpired(setting) ? 'expired' : 'signed in';
}
