import { readFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import type { Socket } from 'node:net';
import { unpacked } from '../../platform/network/unpacked';
import type { WaitLimit } from '../../platform/network/wait-limit';
import type { Options } from './options';

/** The caller keeps no more of the output. A server that goes on for ever would fill the memory. */
const LONGEST_BODY = 20 * 1024 * 1024;

export interface Answer {
  /** Decimal digits. */
  status: string;
  /** Base64. */
  body: string;
}

/** One HTTP request and its answer. */
export function exchange(
  { host, port, path, method, headers, file }: Options,
  socket: Socket,
  limit: WaitLimit,
): Promise<Answer> {
  const content = file === undefined ? undefined : readFileSync(file);
  return new Promise((resolve, reject) => {
    const settings = { host, port, defaultPort: 443, path, method, headers };
    const call = request({ ...settings, createConnection: () => socket });
    call.on('error', reject);
    call.once('response', (response) => resolve(readAnswer(response, limit)));
    call.end(content);
  });
}

async function readAnswer(response: IncomingMessage, limit: WaitLimit): Promise<Answer> {
  limit.renew();
  const chunks: Buffer[] = [];
  let length = 0;
  try {
    for await (const chunk of unpacked(response)) {
      chunks.push(chunk);
      length += chunk.length;
      limit.add(chunk.length);
      if (length > LONGEST_BODY) break;
    }
  } catch {
    // The server has hung up. Half a JSON text is none, and whoever reads it will say so.
  }
  return { status: String(response.statusCode), body: Buffer.concat(chunks).toString('base64') };
}
