import type { WindowMessage } from '../../common/ipc-message';
import type { WindowRequests } from '../../common/window-request';
import type { DesktopWindow } from '../../platform/desktop/types';
import { runFor } from '../core/caller';
import { Lock } from '../core/lock';
import { toLogText } from '../core/log-text';
import { Logger } from '../core/logger';
import { once } from '../core/once';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import type { IPCReply, IPCRequest, RequestClass } from './requests/request';

const log = Logger.getLogger('IPCClient');

export type WindowTarget = 'dashboard' | 'enroll' | 'tnc';

type FindWindow = () => DesktopWindow | undefined;

/** A first-in-first-out list of messages. */
export class IPCQueue {
  readonly lock = new Lock();
  readonly queue: unknown[] = [];

  constructor(readonly name: string) {}

  async enqueue(message: unknown): Promise<boolean> {
    return this.lock.acquire(this.name, () => {
      this.queue.push(message);
      return true;
    });
  }

  async dequeue(): Promise<unknown> {
    return this.lock.acquire(this.name, () => this.queue.shift());
  }
}

/** The main process's end of the traffic with the windows: pushes to them, and answers their requests. */
export class IPCClient {
  static readonly getInstance = once(() => new IPCClient());
  readonly queue = new IPCQueue('main');
  private readonly requests = new Map<string, RequestClass>();
  private readonly windows = new Map<WindowTarget, FindWindow>([
    ['dashboard', () => AppContext.getInstance().dashboard],
  ]);

  /** The class that answers requests of this type from this sender. */
  static register<Window extends keyof WindowRequests>(
    from: Window,
    type: WindowRequests[Window]['parameter']['type'],
    request: RequestClass,
  ): void {
    IPCClient.getInstance().requests.set(`${from} ${type}`, request);
  }

  /** A window that takes part in the news while it is open. */
  static addWindow(target: WindowTarget, find: FindWindow): void {
    IPCClient.getInstance().windows.set(target, find);
  }

  /** To all open windows but those for PINs, unless others are meant. */
  static async send(message: WindowMessage, targets?: readonly WindowTarget[]): Promise<void> {
    for (const [target, find] of IPCClient.getInstance().windows) {
      const window = targets?.includes(target) === false ? undefined : find();
      if (!window) continue;
      log.debug(`IPC-SEND to ${target}:${message.from}`);
      if (log.isSillyEnabled()) log.silly(`IPC-SEND to ${target}:${toLogText(message)}`);
      window.send('render', JSON.stringify(message));
    }
  }

  /** For requests that want no answer. The windows make none so far, and nobody reads the queue. */
  static async recv(message: unknown): Promise<void> {
    await IPCClient.getInstance().queue.enqueue(message);
  }

  static async invk(message: unknown, window?: DesktopWindow): Promise<IPCReply> {
    if (log.isSillyEnabled()) log.silly(`invk():${toLogText(message)}`);
    return IPCClient.exec(message as IPCRequest, window);
  }

  static async exec(message: IPCRequest, window?: DesktopWindow): Promise<IPCReply> {
    const { requests } = IPCClient.getInstance();
    const Request = requests.get(`${message.from} ${message.parameter?.type}`);
    if (!Request) {
      const isKnown = [...requests.keys()].some((key) => key.startsWith(`${message.from} `));
      if (!isKnown) log.error(`exec():Unknown from=${message.from}`);
      throw new Error('Command not yet implemented');
    }
    // Windows are opened and loaded on behalf of others too.
    const places = TokenManager.getInstance().getPlaces();
    return runFor({ kind: 'user', places, window }, () => new Request(message).run());
  }
}
