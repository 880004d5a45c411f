/*
 * Plays one self-update from end to end: a test world offers a newer version, the program is
 * started against it, and its tray menu and message boxes are worked as a user would. The machine,
 * panel and world are shared by the file and set up before the program starts. The offered
 * installer only creates a marker file, which proves that it ran.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type RunningWorld, startWorld } from '../world';
import { type Panel, startPanel } from '../world/tray-panel';
import { startProgram } from './running-program';

let machine: Machine;
let panel: Panel;
let world: RunningWorld;

beforeAll(async () => {
  machine = await startMachine();
  panel = await startPanel();
  world = await startWorld({ folder: join(machine.home, 'world') });
});
afterAll(async () => {
  // Optional calls, since a failed `beforeAll` can leave the later ones unset.
  panel?.close();
  await world?.stop();
  await machine?.stop();
});

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

/** Answers the message box with this text. */
async function answer(text: string, button: string): Promise<void> {
  // Chromium writes its debugging port on the first line of this file. It is read anew on each
  // attempt, so a file that does not exist yet only means another try.
  const portFile = join(machine.home, '.halvern-keyward/browser/DevToolsActivePort');
  await eventually(async () => {
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    const client = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}` });
    try {
      for (const page of await client.pages()) {
        if (!(await page.evaluate(() => document.body.textContent)).includes(text)) continue;
        // The mouse would miss a box that has its text but takes no input yet.
        await (await page.$(`::-p-text(${button})`))!.evaluate((element) => (element as HTMLElement).click());
        return;
      }
      throw new Error(`No box says "${text}"`);
    } finally {
      // Only disconnects; closing the client would end the program's own browser.
      await client.disconnect();
    }
  });
}

it('installs a newer version from the tray and starts again', { timeout: 120_000 }, async () => {
  const mark = join(machine.home, 'installed');
  const content = Buffer.from(`#!/bin/sh\necho > '${mark}'\n`).toString('base64');
  world.state.update = { version: '99.0.0', file: 'keyward-update.sh', content };
  process.env['HKW_UPDATE_SERVER'] = `${world.address}/updates`;
  const program = startProgram();
  await eventually(() => panel.choose('Update', 'Check for Updates...'));
  await answer('check for updates now', 'Yes');
  await answer('updates found', 'Yes');
  // Downloading alone must not run the installer; that waits for the last box.
  expect(existsSync(mark)).toBe(false);
  await answer('updates downloaded', 'OK');
  expect(await program.exit).toBe(1);
  // The log shows that every job of the settings has its work.
  expect(program.output()).toContain('Now Application is ready');
  expect(program.output()).not.toMatch(/not (yet )?implemented/i);
  // Polled, because the installer may still be at work when the program has exited.
  await eventually(() => expect(existsSync(mark)).toBe(true));
  // The tray is there again.
  await eventually(() => panel.choose('Exit'));
});
