import type { Server } from 'node:http';
import type { RequestHandler, Router } from 'express';
import type { Result } from '../../../common/result';
import { currentCaller } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { describeProgram } from '../program';
import { callFor } from './forwarding';
import { call, isSuccess } from './http-call';
import { createApiServer, REFUSAL, readBody } from './http-server';
import { dispatcherPort, isPortInUse, listen } from './ports';
import { type OwnProgram, ProgramSearch } from './program-search';

const log = Logger.getLogger('APIDispatcher');

const RETRY_MS = 5_000;
const PING_TIMEOUT_MS = 5_000;

interface OwnServer extends OwnProgram {
  routes: Router;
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
  /** Between `start` and `stop`, whether or not the port is free. */
  private isWanted = false;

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

  /**
   * Whether this program itself holds the shared port, and the call in work came through it. Only then does the call
   * surely come from a program of this user, and its `origin` from his browser.
   */
  holdsSharedPort(): boolean {
    return this.isRunning() && !currentCaller().isForwarded;
  }

  /** False while another program has the port: then it is tried again until `stop`. */
  async start(own: OwnServer): Promise<boolean> {
    this.isWanted = true;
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
    this.isWanted = false;
    if (!this.server) return false;
    this.server.close();
    this.server = undefined;
    return true;
  }

  private stopRetries(): void {
    clearInterval(this.retries);
    this.retries = undefined;
  }

  private async open(own: OwnServer): Promise<boolean> {
    if (this.server) return true;
    const server = createApiServer((app) => {
      app.get('/api/v1/ping', (_req, res) => void res.json(describeProgram()));
      const paths = ['/api/v1/hello', '/api/v1/handshake', '/api/v1/request'];
      app.all(paths, ...this.lead(own), own.routes);
    });
    try {
      await listen(server, this.port, this.host);
    } catch (error) {
      log.debug(`open():${Misc.getErrMsg(error)}`);
      return false;
    }
    if (!this.isWanted) {
      server.close();
      return false;
    }
    server.on('error', (error) => log.error(`The server has failed:${Misc.getErrMsg(error)}`));
    this.server = server;
    return true;
  }

  /** Answers what the program of another user answers. This user's calls go on to the routes of this one. */
  private lead(own: OwnServer): RequestHandler[] {
    const search = new ProgramSearch(this.host, this.port, own);

    // Nothing is read of what a user without a program sends.
    const admit: RequestHandler = async (req, res, next) => {
      res.locals.port = await search.find(req);
      if (res.locals.port === undefined) res.status(404).json(REFUSAL);
      else next();
    };

    const forward: RequestHandler = async (req, res, next) => {
      const port = Number(res.locals.port);
      if (port === own.port) return next();
      try {
        const body = req.method === 'GET' ? undefined : Misc.stringifyBody(req.body);
        const { status, body: answer } = await callFor(req, { host: this.host, port, path: req.path, body });
        if (isSuccess(status)) res.json(answer);
        else res.status(status).json({ success: false, error: '' });
      } catch (error) {
        search.forget(req);
        log.error(`forward():${req.path}:${Misc.getErrMsg(error)}`);
        res.json({ success: false, error: 'no response' });
      }
    };

    return [admit, ...readBody, forward];
  }
}
