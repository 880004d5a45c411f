/*
 * Takes each HTTP request through one fixed order: read the whole body, build a call, look for an
 * override, wait if it asks for a delay, make a reply, log, and only then send. The reply comes
 * from the override when it holds one, otherwise from the first route that matches. The log entry
 * goes to the world's list of calls and, as one line of JSON, to the log file. As both are written
 * before the answer leaves, whoever holds a response can already find its call there.
 */
import { createHash } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import type { TLSSocket } from 'node:tls';
import { isRecord } from '../../common/is-record';
import { Call, Refusal, Reply } from './http/call';
import { match, type Route } from './http/route';
import type { LoggedCall, Override, World } from './world';

/** Answers from the routes, and keeps the log. */
export function answerWith(world: World, routes: Route[], logFile: string): RequestListener {
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { method = '', url: target = '/', headers } = request;
    const url = new URL(world.address + target);
    const body = await readBody(request);
    const call = new Call(url, body, headers.authorization ?? '', thumbprintOf(request));
    const override = findOverride(world, method, url.pathname);
    // Without a ref, a waiting answer doesn't keep the process alive.
    if (override?.delayMs) await delay(override.delayMs, undefined, { ref: false });
    // A service that is down gives no reply at all, which is logged as status 0. An override with
    // neither status nor body falls through to the routes, so one that only delays or cuts still
    // runs the handler.
    const reply = override?.isDown
      ? undefined
      : ((override && replyOf(override)) ?? (await dispatch(world, routes, method, call)));
    const logged = describe(method, call, reply?.status ?? 0);
    world.calls.push(logged);
    appendFileSync(logFile, `${JSON.stringify(logged)}\n`);
    // A cut comes after the handler has run: its changes stay and the log has the real status, but
    // the caller sees a closed connection.
    if (reply && !override?.isCut) send(response, reply);
    else request.socket.destroy();
  };
  // What fails here is the connection: a caller that has gone away, or an address that is none.
  return (request, response) => void answer(request, response).catch(() => request.socket.destroy());
}

/**
 * The first matching route wins, so the order of the routes counts. A handler may return a
 * finished reply or a plain value, which goes out as JSON.
 */
async function dispatch(world: World, routes: Route[], method: string, call: Call): Promise<Reply> {
  const { pathname } = call.url;
  try {
    for (const route of routes) {
      const segments = match(route, method, pathname);
      if (!segments) continue;
      call.segments = segments;
      const answer = await route.handle(world, call);
      return answer instanceof Reply ? answer : Reply.json(answer);
    }
    throw new Refusal(404, `There is no ${method} ${pathname}`);
  } catch (error) {
    // A refusal is an expected answer and keeps its own status; other errors are printed and
    // become a 500.
    if (error instanceof Refusal) return Reply.json({ message: error.message }, error.status);
    console.error(`${method} ${pathname}`, error);
    return Reply.json({ message: 'The test service has failed: see its output' }, 500);
  }
}

function describe(method: string, { url, body, thumbprint }: Call, status: number): LoggedCall {
  return {
    at: new Date().toISOString(),
    method,
    path: url.pathname.startsWith('/api/') ? url.pathname + url.search : url.pathname,
    status,
    hasCertificate: thumbprint !== undefined,
    members: membersOf(body),
  };
}

/** The page that people switch the world with always works. */
function findOverride({ overrides }: World, given: string, pathname: string): Override | undefined {
  if (pathname === '/' || pathname.startsWith('/control/')) return undefined;
  // The path is a prefix, and the default makes an override without a method fit the given one:
  // '/api/' alone covers both GET and POST below it.
  return overrides.find(({ path, method = given }) => pathname.startsWith(path) && method === given);
}

/** Of the certificate whose key the caller has used in the handshake. Who signed it doesn't matter. */
function thumbprintOf({ socket }: IncomingMessage): string | undefined {
  // A plain socket has no such method, and without a client certificate there is no raw member;
  // both end as undefined.
  const certificate = (socket as Partial<TLSSocket>).getPeerCertificate?.();
  return certificate?.raw && createHash('sha256').update(certificate.raw).digest('hex');
}

async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks);
}

function membersOf(body: Buffer): string[] {
  // An empty body has no first byte and ends here too.
  if (body[0] !== '{'.charCodeAt(0)) return [];
  try {
    const value: unknown = JSON.parse(body.toString('utf8'));
    return isRecord(value) ? Object.keys(value) : [];
  } catch {
    return [];
  }
}

function replyOf({ status, body }: Override): Reply | undefined {
  if (status === undefined && body === undefined) return undefined;
  return typeof body === 'string' || body === undefined
    ? new Reply(status ?? 200, body)
    : Reply.json(body, status);
}

function send(response: ServerResponse, { status, headers, body }: Reply): void {
  // The length counts bytes, not characters: 'é' is one character but two bytes.
  response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body);
}
