import type { MeantCard } from '../../../common/ipc-message';
import type { Unchecked } from '../../../common/unchecked';
import type { WindowRequest } from '../../../common/window-request';
import { toLogText } from '../../core/log-text';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { TokenManager } from '../../token/token-manager';

/** A window's request. What `parameter` holds beside its type is the sender's word: each class checks it. */
export interface IPCRequest {
  from: string;
  card?: Unchecked<MeantCard>;
  parameter?: { type?: string; event?: string } & Record<string, unknown>;
}

export interface IPCReply {
  success: boolean;
  /** The request as it came, without its PINs and files: those need not travel back. */
  orgMsg: IPCRequest;
  data?: unknown;
  error?: string;
}

/** The work for each event of a request type. It gets the request's parameter and gives the reply's data. */
export type Events<Type extends WindowRequest['parameter']['type'], Before extends unknown[] = []> = {
  [Each in WindowRequest as Each extends { parameter: { type: Type; event: infer Event extends string } }
    ? Event
    : never]: (
    ...args: [...Before, parameter: Unchecked<Each['parameter']>]
  ) => Each['data'] | Promise<Each['data']>;
};

export type RequestClass = new (message: IPCRequest) => IPCCmd;

/** The base of all requests that a window can make. */
export abstract class IPCCmd {
  constructor(readonly ipcMsg: IPCRequest) {}

  abstract execute(): Promise<IPCReply>;

  /** Refuses what is meant for another card than the one that lies there now. */
  async run(): Promise<IPCReply> {
    const { card } = this.ipcMsg;
    try {
      if (card) assertPresent(card);
    } catch (error) {
      return this.failed(Misc.getErrMsg(error));
    }
    return this.execute();
  }

  /** The work for this request's event, if there is one. */
  protected pick<Table extends object>(events: Table): Table[keyof Table] | undefined {
    const event = this.ipcMsg.parameter?.event ?? '';
    return Object.hasOwn(events, event) ? events[event as keyof Table] : undefined;
  }

  /** What the work gives, or why it has failed. */
  protected async attempt(work: () => unknown): Promise<IPCReply> {
    try {
      return this.done(await work());
    } catch (error) {
      return this.failed(Misc.getErrMsg(error));
    }
  }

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

function assertPresent({ tokenId, serialNumber }: Unchecked<MeantCard>): void {
  const { tokenInfo } = TokenManager.getInstance().getToken(String(tokenId));
  if (tokenInfo.serialNumber !== serialNumber) throw new Error(t('error.token-exchanged'));
}
