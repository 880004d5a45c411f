import { desktop } from '../../../platform/desktop';
import { IPCCmd, type IPCReply } from './request';

/** Opens a web address in the user's browser. */
export class IPCHandleOpenLink extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (parameter?.type !== 'OpenLink') return this.failed();
    const url =
      typeof parameter.url === 'string' && URL.canParse(parameter.url) ? new URL(parameter.url) : undefined;
    // The system would start a program for other schemes.
    if (url?.protocol !== 'http:' && url?.protocol !== 'https:') {
      return this.failed('Only web addresses (http, https) can be opened');
    }
    return this.attempt(() => desktop().openExternal(url.href));
  }
}
