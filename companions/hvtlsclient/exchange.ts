import { readFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import type { Socket } from 'node:net';
import type { Options } from './options';

interface Answer {
  /** Decimal digits. */
  status: string;
  /** Base64. */
  body: string;
}

/** One HTTP request and its answer. */
export function exchange(
  { host, port, path, method, headers, file }: Options,
  socket: Socket,
): Promise<Answer> {
  const content = file === undefined ? undefined : readFileSync(file);
  return new Promise((resolve, reject) => {
    const settings = { host, port, defaultPort: 443, path, method, headers };
    const call = request({ ...settings, createConnection: () => socket });
    call.on('error', reject);
    call.once('response', (response) => resolve(readAnswer(response)));
    call.end(content);
  });
}

async function readAnswer(response: IncomingMessage): Promise<Answer> {
  const chunks: Buffer[] = [];
  try {
    for await (const chunk of response) chunks.push(chunk);
  } catch {
    // The server has hung up. Half a JSON text is none, and whoever reads it will say so.
  }
  return { status: String(response.statusCode), body: Buffer.concat(chunks).toString('base64') };
}
