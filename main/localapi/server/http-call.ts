import { Agent, request } from 'node:http';
import type { Socket } from 'node:net';

/** Shorter than the program's own servers keep a connection that nobody uses. */
const UNUSED_MS = 30_000;
const agent = new Agent({ keepAlive: true, timeout: UNUSED_MS });

/** Any program can listen on this machine, and answer without end. */
const MOST_BYTES = 64 * 1024 * 1024;

export interface Answer {
  status: number;
  /** Nothing unless the call succeeded. */
  body?: unknown;
  /** The connection on which it came. While it is open, whoever has answered still runs. */
  line: Socket;
}

export interface Call {
  host: string;
  port: number;
  path: string;
  headers?: Record<string, string>;
  /** JSON text. With one it is a POST. */
  body?: string;
  /** Ends the call. */
  signal?: AbortSignal;
}

export const isSuccess = (status: number) => status >= 200 && status < 300;

/** One call on this machine, past every proxy. */
export function call({ body, ...target }: Call, timeoutMs?: number): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const signal = timeoutMs === undefined ? target.signal : AbortSignal.timeout(timeoutMs);
    const method = body === undefined ? 'GET' : 'POST';
    const outgoing = request({ ...target, method, agent, signal }, async (response) => {
      try {
        const { statusCode: status = 0, socket: line } = response;
        const chunks: Buffer[] = [];
        let length = 0;
        for await (const chunk of response) {
          length += chunk.length;
          if (length > MOST_BYTES) throw new Error('The answer is too long');
          chunks.push(chunk);
        }
        const text = Buffer.concat(chunks).toString('utf8');
        resolve({ status, body: isSuccess(status) ? JSON.parse(text) : undefined, line });
      } catch (error) {
        reject(error);
      }
    });
    outgoing.on('error', reject).end(body);
  });
}
