/** The envelope of every message between the main process and its windows. */
export class IPCMessage<T = unknown> {
  readonly type = 'ipc';
  readonly event: string;
  readonly created: string;
  readonly from: string;
  readonly parameter: T;

  private constructor(from: string, parameter: T, event: string) {
    this.event = event;
    this.created = new Date().toISOString();
    this.from = from;
    this.parameter = parameter;
  }

  static create<T>(from: string, parameter: T, event = 'ipc-notification'): IPCMessage<T> {
    return new IPCMessage(from, parameter, event);
  }
}
