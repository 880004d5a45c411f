/*
 * Serves the update feed and the one file it names, both read from the state at each call, so a
 * changed update shows in the next answer.
 */
import { createHash } from 'node:crypto';
import type { UpdateFeed } from '../../common/update-feed';
import { type Call, Refusal, Reply } from './http/call';
import type { Route } from './http/route';
import type { World } from './world';

/** Offers one version of the program. */
export const updateRoutes: Route[] = [
  { method: 'GET', path: '/updates/latest.json', handle: describe },
  { method: 'GET', path: '/updates/:file', handle: send },
];

function describe({ state }: World): UpdateFeed {
  const { version, file, content } = state.update;
  // Hashes the decoded bytes, because those are what send delivers; a digest of the Base64 text
  // would match no download.
  const sha512 = createHash('sha512').update(Buffer.from(content, 'base64')).digest('hex');
  return { version, file, sha512 };
}

function send({ state }: World, call: Call): Reply {
  if (call.segments.file !== state.update.file) throw new Refusal(404, 'There is no such file');
  return Reply.file('application/octet-stream', Buffer.from(state.update.content, 'base64'));
}
