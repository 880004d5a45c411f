import { existsSync } from 'node:fs';
import { join } from 'node:path';
import dbus, { type MessageBus, type ProxyObject } from 'dbus-next';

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
    return bus.getProxyObject(name, path).catch((error) => {
      // A closed stream shows itself only at the next call.
      this.forget();
      throw error;
    });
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
