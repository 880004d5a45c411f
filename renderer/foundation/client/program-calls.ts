import type { CommandParameter } from '../../../common/commands';
import type { CommandRunner } from './command-runner';
import { IPCException } from './ipc-exception';

/** The program itself and its surroundings. */
export const programCalls = (commands: CommandRunner) => ({
  async getClientVersion() {
    return (await commands.run('getClientVersion', 'hello')).version || 'unknown';
  },

  async getServices() {
    return (await commands.run('getServices', 'service')).services;
  },

  /** Loads the dashboard's page anew. */
  async reload() {
    await commands.run('reload', 'reload');
    return true;
  },

  /** Runs the action that a notice offers. */
  action: (id: string) => commands.run('action', 'action', { id }),

  async localInfo(localInfoType: 'SID' | 'DomainName') {
    return (await commands.run('localInfo', 'localInfo', { localInfoType })).info;
  },

  async getDiagnosticsData() {
    const { diagnosisInfo } = await commands.run('getDiagnosticsData', 'diagnostics/data');
    if (!diagnosisInfo) throw new IPCException('getDiagnosticsData', '');
    return diagnosisInfo;
  },

  async createDiagnosticsArchive(parameter: CommandParameter<'diagnostics/archive'>) {
    await commands.run('createDiagnosticsArchive', 'diagnostics/archive', parameter);
    return true;
  },
});
