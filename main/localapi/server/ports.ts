import type { Server as HttpServer } from 'node:http';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { appPaths } from '../../../platform/host';

const DISPATCHER_PORT = 8900;

/**
 * The ports are the same for all users of a machine, and clients know no others. Only a checkout can move them, so
 * that it runs beside an installed program.
 */
const base = (!appPaths.isPackaged && Number(process.env.HKW_API_PORT)) || DISPATCHER_PORT;

/** One for each user's own program. */
export const LOCAL_PORTS: readonly number[] = Array.from({ length: 89 }, (_, i) => base + 11 + i);

/** The port that clients call, where the settings ask for `configured`. */
export function dispatcherPort(configured = DISPATCHER_PORT): number {
  return configured + base - DISPATCHER_PORT;
}

/** Rejects when somebody else holds the port. */
export function listen(server: Server, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(port, host, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

const TWINS: Partial<Record<string, string>> = { '127.0.0.1': '::1', '::1': '127.0.0.1' };

/**
 * "localhost" has two addresses, and browsers try both: whoever has the other one gets what is meant for this server.
 * So it takes the connections of that one too. Rejects when somebody else is there.
 */
export async function listenAtTwin(server: HttpServer): Promise<Server> {
  const { address, port } = server.address() as AddressInfo;
  const twin = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit('connection', socket),
  );
  twin.maxConnections = server.maxConnections;
  try {
    await listen(twin, port, TWINS[address] ?? address);
  } catch (error) {
    // A computer without IPv6 has one address, and that is enough.
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(code)) throw error;
  }
  return twin;
}

/** Whether the system itself refuses the port: Windows reserves some, a hundred at a time, for its virtual machines. */
export const isWithheld = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EACCES';

/** Tries to listen there. Whoever calls in that moment is turned away at once, or would wait for an answer. */
export async function isPortInUse(host: string, port: number): Promise<boolean> {
  const probe = createServer((socket) => socket.destroy());
  try {
    await listen(probe, port, host);
  } catch (error) {
    return !isWithheld(error);
  }
  await new Promise((resolve) => probe.close(resolve));
  return false;
}
