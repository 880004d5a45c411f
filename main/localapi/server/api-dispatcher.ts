import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import type { NextFunction, Request, RequestHandler, Response, Router } from 'express';
import { isRecord } from '../../../common/is-record';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { describeProgram, program } from '../program';
import { forwardingHeaders } from './forwarding';
import { type Answer, call } from './http-call';
import { createApiServer, REFUSAL, readBody } from './http-server';
import { dispatcherPort, isPortInUse, LOCAL_PORTS, listen } from './ports';
import { findCallers, findListeners } from './socket-owner';

const log = Logger.getLogger('APIDispatcher');

const RETRY_MS = 5_000;
const PING_TIMEOUT_MS = 5_000;
/** More than the time limit of the commands that the answer takes. */
const QUERY_TIMEOUT_MS = 125_000;

/** The server of this program's own user. */
export interface OwnServer {
  port: number;
  routes: Router;
  /** Whether the caller from this port is the same user. */
  isUser(callerPort: number): Promise<boolean>;
}

/**
 * The one port that clients know. Whichever user's program has taken it leads each call to the program of the user
 * who calls; the others wait for it to become free.
 */
export class APIDispatcher {
  private static instance: APIDispatcher | undefined;

  readonly host: string;
  readonly port: number;
  server: Server | undefined;
  private retries: NodeJS.Timeout | undefined;
  private own: OwnServer | undefined;
  private busyPorts: Promise<number[]> | undefined;
  /** The port of the caller's program, by the caller's connection, which never changes hands. */
  private readonly known = new WeakMap<Socket, number>();

  static getInstance(): APIDispatcher {
    APIDispatcher.instance ??= new APIDispatcher();
    return APIDispatcher.instance;
  }

  constructor() {
    const { host, port } = ConfigManager.getInstance().getServiceConfig('APIService').setting;
    this.host = host ?? 'localhost';
    this.port = dispatcherPort(port);
  }

  /** Whether the program may start: nobody holds the shared port, or a dispatcher that works. */
  static async isOldAppRunning(host: string, port: number): Promise<Result> {
    if (!(await isPortInUse(host, port))) return { success: true, error: '' };
    try {
      const { status } = await call({ host, port, path: '/api/v1/ping' }, PING_TIMEOUT_MS);
      return isSuccess(status) ? { success: true, error: '' } : { success: false, error: 'invalid response' };
    } catch (error) {
      // It may have been nothing but another program's own look at the port.
      const isFree = !(await isPortInUse(host, port));
      return isFree ? { success: true, error: '' } : { success: false, error: Misc.getErrMsg(error) };
    }
  }

  isRunning(): boolean {
    return this.server !== undefined;
  }

  /** False while another program has the port: then it is tried again until `stop`. */
  async start(own: OwnServer): Promise<boolean> {
    this.own = own;
    if (await this.open(own)) return true;
    this.retries ??= setInterval(async () => {
      if (!(await this.open(own))) return;
      log.info('monitor():dispatcher is started correctly');
      this.stopRetries();
    }, RETRY_MS);
    return false;
  }

  stop(): boolean {
    this.stopRetries();
    this.own = undefined;
    if (!this.server) return false;
    this.server.close();
    this.server = undefined;
    return true;
  }

  private stopRetries(): void {
    clearInterval(this.retries);
    this.retries = undefined;
  }

  private async open({ routes }: OwnServer): Promise<boolean> {
    if (this.server) return true;
    const server = createApiServer((app) => {
      app.get('/api/v1/ping', (_req, res) => void res.json(describeProgram()));
      const paths = ['/api/v1/hello', '/api/v1/handshake', '/api/v1/request'];
      const admit: RequestHandler = (req, res, next) => this.admit(req, res, next);
      const forward: RequestHandler = (req, res, next) => this.forward(req, res, next);
      app.all(paths, admit, readBody, forward, routes);
    });
    try {
      await listen(server, this.port, this.host);
    } catch (error) {
      log.debug(`open():${Misc.getErrMsg(error)}`);
      return false;
    }
    if (!this.own) {
      // Stopped meanwhile.
      server.close();
      return false;
    }
    server.on('error', (error) => log.error(`The server has failed:${Misc.getErrMsg(error)}`));
    this.server = server;
    return true;
  }

  /** Nothing is read of what a user without a program sends. */
  private async admit(req: Request, res: Response, next: NextFunction): Promise<void> {
    res.locals.port = await this.findServer(req);
    if (res.locals.port === undefined) res.status(404).json(REFUSAL);
    else next();
  }

  /** Answers what the program of another user answers. This user's calls go on to the routes of this one. */
  private async forward(req: Request, res: Response, next: NextFunction): Promise<void> {
    const port = Number(res.locals.port);
    if (port === this.own?.port) return next();
    try {
      const { status, body } = await this.send(req, port, req.path);
      if (isSuccess(status)) res.json(body);
      else res.status(status).json({ success: false, error: '' });
    } catch (error) {
      this.known.delete(req.socket);
      log.error(`forward():${req.path}:${Misc.getErrMsg(error)}`);
      res.json({ success: false, error: 'no response' });
    }
  }

  private send(req: Request, port: number, path: string, timeoutMs?: number): Promise<Answer> {
    const caller = { headers: req.headers, port: req.socket.remotePort ?? 0 };
    const forwarder = { version: program.version, processId: String(process.pid) };
    const isQuery = req.method === 'GET' || path !== req.path;
    const body = isQuery ? undefined : Misc.stringifyBody(req.body);
    const headers = forwardingHeaders(forwarder, caller, body ?? '{}');
    return call({ host: this.host, port, path, headers, body }, timeoutMs);
  }

  private async findServer(req: Request): Promise<number | undefined> {
    const known = this.known.get(req.socket);
    // Somebody else may have taken that port since. Without the keys of the session a command tells nothing; a new
    // session's keys would be agreed on with whoever listens.
    if (known !== undefined && req.path === '/api/v1/request') return known;
    const isOwn = await this.own?.isUser(req.socket.remotePort ?? 0);
    const port = isOwn ? this.own?.port : await this.findServerOfOthers(req);
    if (port !== undefined) this.known.set(req.socket, port);
    return port;
  }

  private async findServerOfOthers(req: Request): Promise<number | undefined> {
    const ports = await this.findCandidates(req.socket.remotePort ?? 0);
    const queries = ports.map(async (port) => {
      if (await this.isServerOf(req, port)) return port;
      throw new Error(`Port ${port} serves another user`);
    });
    return Promise.any(queries).catch(() => undefined);
  }

  /** Asks the program at this port whether the caller is its user. */
  private async isServerOf(req: Request, port: number): Promise<boolean> {
    try {
      const path = `/api/v1/connection/${req.socket.remotePort}`;
      const { status, body } = await this.send(req, port, path, QUERY_TIMEOUT_MS);
      if (isSuccess(status)) log.debug(`${port} serves ${isRecord(body) ? body.user : undefined}`);
      return isSuccess(status);
    } catch (error) {
      log.debug(`${port} has not answered:${Misc.getErrMsg(error)}`);
      return false;
    }
  }

  /** The ports at which other users' programs may listen. */
  private async findCandidates(callerPort: number): Promise<number[]> {
    if (Misc.isLin()) {
      // Anybody can listen there and say yes. Here the kernel tells who does.
      const [callers, listeners] = await Promise.all([findCallers(this.port), findListeners(LOCAL_PORTS)]);
      const caller = callers.get(callerPort);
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
      if (port !== this.own?.port && (await isPortInUse(this.host, port))) busy.push(port);
    }
    return busy;
  }
}

const isSuccess = (status: number) => status >= 200 && status < 300;
