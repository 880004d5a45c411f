import type { Socket } from 'node:net';
import type { Request } from 'express';
import { isRecord } from '../../../common/is-record';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { callFor } from './forwarding';
import { isSuccess } from './http-call';
import { LOCAL_PORTS, lookAtPort } from './ports';
import { type End, findCaller, findListeners } from './socket-owner';

const log = Logger.getLogger('APIDispatcher');

/** More than the time limit of the commands that the answer takes. */
const QUERY_TIMEOUT_MS = 125_000;

/** The program of this process's own user. */
export interface OwnProgram {
  /** Whether this caller of the shared port is the same user. Throws when that can't be known. */
  isUser(caller: End): Promise<boolean>;
}

/** Finds the program of the user who calls the shared port. Each user's program has a port of its own. */
export class ProgramSearch {
  private busyPorts: Promise<number[]> | undefined;
  /** By the caller's connection, which never changes hands. */
  private readonly known = new WeakMap<Socket, number | 'own'>();

  constructor(
    private readonly host: string,
    private readonly sharedPort: number,
    private readonly own: OwnProgram,
  ) {}

  /** Gives the port of another user's program, and nothing when the user has none. */
  async find(req: Request): Promise<number | 'own' | undefined> {
    const known = this.known.get(req.socket);
    // Somebody else may have taken that port since. Without the keys of the session a command tells nothing; a new
    // session's keys would be agreed on with whoever listens.
    if (known !== undefined && req.path === '/api/v1/request') return known;
    // Who isn't known is led nowhere: anybody may listen at the other ports, and say that the caller is his.
    const port = (await this.own.isUser(endOf(req))) ? 'own' : await this.findOther(req);
    if (port !== undefined) this.known.set(req.socket, port);
    return port;
  }

  forget(req: Request): void {
    this.known.delete(req.socket);
  }

  private async findOther(req: Request): Promise<number | undefined> {
    const ports = await this.findCandidates(endOf(req));
    const queries = ports.map(async (port) => {
      if (await this.isProgramOf(req, port)) return port;
      throw new Error(`Port ${port} serves another user`);
    });
    return Promise.any(queries).catch(() => undefined);
  }

  /** Asks the program at this port whether the caller is its user. */
  private async isProgramOf(req: Request, port: number): Promise<boolean> {
    try {
      const query = { host: this.host, port, path: `/api/v1/connection/${endOf(req).port}` };
      const { status, body } = await callFor(req, query, QUERY_TIMEOUT_MS);
      if (isSuccess(status)) log.debug(`${port} serves ${isRecord(body) ? body.user : undefined}`);
      return isSuccess(status);
    } catch (error) {
      log.debug(`${port} has not answered:${Misc.getErrMsg(error)}`);
      return false;
    }
  }

  /** The ports at which other users' programs may listen. */
  private async findCandidates(end: End): Promise<number[]> {
    if (Misc.isLin()) {
      // Anybody can listen there and say yes. Here the kernel tells who does.
      const [caller, listeners] = await Promise.all([
        findCaller(this.sharedPort, end),
        findListeners(LOCAL_PORTS),
      ]);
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
      if ((await lookAtPort(this.host, port)) !== 'free') busy.push(port);
    }
    return busy;
  }
}

const endOf = ({ socket }: Request): End => ({
  address: socket.remoteAddress ?? '',
  port: socket.remotePort ?? 0,
});
