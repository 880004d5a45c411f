import type { Server as HttpServer } from 'node:http';
import type { Server } from 'node:net';
import type { Express, Request, RequestHandler } from 'express';
import type { ServiceConfig } from '../../../common/configuration';
import { isRecord } from '../../../common/is-record';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { Service, type ServiceCallback } from '../../core/service';
import { program } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { forwardingHeaders, isForwarded } from './forwarding';
import { call } from './http-call';
import { createApiServer, REFUSAL, readBody } from './http-server';
import { isPortInUse, LOCAL_PORTS, listen, listenAtTwin } from './ports';
import { type End, findCaller, findListeners, isOwnProgram, ownUser, type SocketOwner } from './socket-owner';
import { createUserRoutes } from './user-routes';

const log = Logger.getLogger('APIService');

const HELLO = '/api/v1/hello';
const HELLO_TIMEOUT_MS = 5_000;

export const ALL_PORTS_IN_USE = 'all the ports are in use';

/**
 * Serves the local API for this user, on a port of the user's own. Callers come through the port that all users
 * share: see `APIDispatcher`.
 */
export class APIService extends Service {
  static override readonly getInstance = once(
    () => new APIService(ConfigManager.getInstance().getServiceConfig('APIService')),
  );

  readonly host: string;
  readonly protocol: string;
  /** 0 while nothing listens. */
  port = 0;
  server: HttpServer | undefined;
  /** Listens at the other address of "localhost". */
  private twin: Server | undefined;
  private readonly routes = createUserRoutes();
  /** Another process of the program serves this user already. */
  duplicated = false;

  constructor(config: ServiceConfig) {
    super(config);
    this.host = config.setting.host ?? 'localhost';
    this.protocol = config.setting.protocol ?? 'http';
  }

  static setDuplicated(value: boolean): void {
    APIService.getInstance().duplicated = value;
  }

  /**
   * Whether this user's program can serve: no other process of it does, and there is a free port. Where the system
   * withholds the ports, the program does without web pages.
   */
  static async canStart(host: string): Promise<Result> {
    const owners = await findListeners(LOCAL_PORTS);
    for (const [port, owner] of owners) {
      const hasItsName = owner.user === ownUser() && isOwnProgram(owner.program);
      const isOwn = hasItsName && (!Misc.isDev() || (await isLocalApi(host, port)));
      if (isOwn) return { success: false, error: 'the app has already running' };
      log.warn(`canStart():${host}:${port} is used by another process`);
    }
    for (const port of LOCAL_PORTS) {
      if (!(await isPortInUse(host, port))) return { success: true, error: '' };
    }
    return { success: false, error: ALL_PORTS_IN_USE };
  }

  protected override async _start(callback?: ServiceCallback): Promise<void> {
    if (this.duplicated) {
      log.info('_start():skip because the app has already been launched');
      return;
    }
    if (this.protocol !== 'http') {
      log.error('_start():invalid protocol, must be http');
      return;
    }
    if (await this.listen()) callback?.();
    else
      log.error(
        '_start():no port of its own can be had: web pages reach it only while it holds the shared one',
      );
    const isDispatching = await APIDispatcher.getInstance().start({
      routes: this.routes,
      identify: (caller) => this.identify(caller),
    });
    log.info(`_start():port = ${this.port}, dispatcher = ${isDispatching}`);
  }

  protected override async _stop(callback?: ServiceCallback): Promise<void> {
    this.close();
    callback?.();
    APIDispatcher.getInstance().stop();
  }

  private async listen(): Promise<boolean> {
    for (const port of LOCAL_PORTS) {
      const server = createApiServer((app) => this.addRoutes(app));
      try {
        await listen(server, port, this.host);
        this.twin = await listenAtTwin(server);
      } catch (error) {
        server.close();
        log.debug(`_start():port ${port}:${Misc.getErrMsg(error)}`);
        continue;
      }
      server.on('error', (error) => log.error(`The server has failed:${Misc.getErrMsg(error)}`));
      this.server = server;
      this.port = port;
      return true;
    }
    return false;
  }

  private close(): void {
    this.server?.close();
    this.twin?.close();
    this.server = undefined;
    this.port = 0;
  }

  private addRoutes(app: Express): void {
    app.use(readBody);
    app.use(refuseDirectCalls);

    // Other users' programs know the headers too: who gets a session is up to this one alone.
    app.post('/api/v1/handshake', async (req, res, next) => {
      if (await this.isValidRemoteUser(req, req.get('X-HKW-REQUEST-PORT'))) next();
      else res.status(404).json(REFUSAL);
    });

    app.use(this.routes);

    app.get('/api/v1/connection/:remote', async (req, res) => {
      if (!(await this.isValidRemoteUser(req, req.params.remote))) {
        res.status(404).json({ success: false, error: 'invalid user' });
      } else if (program.activated) res.json({ success: true, user: ownUser() });
      else res.json({ success: false, error: 'app is not ready' });
    });
  }

  /** Whether the caller who is said to reach the shared port from this port is this user. */
  private async isValidRemoteUser(req: Request, remote = ''): Promise<boolean> {
    const port = Number(remote);
    if (!/^\d{1,5}$/.test(remote) || port < 1 || port > 65_535) return false;
    const end = { port, address: req.get('X-HKW-REQUEST-ADDRESS') };
    const caller = await this.identify(end).catch(() => undefined);
    return caller?.user === ownUser();
  }

  private async identify(end: Partial<End>): Promise<SocketOwner | undefined> {
    const caller = await findCaller(APIDispatcher.getInstance().port, end);
    if (caller?.user !== ownUser()) log.error(`identify(): Invalid User = ${caller?.user}`);
    return caller;
  }
}

const refuseDirectCalls: RequestHandler = (req, res, next) => {
  // While this program holds the shared port itself, no honest one has calls to pass on.
  const isExpected = req.path === HELLO || !APIDispatcher.getInstance().isRunning();
  if (isExpected && isForwarded(req.headers, req.body)) next();
  else res.status(404).json(REFUSAL);
};

/** In a checkout the program goes by the name of Node.js, and so do many others. */
async function isLocalApi(host: string, port: number): Promise<boolean> {
  const caller = { headers: {}, port: 0 };
  const headers = forwardingHeaders({ version: '', processId: '' }, caller, '{}');
  const { body } = await call({ host, port, path: HELLO, headers }, HELLO_TIMEOUT_MS).catch(() => ({
    body: '',
  }));
  return isRecord(body) && 'clientVersion' in body;
}
