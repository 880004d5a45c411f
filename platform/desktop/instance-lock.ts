import { createHash } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

/** What a second start hands to the instance that is already running. */
export interface Handover {
  argv: string[];
  workingFolder: string;
  data: unknown;
}

const SOCKET_NAME = 'instance.sock';
/** Systems cut the address of a socket at 104 or 108 bytes. */
const ADDRESS_LIMIT = 100;
const HANDOVER_LIMIT_BYTES = 1024 * 1024;
const HANDOVER_TIMEOUT_MS = 5_000;

/** One instance for each application home: whoever listens on the home's socket is it. */
export class InstanceLock {
  private server: Server | undefined;

  constructor(
    private readonly home: string,
    private readonly onHandover: (handover: Handover) => void,
  ) {}

  get isHeld(): boolean {
    return this.server !== undefined;
  }

  /** True when this process holds the lock now. Otherwise the holder has received the handover. */
  async acquire(handover: Handover): Promise<boolean> {
    if (this.isHeld) return true;
    mkdirSync(this.home, { recursive: true, mode: 0o700 });
    for (;;) {
      const before = this.socketId();
      if (before !== undefined && (await handOver(this.home, handover))) return false;
      // Nobody listens any more. Unless another start was quicker, the socket is replaced.
      if (this.socketId() !== before) continue;
      rmSync(join(this.home, SOCKET_NAME), { force: true });
      if (await this.listen()) return true;
    }
  }

  release(): void {
    if (!this.server) return;
    this.server.close();
    this.server = undefined;
    if (process.platform !== 'win32') rmSync(join(this.home, SOCKET_NAME), { force: true });
  }

  private socketId(): string | undefined {
    // A named pipe of Windows vanishes with its process, so each start has to try it.
    if (process.platform === 'win32') return 'pipe';
    const found = statSync(join(this.home, SOCKET_NAME), { throwIfNoEntry: false });
    return found && `${found.ino} ${found.ctimeMs}`;
  }

  private listen(): Promise<boolean> {
    const server = createServer((socket) => this.receive(socket));
    return withAddress(
      this.home,
      (address) =>
        new Promise((resolve, reject) => {
          server.once('error', (error: NodeJS.ErrnoException) => {
            if (error.code === 'EADDRINUSE') resolve(false);
            else reject(error);
          });
          const earlierMask = process.platform === 'win32' ? undefined : process.umask(0o177);
          server.listen(address, () => {
            if (process.platform !== 'win32') chmodSync(join(this.home, SOCKET_NAME), 0o600);
            this.server = server;
            resolve(true);
          });
          if (earlierMask !== undefined) process.umask(earlierMask);
        }),
    );
  }

  private receive(socket: Socket): void {
    let text = '';
    socket.setEncoding('utf8').setTimeout(HANDOVER_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => undefined);
    socket.on('data', (part) => {
      text += part;
      if (text.length > HANDOVER_LIMIT_BYTES) socket.destroy();
    });
    socket.on('end', () => {
      try {
        const { argv, workingFolder, data } = JSON.parse(text) as Partial<Handover>;
        if (Array.isArray(argv) && argv.every((part) => typeof part === 'string')) {
          this.onHandover({ argv, workingFolder: String(workingFolder), data });
        }
      } catch {
        // A start that broke off in the middle has nothing to say.
      }
      socket.end();
    });
  }
}

/** False when nobody listens. */
function handOver(home: string, handover: Handover): Promise<boolean> {
  return withAddress(
    home,
    (address) =>
      new Promise((resolve) => {
        const socket = connect(address, () => socket.end(JSON.stringify(handover)));
        // A holder that is too busy to read still holds the lock.
        socket.setTimeout(HANDOVER_TIMEOUT_MS, () => socket.destroy());
        socket.on('error', (error: NodeJS.ErrnoException) => {
          if (error.code === 'ECONNREFUSED' || error.code === 'ENOENT') resolve(false);
        });
        socket.on('close', () => resolve(true));
        socket.resume();
      }),
  );
}

/** A long home is reached through a short link, which only this user can enter. */
async function withAddress<T>(home: string, work: (address: string) => Promise<T>): Promise<T> {
  if (process.platform === 'win32') {
    const id = createHash('sha256').update(`${userInfo().username}\n${home}`).digest('hex').slice(0, 32);
    return work(`\\\\.\\pipe\\keyward-${id}`);
  }
  const address = join(home, SOCKET_NAME);
  if (Buffer.byteLength(address) <= ADDRESS_LIMIT) return work(address);
  const folder = mkdtempSync(join(tmpdir(), 'kw-'));
  try {
    symlinkSync(home, join(folder, 'home'));
    return await work(join(folder, 'home', SOCKET_NAME));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
