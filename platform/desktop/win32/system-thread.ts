import { Worker } from 'node:worker_threads';
import koffi from 'koffi';
import type { DesktopLog } from '../types';
import {
  CLOSED,
  CLOSING,
  createState,
  type ThreadData,
  type ThreadEvent,
  type ThreadMessage,
  type ThreadRequest,
  WINDOW,
  WM_CLOSE,
  WM_REQUEST,
} from './thread-messages';

export interface SystemThreadOptions extends Omit<ThreadData, 'state'> {
  /** The thread's built script. */
  script: string;
  log: DesktopLog;
  onEvent(name: ThreadEvent): void;
}

/** A busy taskbar answers late, and a process whose thread still waits for it crashes at its end. */
const CLOSE_TIMEOUT_MS = 5_000;

interface Caller {
  resolve(value: number): void;
  reject(error: Error): void;
}

/** The program's end of the thread that stands in Windows' message loop. */
export class SystemThread {
  private readonly worker: Worker;
  private readonly postMessage = koffi
    .load('user32.dll')
    .func('bool PostMessageW(void *window, uint32_t message, uintptr_t wParam, intptr_t lParam)');
  private readonly state = createState();
  private readonly callers = new Map<number, Caller>();
  private lastId = 0;
  private hasEnded = false;

  constructor({ script, name, appId, log, onEvent }: SystemThreadOptions) {
    this.worker = new Worker(script, { workerData: { name, appId, state: this.state } });
    this.worker.on('message', (message: ThreadMessage) => {
      if (message.kind === 'event') onEvent(message.name);
      else this.settle(message);
    });
    this.worker.on('error', (error) =>
      log.error(`The thread for Windows' messages failed: ${error.message}`),
    );
    this.worker.on('exit', () => {
      this.hasEnded = true;
      this.refuseCallers();
    });
    process.once('exit', () => this.close());
  }

  ask(request: ThreadRequest): Promise<number> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.callers.set(id, { resolve, reject });
      if (this.hasEnded) return this.refuseCallers();
      this.worker.postMessage({ id, request });
      this.wake(WM_REQUEST);
    });
  }

  /** Takes the icon out of the tray, which would otherwise stay there until the mouse touches it. */
  close(): void {
    Atomics.store(this.state, CLOSING, 1n);
    Atomics.notify(this.state, CLOSING);
    if (this.wake(WM_CLOSE)) Atomics.wait(this.state, CLOSED, 0n, CLOSE_TIMEOUT_MS);
  }

  /** A thread without a window looks for requests, and whether it is to end, before it waits for Windows. */
  private wake(message: number): boolean {
    const window = Atomics.load(this.state, WINDOW);
    return window !== 0n && this.postMessage(window, message, 0, 0);
  }

  private settle(message: Extract<ThreadMessage, { id: number }>): void {
    const caller = this.callers.get(message.id);
    this.callers.delete(message.id);
    if (message.kind === 'answer') caller?.resolve(message.value);
    else caller?.reject(new Error(message.error));
  }

  private refuseCallers(): void {
    for (const { reject } of this.callers.values()) reject(new Error('The thread for Windows has ended'));
    this.callers.clear();
  }
}
