import { createHash } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import type { TLSSocket } from 'node:tls';
import { isRecord } from '../../common/is-record';
import { Call, Refusal, Reply } from './http/call';
import { match, type Route } from './http/route';
import type { Override, World } from './world';

/** Answers from the routes, and keeps the log. */
export function answerWith(world: World, routes: Route[], logFile: string): RequestListener {
  return async (request, response) => {
    const url = new URL(request.url ?? '/', world.address);
    const thumbprint = thumbprintOf(request);
    const body = await readBody(request);
    const log = (status: number) => {
      const path = url.pathname.startsWith('/api/') ? url.pathname + url.search : url.pathname;
      const method = request.method ?? '';
      const at = new Date().toISOString();
      const call = { at, method, path, status, hasCertificate: !!thumbprint, members: membersOf(body) };
      world.calls.push(call);
      appendFileSync(logFile, `${JSON.stringify(call)}\n`);
    };

    const override = findOverride(world, request.method, url.pathname);
    if (override?.delayMs) await delay(override.delayMs, undefined, { ref: false });
    if (override?.isDown) {
      log(0);
      request.socket.destroy();
      return;
    }
    const reply = (override && replyOf(override)) ?? (await dispatch());
    log(reply.status);
    send(response, reply);

    async function dispatch(): Promise<Reply> {
      try {
        for (const route of routes) {
          const segments = match(route, request.method ?? '', url.pathname);
          if (!segments) continue;
          const { authorization = '' } = request.headers;
          const answer = await route.handle(world, new Call(url, body, authorization, thumbprint, segments));
          return answer instanceof Reply ? answer : Reply.json(answer);
        }
        throw new Refusal(404, `There is no ${request.method} ${url.pathname}`);
      } catch (error) {
        if (error instanceof Refusal) return Reply.json({ message: error.message }, error.status);
        console.error(`${request.method} ${url.pathname}`, error);
        return Reply.json({ message: 'The test service has failed: see its output' }, 500);
      }
    }
  };
}

/** The page that people switch the world with always works. */
function findOverride(
  { overrides }: World,
  given: string | undefined,
  pathname: string,
): Override | undefined {
  if (pathname === '/' || pathname.startsWith('/control/')) return undefined;
  return overrides.find(({ path, method = given }) => pathname.startsWith(path) && method === given);
}

/** Of the certificate whose key the caller has used in the handshake. Who signed it doesn't matter. */
function thumbprintOf({ socket }: IncomingMessage): string | undefined {
  const certificate = (socket as Partial<TLSSocket>).getPeerCertificate?.();
  return certificate?.raw && createHash('sha256').update(certificate.raw).digest('hex');
}

async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks);
}

function membersOf(body: Buffer): string[] {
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
  response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body);
}
