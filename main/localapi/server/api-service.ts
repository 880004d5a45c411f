import type { Server } from 'node:http';
import { userInfo } from 'node:os';
import type { Express, RequestHandler } from 'express';
import type { ServiceConfig } from '../../../common/configuration';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { Service, type ServiceCallback } from '../../core/service';
import { program } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { isForwarded } from './forwarding';
import { createApiServer, REFUSAL, readBody } from './http-server';
import { isPortInUse, LOCAL_PORTS, listen } from './ports';
import { findCallers, findListeners, isOwnProgram } from './socket-owner';
import { createUserRoutes } from './user-routes';

const log = Logger.getLogger('APIService');

export const ALL_PORTS_IN_USE = 'all the ports are in use';

/**
 * Serves the local API for this user, on a port of the user's own. Callers come through the port that all users
 * share: see `APIDispatcher`.
 */
export class APIService extends Service {
  private static instance: APIService | undefined;

  readonly host: string;
  readonly protocol: string;
  /** 0 while nothing listens. */
  port = 0;
  server: Server | undefined;
  serverPid = '';
  /** As the system's tool writes the name. */
  serverUser = '';
  private readonly routes = createUserRoutes();
  /** Another process of the program serves this user already. */
  duplicated = false;

  static override getInstance(): APIService {
    APIService.instance ??= new APIService(ConfigManager.getInstance().getServiceConfig('APIService'));
    return APIService.instance;
  }

  constructor(config: ServiceConfig) {
    super(config);
    this.host = config.setting.host ?? 'localhost';
    this.protocol = config.setting.protocol ?? 'http';
  }

  static setDuplicated(value: boolean): void {
    APIService.getInstance().duplicated = value;
  }

  /** Whether this user's program can serve: no other process of it does, and there is a free port. */
  static async canStart(host: string): Promise<Result> {
    const owners = await findListeners(LOCAL_PORTS);
    const user = userInfo().username;
    for (const [port, owner] of owners) {
      const isOwn = isOwnProgram(owner.program) && owner.user.split('\\').at(-1) === user;
      if (isOwn) return { success: false, error: 'the app has already running' };
      log.warn(`canStart():${host}:${port} is used by another process`);
    }
    for (const port of LOCAL_PORTS) {
      if (!(await isPortInUse(host, port))) return { success: true, error: '' };
    }
    return { success: false, error: ALL_PORTS_IN_USE };
  }

  protected async _start(callback?: ServiceCallback): Promise<void> {
    if (this.duplicated) {
      log.info('_start():skip because the app has already been launched');
      return;
    }
    if (this.protocol !== 'http') {
      log.error('_start():invalid protocol, must be http');
      return;
    }
    if (!(await this.listen())) {
      log.error(`_start():${ALL_PORTS_IN_USE}`);
      return;
    }
    callback?.();
    if (!(await this.getServerPidAndUser())) {
      log.error('_start():Failed to get server pid and username');
      this.close();
      return;
    }
    const isDispatching = await APIDispatcher.getInstance().start({
      port: this.port,
      routes: this.routes,
      isUser: (port) => this.isValidRemoteUser(String(port)),
    });
    log.info(`_start():port = ${this.port}, dispatcher = ${isDispatching}`);
  }

  protected async _update(): Promise<void> {}

  protected async _stop(callback?: ServiceCallback): Promise<void> {
    this.close();
    callback?.();
    APIDispatcher.getInstance().stop();
  }

  private async listen(): Promise<boolean> {
    for (const port of LOCAL_PORTS) {
      const server = createApiServer((app) => this.addRoutes(app));
      try {
        await listen(server, port, this.host);
      } catch (error) {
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
    this.server = undefined;
    this.port = 0;
  }

  private async getServerPidAndUser(): Promise<boolean> {
    const owner = (await findListeners([this.port])).get(this.port);
    if (!owner || !(Misc.isLin() || isOwnProgram(owner.program))) return false;
    this.serverPid = owner.pid || String(process.pid);
    this.serverUser = owner.user;
    return true;
  }

  private addRoutes(app: Express): void {
    app.use(readBody);
    app.use(refuseDirectCalls);

    // Other users' programs know the headers too: who gets a session is up to this one alone.
    app.post('/api/v1/handshake', async (req, res, next) => {
      if (await this.isValidRemoteUser(String(req.headers['x-hkw-request-port']))) next();
      else res.status(404).json(REFUSAL);
    });

    app.use(this.routes);

    app.get('/api/v1/connection/:remote', async (req, res) => {
      if (!(await this.isValidRemoteUser(req.params.remote))) {
        res.status(404).json({ success: false, error: 'invalid user' });
      } else if (program.activated) res.json({ success: true, user: this.serverUser });
      else res.json({ success: false, error: 'app is not ready' });
    });
  }

  /** Whether the caller who reaches the dispatcher from this port is this user. */
  private async isValidRemoteUser(remote: string): Promise<boolean> {
    const port = Number(remote);
    if (!/^\d{1,5}$/.test(remote) || port < 1 || port > 65_535) return false;
    const caller = (await findCallers(APIDispatcher.getInstance().port)).get(port);
    if (caller && caller.user === this.serverUser) return true;
    log.error(`isValidRemoteUser(): Invalid User = ${caller?.user}`);
    return false;
  }
}

const refuseDirectCalls: RequestHandler = (req, res, next) => {
  if (isForwarded(req.headers, req.body)) next();
  else res.status(404).json(REFUSAL);
};
