import { existsSync } from 'node:fs';
import { join } from 'node:path';
import dbus, { type MessageBus, type ProxyObject } from 'dbus-next';

/** A call that was on its way when the bus died never gets an answer. */
const ANSWER_TIMEOUT_MS = 5_000;

/** The user's D-Bus. It connects at the first use and again after the connection was lost. */
export class SessionBus {
  private connection: Promise<MessageBus> | undefined;

  async connect(): Promise<MessageBus> {
    this.connection ??= open(() => this.forget());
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
}

function open(onLost: () => void): Promise<MessageBus> {
  return new Promise((resolve, reject) => {
    const bus = dbus.sessionBus({ busAddress: findAddress() });
    bus.on('connect', () => resolve(bus));
    bus.on('error', (error) => {
      onLost();
      reject(error);
    });
  });
}

function findAddress(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env;
  if (address) return address;
  if (folder && existsSync(join(folder, 'bus'))) return `unix:path=${join(folder, 'bus')}`;
  throw new Error('This session has no D-Bus');
}
