import type { Socket } from 'node:net';
import type { Request } from 'express';
import { isRecord } from '../../../common/is-record';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { callFor } from './forwarding';
import { isSuccess } from './http-call';
import { isPortInUse, LOCAL_PORTS } from './ports';
import { type End, findListeners, ownUser, type SocketOwner } from './socket-owner';

const log = Logger.getLogger('APIDispatcher');

/** More than the time limit of the commands that the answer takes. */
const QUERY_TIMEOUT_MS = 125_000;
/** The program may have moved, and whoever has its port now may never answer. */
const LAST_PORT_TIMEOUT_MS = 10_000;

/** The program of this process's own user. */
export interface OwnProgram {
  /** Who this caller of the shared port is, as `findCaller` tells it. Throws when that can't be known. */
  identify(caller: End): Promise<SocketOwner | undefined>;
}

/** Another user's program, which has said that the caller is its user. */
interface OtherProgram {
  port: number;
  /** The connection on which it has said so. */
  line: Socket;
}

/** Finds the program of the user who calls the shared port. Each user's program has a port of its own. */
export class ProgramSearch {
  private busyPorts: Promise<number[]> | undefined;
  /** By the caller's connection, which never changes hands. */
  private readonly known = new WeakMap<Socket, OtherProgram | 'own'>();
  /** Where other users' browsers were led last, by their processes' ids. A hint, as the system gives the ids again. */
  private readonly lastPorts = new Map<string, number>();

  constructor(
    private readonly host: string,
    private readonly own: OwnProgram,
  ) {}

  /** Gives the port of another user's program, and nothing when the user has none. */
  async find(req: Request): Promise<number | 'own' | undefined> {
    const known = this.known.get(req.socket);
    if (known === 'own') return known;
    if (known && mayGoOn(req.path, known)) return known.port;
    // Who isn't known is led nowhere: anybody may listen at the other ports, and say that the caller is his.
    const caller = await this.own.identify(endOf(req));
    const found = caller?.user === ownUser() ? 'own' : await this.findOther(req, caller);
    if (found) this.known.set(req.socket, found);
    return found === 'own' ? found : found?.port;
  }

  forget(req: Request): void {
    this.known.delete(req.socket);
  }

  private async findOther(req: Request, caller?: SocketOwner): Promise<OtherProgram | undefined> {
    const ports = await this.findCandidates(caller);
    // Whoever is asked starts tools of the system. On a terminal server that would be twenty programs at once.
    const lastPort = ports.find((port) => port === this.lastPorts.get(caller?.pid ?? ''));
    const last = lastPort && (await this.ask(req, lastPort, LAST_PORT_TIMEOUT_MS));
    if (last) return last;
    const queries = ports.map(async (port) => {
      const program = await this.ask(req, port);
      if (program) return program;
      throw new Error(`Port ${port} serves another user`);
    });
    const found = await Promise.any(queries).catch(() => undefined);
    if (found && caller?.pid) this.lastPorts.set(caller.pid, found.port);
    return found;
  }

  /** Gives the program at this port if the caller is its user. */
  private async ask(
    req: Request,
    port: number,
    timeoutMs = QUERY_TIMEOUT_MS,
  ): Promise<OtherProgram | undefined> {
    try {
      const query = { host: this.host, port, path: `/api/v1/connection/${endOf(req).port}` };
      const { status, body, line } = await callFor(req, query, timeoutMs);
      if (!isSuccess(status)) return undefined;
      log.debug(`${port} serves ${isRecord(body) ? body.user : undefined}`);
      return { port, line };
    } catch (error) {
      log.debug(`${port} has not answered:${Misc.getErrMsg(error)}`);
      return undefined;
    }
  }

  /** The ports at which other users' programs may listen. */
  private async findCandidates(caller?: SocketOwner): Promise<number[]> {
    if (Misc.isLin()) {
      // Anybody can listen there and say yes. Here the kernel tells who does.
      const listeners = await findListeners(LOCAL_PORTS);
      return [...listeners].filter(([, { user }]) => user === caller?.user).map(([port]) => port);
    }
    // Two searches at once would find each other's.
    this.busyPorts ??= this.findBusyPorts().finally(() => {
      this.busyPorts = undefined;
    });
    return this.busyPorts;
  }

  private async findBusyPorts(): Promise<number[]> {
    const busy: number[] = [];
    for (const port of LOCAL_PORTS) {
      if (await isPortInUse(this.host, port)) busy.push(port);
    }
    return busy;
  }
}

/** Whether this call needs no new search, although somebody else may have taken the program's port since. */
function mayGoOn(path: string, { line }: OtherProgram): boolean {
  // Without the keys of the session a command tells nothing. A new session's keys would be agreed on with whoever listens.
  if (path === '/api/v1/request') return true;
  // Pages say it every few seconds. Nobody else has the port while the program still runs.
  return path === '/api/v1/hello' && !line.destroyed;
}

const endOf = ({ socket }: Request): End => ({
  address: socket.remoteAddress ?? '',
  port: socket.remotePort ?? 0,
});
