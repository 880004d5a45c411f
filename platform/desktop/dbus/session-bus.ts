import type { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import dbus, { type MessageBus, type ProxyObject } from 'dbus-next';

/** A call that was on its way when the bus died never gets an answer. */
const ANSWER_TIMEOUT_MS = 5_000;

/** The user's D-Bus. It connects at the first use and again after the connection was lost. */
export class SessionBus {
  private connection: Promise<MessageBus> | undefined;
  private readonly lossListeners: (() => void)[] = [];

  /** Tells when a connection that stood has ended, though nobody closed it. */
  onLost(listener: () => void): void {
    this.lossListeners.push(listener);
  }

  async connect(): Promise<MessageBus> {
    this.connection ??= this.open();
    return this.connection.catch((error) => {
      this.forget();
      throw error;
    });
  }

  /** An object of another program; fails when nobody offers it. */
  async object(name: string, path: string): Promise<ProxyObject> {
    const bus = await this.connect();
    return this.answer(bus.getProxyObject(name, path));
  }

  /** Waits for the answer to a call. Where none comes, the next call begins with a new connection. */
  async answer<T>(call: Promise<T>): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    const silence = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('The D-Bus gave no answer')), ANSWER_TIMEOUT_MS);
    });
    try {
      return await Promise.race([call, silence]);
    } catch (error) {
      if (!(error instanceof dbus.DBusError)) this.forget();
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  close(): void {
    this.connection?.then((bus) => bus.disconnect()).catch(() => undefined);
    this.forget();
  }

  private forget(): void {
    this.connection = undefined;
  }

  private open(): Promise<MessageBus> {
    const opening = open(() => {
      if (this.connection !== opening) return;
      this.forget();
      for (const listener of this.lossListeners) listener();
    });
    return opening;
  }
}

function open(onLost: () => void): Promise<MessageBus> {
  return new Promise((resolve, reject) => {
    const bus = dbus.sessionBus({ busAddress: findAddress() });
    let isConnected = false;
    const end = () => {
      if (isConnected) onLost();
    };
    bus.on('connect', () => {
      isConnected = true;
      resolve(bus);
    });
    bus.on('error', (error) => {
      end();
      reject(error);
    });
    // The library itself keeps the end of a connection for itself.
    (bus as unknown as { _connection: EventEmitter })._connection.once('end', end);
  });
}

function findAddress(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env;
  if (address) return address;
  if (folder && existsSync(join(folder, 'bus'))) return `unix:path=${join(folder, 'bus')}`;
  throw new Error('This session has no D-Bus');
}
