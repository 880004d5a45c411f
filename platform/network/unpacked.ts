import type { IncomingMessage } from 'node:http';
import type { Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip } from 'node:zlib';

/** Whether a page for people has come: hotels and the like put theirs in the place of every answer. */
export function isPage({ headers }: IncomingMessage): boolean {
  return /^text\/html\b/i.test(headers['content-type'] ?? '');
}

/** The body as the server meant it. Some compress it though nobody has asked them to. */
export function unpacked(response: IncomingMessage): Readable {
  const coding = response.headers['content-encoding']?.trim().toLowerCase();
  const isZipped = coding && /^(x-)?gzip$|^deflate$/.test(coding);
  if (!isZipped && coding !== 'br') return response;
  const unpacker = isZipped ? createUnzip() : createBrotliDecompress();
  response.on('error', (error) => unpacker.destroy(error));
  return response.pipe(unpacker);
}
