import type { WindowMessages } from './window-message';
import type { WindowRequests } from './window-request';

/** The envelope of every message between the main process and its windows. */
export class IPCMessage<From extends Sender = Sender, Parameter = Statements[From]> {
  readonly type = 'ipc';
  readonly event: string;
  readonly created: string;
  readonly from: From;
  readonly parameter: Parameter;
  /** The token that a window's request is about. Its id names a place, where another one may lie by now. */
  readonly card?: MeantCard;

  private constructor(from: From, parameter: Parameter, event: string) {
    this.event = event;
    this.created = new Date().toISOString();
    this.from = from;
    this.parameter = parameter;
  }

  /** `Type` and `Event` pick the one record that is meant of all that the sender can say. */
  static create<
    From extends Sender,
    Type extends Statements[From]['type'],
    Event extends EventOf<Statements[From], Type>,
  >(
    from: From,
    parameter: Statements[From] & { type: Type; event?: Event },
    event = 'ipc-notification',
  ): IPCMessage<From, Statements[From] & { type: Type; event?: Event }> {
    return new IPCMessage(from, parameter, event);
  }
}

/** A message of the main process, as a window gets it. */
export type WindowMessage = {
  [From in keyof WindowMessages]: IPCMessage<From>;
}[keyof WindowMessages];

export type Sender = keyof Statements;

export interface MeantCard {
  tokenId: string;
  serialNumber: string;
}

/** What each sender can say. */
type Statements = WindowMessages & {
  [Window in keyof WindowRequests]: WindowRequests[Window]['parameter'];
} & {
  PinPad: PinMessage;
};

/** What the PIN window answers. */
export interface PinMessage {
  type: 'Pin';
  cancel: boolean;
  pin: string;
}

type EventOf<Statement, Type> = Statement extends { type: Type; event: infer Event } ? Event : never;
