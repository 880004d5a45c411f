import { testSurface } from '../../platform/desktop/fixture/surface-contract';
import { PowerShell } from './power-shell';
import { RemoteSurface } from './remote-surface';
import { Windows } from './windows';

testSurface(async (quit) => {
  const powerShell = new PowerShell();
  const windows = await Windows.start(powerShell.answer);
  const host = await windows.buildScript('surface-host');
  windows.startScript([host, 'C:\\keyward\\dist\\win32\\thread.js']);
  const { hand } = windows.standIns;
  return {
    surface: new RemoteSurface(await windows.standIns.surface, quit),
    person: {
      readMenu: (...path) => hand.readMenu(...path),
      choose: (...path) => hand.choose(...path),
      readNotices: async () => powerShell.notices,
    },
    close: () => windows.stop(),
  };
});
