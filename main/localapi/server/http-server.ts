import { createServer, type Server } from 'node:http';
import express, { type ErrorRequestHandler, type Express, type RequestHandler, type Response } from 'express';
import { Logger } from '../../core/logger';
import { beginInOwnRound } from './own-round';
import { assertFewValues } from './small-json';

const log = Logger.getLogger('APIService');

const BODY_LIMIT = '10mb';

/** A client that never ends its request, and one that opens connections without end, take nothing from others. */
const LIMITS = { headersTimeout: 10_000, requestTimeout: 30_000, connectionsCheckingInterval: 5_000 };
const MOST_CONNECTIONS = 2_000;

/** Longer than the dispatcher keeps a connection that nobody uses, so that it never takes one that just ends. */
const KEEP_ALIVE_MS = 60_000;

const watchCaller: RequestHandler = (_request, response, next) => {
  const gone = new AbortController();
  response.locals.gone = gone.signal;
  response.once('close', () => {
    if (!response.writableFinished) gone.abort();
  });
  next();
};

/** Aborted when the caller has left before his answer. */
export const goneSignal = (response: Response): AbortSignal => response.locals.gone;

const allowEveryPage: RequestHandler = (request, response, next) => {
  response.set('Access-Control-Allow-Origin', '*');
  response.set(
    'Access-Control-Allow-Headers',
    'Origin, Authorization, X-Requested-With, Content-Type, Accept',
  );
  if (request.method !== 'OPTIONS') return next();
  // Some browsers ask before a page of the internet may call this machine.
  if (request.get('Access-Control-Request-Private-Network')) {
    response.set('Access-Control-Allow-Private-Network', 'true');
  }
  response.status(204).end();
};

/** Reads JSON and forms into `request.body`. */
export const readBody: RequestHandler[] = [
  express.json({ limit: BODY_LIMIT, verify: (_request, _response, body) => assertFewValues(body) }),
  express.urlencoded({ limit: BODY_LIMIT, extended: true }),
];

export const REFUSAL = { success: false, error: 'invalid request' };

/** What went wrong is nobody's business outside. */
const refuse: ErrorRequestHandler = (error, _request, response, _next) => {
  // The message of a parser quotes the body.
  log.error(`Refused a request: ${error?.type ?? error?.name}`);
  const status = Number(error?.status);
  response.status(status >= 400 && status < 500 ? status : 500).json(REFUSAL);
};

/** An HTTP server that doesn't listen yet. */
export function createApiServer(addRoutes: (app: Express) => void): Server {
  const app = express().disable('x-powered-by').disable('etag');
  app.use(watchCaller);
  app.use((_request, _response, next) => beginInOwnRound(next));
  app.use(allowEveryPage);
  addRoutes(app);
  app.use((_request, response) => void response.status(404).json(REFUSAL));
  app.use(refuse);
  const server = createServer({ ...LIMITS, keepAliveTimeout: KEEP_ALIVE_MS }, app);
  server.maxConnections = MOST_CONNECTIONS;
  return server;
}
