/*
 * Passes on what a window reports: that it has loaded, what size it needs, and which check it no
 * longer wants. An event that is not in the table does nothing and is still answered with success.
 */
import { CertManager } from '../../certops/cert-manager';
import { AppContext } from '../app-context';
import { type Events, IPCCmd, type IPCReply } from './request';
import { endCheck } from './status-checks';

const EVENTS: Events<'Window'> = {
  FinishLoad: () => AppContext.getInstance().setDashboardLoaded(true),
  EndCheck: ({ checkId }) => endCheck(checkId),
  Resize: ({ width, height }) => CertManager.getInstance().reSizeDialog(toSize(width), toSize(height)),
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

/**
 * What is missing, zero, negative or no number, such as '300', becomes undefined, so a Resize
 * without sizes still succeeds.
 */
const toSize = (size: unknown) => (typeof size === 'number' && size > 0 ? size : undefined);
