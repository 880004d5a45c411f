import type { Server as HttpServer } from 'node:http';
import type { Server } from 'node:net';
import type { RequestHandler, Router } from 'express';
import type { Result } from '../../../common/result';
import { currentCaller } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { describeProgram } from '../program';
import { callFor } from './forwarding';
import { call, isSuccess } from './http-call';
import { createApiServer, goneSignal, REFUSAL, readBody } from './http-server';
import { dispatcherPort, isPortInUse, isWithheld, listen, listenAtTwin } from './ports';
import { type OwnProgram, ProgramSearch } from './program-search';

const log = Logger.getLogger('APIDispatcher');

const RETRY_MS = 5_000;
/** An old version answers at once. One that works can be busy, such as with the cards of its user. */
const PING_TIMEOUT_MS = 30_000;

interface OwnServer extends OwnProgram {
  routes: Router;
}

/**
 * The one port that clients know. Whichever user's program has taken it leads each call to the program of the user
 * who calls; the others wait for it to become free.
 */
export class APIDispatcher {
  static readonly getInstance = once(() => new APIDispatcher());

  readonly host: string;
  readonly port: number;
  server: HttpServer | undefined;
  /** Listens at the other address of "localhost". */
  private twin: Server | undefined;
  private retries: NodeJS.Timeout | undefined;
  /** Between `start` and `stop`, whether or not the port is free. */
  private isStarted = false;
  /** Who holds what this program wants, as the log knows it. */
  private obstacle = '';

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
    this.isStarted = true;
    if (!(await this.open(own))) {
      this.retries ??= setInterval(async () => {
        if (!(await this.open(own))) return;
        log.info('monitor():dispatcher is started correctly');
        this.stopRetries();
      }, RETRY_MS);
    }
    return this.isRunning();
  }

  /**
   * Answers this user no more. The port stays with the program till its end: the services also stop to start anew, and
   * another user who took the port in between would get the calls meant for this one.
   */
  stop(): boolean {
    this.stopRetries();
    this.isStarted = false;
    return this.isRunning();
  }

  private stopRetries(): void {
    clearInterval(this.retries);
    this.retries = undefined;
  }

  /** Whether the port is this program's at both addresses. Keeps the first one also where the other is taken. */
  private async open(own: OwnServer): Promise<boolean> {
    try {
      this.server ??= await this.listen(own);
      this.twin ??= await listenAtTwin(this.server);
      return true;
    } catch (error) {
      this.reportObstacle(error);
      return false;
    }
  }

  private reportObstacle(error: unknown): void {
    const obstacle = Misc.getErrMsg(error);
    if (obstacle === this.obstacle) return;
    this.obstacle = obstacle;
    if (isWithheld(error)) {
      log.warn(
        `The system withholds the shared port:${obstacle}: web pages that call there reach no program`,
      );
      return;
    }
    const consequence = this.isRunning()
      ? 'it can answer clients that ask there, but gets no session here'
      : 'it passes on the calls of this user, and can listen and speak for him';
    log.warn(`Another program holds the shared port:${obstacle}: ${consequence}`);
  }

  private async listen(own: OwnServer): Promise<HttpServer> {
    const server = createApiServer((app) => {
      app.get('/api/v1/ping', (_req, res) => void res.json(describeProgram()));
      const paths = ['/api/v1/hello', '/api/v1/handshake', '/api/v1/request'];
      app.all(paths, ...this.lead(own), own.routes);
    });
    await listen(server, this.port, this.host);
    server.on('error', (error) => log.error(`The server has failed:${Misc.getErrMsg(error)}`));
    return server;
  }

  /** Answers what the program of another user answers. This user's calls go on to the routes of this one. */
  private lead(own: OwnServer): RequestHandler[] {
    const search = new ProgramSearch(this.host, own);

    // Nothing is read of what a user without a program sends.
    const admit: RequestHandler = async (req, res, next) => {
      const port = await search.find(req);
      res.locals.port = port;
      if (port === undefined || (port === 'own' && !this.isStarted)) res.status(404).json(REFUSAL);
      else next();
    };

    const forward: RequestHandler = async (req, res, next) => {
      const { port } = res.locals;
      if (port === 'own') return next();
      // Whoever asks the user something on behalf of this call has to know when nobody waits any more.
      const signal = goneSignal(res);
      try {
        const body = req.method === 'GET' ? undefined : Misc.stringifyBody(req.body);
        const target = { host: this.host, port, path: req.path, body, signal };
        const { status, body: answer } = await callFor(req, target);
        if (isSuccess(status)) res.json(answer);
        else res.status(status).json({ success: false, error: '' });
      } catch (error) {
        if (signal.aborted) return;
        search.forget(req);
        log.error(`forward():${req.path}:${Misc.getErrMsg(error)}`);
        res.json({ success: false, error: 'no response' });
      }
    };

    return [admit, ...readBody, forward];
  }
}
