import { AppContext } from '../app-context';
import { IPCCmd, type IPCReply } from './request';

/** What a window tells about itself. */
export class IPCHandleWindow extends IPCCmd {
  async execute(): Promise<IPCReply> {
    if (this.ipcMsg.parameter?.type !== 'Window') return this.failed();
    if (this.ipcMsg.parameter.event === 'FinishLoad') AppContext.getInstance().setDashboardLoaded(true);
    return this.done();
  }
}
