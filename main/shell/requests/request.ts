import { toLogText } from '../../core/log-text';

/** A window's request. What `parameter` holds beside its type is the sender's word: each class checks it. */
export interface IPCRequest {
  from: string;
  parameter?: { type?: string; event?: string } & Record<string, unknown>;
}

export interface IPCReply {
  success: boolean;
  /** The request as it came, without its PINs and files: those need not travel back. */
  orgMsg: IPCRequest;
  data?: unknown;
  error?: string;
}

export type RequestClass = new (message: IPCRequest) => IPCCmd;

/** The base of all requests that a window can make. */
export abstract class IPCCmd {
  constructor(readonly ipcMsg: IPCRequest) {}

  abstract execute(): Promise<IPCReply>;

  protected done(data?: unknown): IPCReply {
    return { success: true, orgMsg: this.repeatRequest(), data };
  }

  protected failed(error?: string): IPCReply {
    return { success: false, orgMsg: this.repeatRequest(), error };
  }

  private repeatRequest(): IPCRequest {
    return JSON.parse(toLogText(this.ipcMsg));
  }
}
