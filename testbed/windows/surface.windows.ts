import { expect, it, vi } from 'vitest';
import { testSurface } from '../../platform/desktop/fixture/surface-contract';
import type { Hand } from './hand';
import { PowerShell } from './power-shell';
import { RemoteSurface } from './remote-surface';
import { LETS_OTHERS_TO_FRONT, type Run, Windows } from './windows';

let program: Run;
let surface: RemoteSurface;
let hand: Hand;

testSurface(async (quit) => {
  const powerShell = new PowerShell();
  const windows = await Windows.start(powerShell.answer);
  const host = await windows.buildScript('surface-host');
  program = windows.startScript([host, 'C:\\keyward\\dist\\win32\\thread.js']);
  ({ hand } = windows.standIns);
  surface = new RemoteSurface(await windows.standIns.surface, quit);
  return {
    surface,
    person: {
      readMenu: (...path) => hand.readMenu(...path),
      choose: (...path) => hand.choose(...path),
      readNotices: async () => powerShell.notices,
    },
    close: () => windows.stop(),
  };
});

it('a click on the tray icon lets the browser show its windows in front', async () => {
  await hand.choose();
  await vi.waitFor(() => expect(program.output()).toContain(LETS_OTHERS_TO_FRONT), 60_000);
});

it('the tray icon comes back when the taskbar has started again', async () => {
  await hand.restartTaskbar();
  expect(await hand.readMenu()).not.toEqual([]);
});

it('its thread ends without a crash, which could keep the process for ever', async () => {
  surface.close();
  expect(await program.exit).toBe(0);
  expect(program.output()).not.toContain(' in PE entry point');
});
