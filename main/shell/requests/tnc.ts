/*
 * Notes the user's answer in the terms manager and then closes its dialog.
 */
import { TncManager } from '../tnc-manager';
import { type Events, IPCCmd, type IPCReply } from './request';

const EVENTS: Events<'Tnc'> = {
  AcceptDecline: ({ tncAccepted }) => {
    const manager = TncManager.getInstance();
    // Anything but a plain true counts as declined. The answer is set first, so it stands by the
    // time the dialog goes.
    manager.acceptedTnc = tncAccepted === true;
    manager.closeDialog();
  },
};

/** The user's word on the terms and conditions. */
export class IPCHandleTnc extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    const run = this.pick(EVENTS);
    if (parameter?.type !== 'Tnc' || !run) return this.failed();
    await run(parameter);
    return this.done();
  }
}
