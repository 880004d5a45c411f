import { AppContext } from '../app-context';
import { type Events, IPCCmd, type IPCReply } from './request';

/** "Resize" is for the enrollment window, which doesn't exist yet. */
const EVENTS: Omit<Events<'Window'>, 'Resize'> = {
  FinishLoad: () => AppContext.getInstance().setDashboardLoaded(true),
};

/** What a window tells about itself. */
export class IPCHandleWindow extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (parameter?.type !== 'Window') return this.failed();
    await this.pick(EVENTS)?.(parameter);
    return this.done();
  }
}
