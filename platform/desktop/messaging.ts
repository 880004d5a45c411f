import type { MainMessage, PageMessage } from '../../common/bridge-protocol';
import { Emitter } from './events';
import type { DesktopWindow, InvocationHandler, MessageListener } from './types';

/** Who listens to the windows' messages, and who answers their invocations. */
export class Messaging {
  private readonly messages = new Emitter<Record<string, [data: unknown, sender: DesktopWindow]>>();
  private readonly handlers = new Map<string, InvocationHandler>();

  listen(channel: string, listener: MessageListener): () => void {
    return this.messages.on(channel, listener);
  }

  handle(channel: string, handler: InvocationHandler): void {
    this.handlers.set(channel, handler);
  }

  /** One listener's failure keeps no other from hearing the message; it surfaces as an unhandled rejection. */
  receive(channel: string, data: unknown, sender: DesktopWindow): void {
    this.messages.emit(channel, data, sender);
  }

  async invoke(
    { id, channel, data }: Extract<PageMessage, { kind: 'invoke' }>,
    sender: DesktopWindow,
  ): Promise<MainMessage> {
    const handler = this.handlers.get(channel);
    if (!handler) return { kind: 'failure', id, error: `No handler for "${channel}"` };
    try {
      return { kind: 'reply', id, value: await handler(data, sender) };
    } catch (error) {
      return { kind: 'failure', id, error: error instanceof Error ? error.message : String(error) };
    }
  }
}

/** Reads a message of the bridge strictly, since any script of the page could have sent it. */
export function parsePageMessage(text: string): PageMessage {
  const message = JSON.parse(text) as Record<string, unknown> | null;
  const isText = (name: string) => typeof message?.[name] === 'string';
  const isValid: Record<PageMessage['kind'], boolean> = {
    send: isText('channel'),
    invoke: isText('channel') && Number.isSafeInteger(message?.['id']),
    close: true,
    open: isText('url'),
    focus: typeof message?.['focused'] === 'boolean',
    resized: true,
    title: true,
  };
  const kind = message?.['kind'] as PageMessage['kind'];
  if (!Object.hasOwn(isValid, kind) || !isValid[kind]) throw new Error('Unknown message of a window');
  return message as unknown as PageMessage;
}
