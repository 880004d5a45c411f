import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter } from 'node:path';
import { vi } from 'vitest';
import { startMacScreen } from '../../../testbed/mac-screen';
import { testSurface } from '../fixture/surface-contract';
import { MacSurface } from './surface';

/** macOS, as a stand-in of its `osascript` plays it with the program's own script. */
const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };

testSurface(async (quit) => {
  const programs = mkdtempSync(`${homedir()}/programs-`);
  process.env['PATH'] = [programs, process.env['PATH']].join(delimiter);
  const screen = await startMacScreen(programs);
  const surface = new MacSurface({ log, quit, activate: vi.fn() });
  return {
    surface,
    person: { ...screen, readNotices: async () => (await screen.look()).notices },
    async close() {
      surface.close();
      screen.close();
    },
  };
});
