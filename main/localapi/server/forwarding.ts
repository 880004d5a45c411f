/*
 * Marks a request as passed on by the program that holds the shared port, and recognises that mark
 * on arrival. The sending side goes through `callFor`, which wraps the original caller's headers
 * and socket end with `forwardingHeaders`; the receiving side recomputes the digest in
 * `isForwarded`. Both sides must therefore agree on the build settings, on the order of the
 * digest's parts and on how a body becomes text.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Request } from 'express';
import { DISPATCHER_IDENTITY, FORWARDING_DIGEST_TEXT, FORWARDING_NO_BODY } from '../../core/build-settings';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { program } from '../program';
import { type Answer, type Call, call } from './http-call';

const log = Logger.getLogger('APIService');

/**
 * Lower case, as Node.js names incoming headers. Whatever is not listed, such as a cookie, stops
 * here.
 */
const PASSED_ON = ['user-agent', 'origin', 'accept', 'accept-language', 'authorization'];

const REQUIRED = [
  'x-hkw-dispatcher',
  'x-hkw-version',
  'x-hkw-process-id',
  'x-hkw-request-id',
  'x-hkw-request-digest',
  'x-hkw-request-port',
];

export interface Forwarder {
  version: string;
  processId: string;
}

/** Calls another user's program for the caller of the shared port. */
export function callFor({ headers, socket }: Request, target: Call, timeoutMs?: number): Promise<Answer> {
  const forwarder = { version: program.version, processId: String(process.pid) };
  // A socket that is already closed has no remote port. The 0 sent then is refused by
  // `isValidRemoteUser`, which wants 1 to 65535.
  const caller = { headers, port: socket.remotePort ?? 0, address: socket.remoteAddress };
  // A call without a body, such as a GET, is digested as '{}', so the receiver must turn its empty
  // body into the same text.
  return call({ ...target, headers: forwardingHeaders(forwarder, caller, target.body ?? '{}') }, timeoutMs);
}

/** The headers by which a user's server knows that a request came through the shared port. */
export function forwardingHeaders(
  { version, processId }: Forwarder,
  caller: { headers: IncomingHttpHeaders; port: number; address?: string },
  bodyText: string,
): Record<string, string> {
  const requestId = randomUUID();
  // Absent headers are left out rather than sent empty.
  const given = PASSED_ON.flatMap((name) => {
    const value = caller.headers[name];
    return typeof value === 'string' ? [[name, value]] : [];
  });
  return {
    ...Object.fromEntries(given),
    'content-type': 'application/json',
    'x-hkw-dispatcher': DISPATCHER_IDENTITY,
    'x-hkw-version': version,
    'x-hkw-process-id': processId,
    'x-hkw-request-id': requestId,
    'x-hkw-request-port': String(caller.port),
    // Older versions serve one address, where the port says it all.
    ...(caller.address && { 'x-hkw-request-address': caller.address }),
    'x-hkw-request-digest': digest(processId, requestId, FORWARDING_NO_BODY),
    'x-hkw-request-digest-v2': digest(processId, requestId, Misc.toHexString(bodyText)),
  };
}

export function isForwarded(headers: IncomingHttpHeaders, body: unknown): boolean {
  const missing = REQUIRED.filter((name) => headers[name] === undefined);
  for (const name of missing) log.debug(`isValidRequest(): ${name} is not found`);
  if (missing.length > 0) return false;
  if (headers['x-hkw-dispatcher'] !== DISPATCHER_IDENTITY) {
    log.error('isValidRequest(): dispatcher is not match');
    return false;
  }
  const ids = [String(headers['x-hkw-process-id']), String(headers['x-hkw-request-id'])] as const;
  // Once this header is present it alone decides, and a changed body no longer matches.
  const whole = headers['x-hkw-request-digest-v2'];
  // Older versions send only the digest that leaves the body out.
  const isValid =
    whole === undefined
      ? headers['x-hkw-request-digest'] === digest(...ids, FORWARDING_NO_BODY)
      : whole === digest(...ids, Misc.toHexString(Misc.stringifyBody(body)));
  if (!isValid) log.error(`isValidRequest(): ${whole === undefined ? 'legacy ' : ''}digest is not match`);
  return isValid;
}

function digest(processId: string, requestId: string, body: string): string {
  // The separator keeps neighbours apart: '12' and '3' would otherwise give the same text as '1'
  // and '23'.
  const text = [FORWARDING_DIGEST_TEXT, processId, requestId, body].join('|');
  return createHash('sha256').update(text).digest('hex');
}
