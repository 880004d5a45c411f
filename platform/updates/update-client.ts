import { createHash } from 'node:crypto';
import { createWriteStream, mkdirSync, rmSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { gt, valid } from 'semver';
import { isRecord } from '../../common/is-record';
import type { UpdateFeed } from '../../common/update-feed';
import type { NetRequest, NetworkSession } from '../network';

interface UpdateClientOptions {
  /** The folder on the server in which "latest.json" and the installer lie. */
  address: string;
  /** Where installers are kept. It belongs to the client alone. */
  folder: string;
  session: NetworkSession;
  /** The version that runs. */
  version: string;
  /** Answers one request's demands for credentials. */
  createLogin(): NetRequest['onLogin'];
}

const FEED_NAME = 'latest.json';
const MAX_FEED_BYTES = 64 * 1024;

/** Finds newer versions of the program in a feed, and fetches their installers. */
export class UpdateClient {
  constructor(private readonly options: UpdateClientOptions) {}

  /** The newest version, if it is newer than the one that runs. */
  async check(): Promise<UpdateFeed | undefined> {
    const response = await this.get(FEED_NAME);
    let text = '';
    for await (const chunk of response.setEncoding('utf8')) {
      text += chunk;
      if (text.length > MAX_FEED_BYTES) throw new Error('The update feed is too long');
    }
    const feed = parseFeed(text);
    return gt(feed.version, this.options.version) ? feed : undefined;
  }

  /** Gives the path of the installer. Nothing stays of a file that isn't the one that the feed describes. */
  async download({ file, sha512 }: UpdateFeed): Promise<string> {
    const { folder } = this.options;
    const response = await this.get(file);
    // Earlier installers are of no use any more.
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, file);
    try {
      const hash = createHash('sha512');
      const digest = new Transform({
        transform(chunk, _, done) {
          hash.update(chunk);
          done(null, chunk);
        },
      });
      await pipeline(response, digest, createWriteStream(path, { mode: 0o600, flags: 'wx' }));
      if (hash.digest('hex') !== sha512)
        throw new Error('The installer is not the one that the feed describes');
      return path;
    } catch (error) {
      rmSync(path, { force: true });
      throw error;
    }
  }

  private async get(name: string): Promise<IncomingMessage> {
    const { address, session, createLogin } = this.options;
    if (!URL.canParse(address)) throw new Error('The settings name no update server');
    const url = `${address.replace(/\/+$/, '')}/${name}`;
    const response = await session.request({ url, onLogin: createLogin() });
    if (response.statusCode === 200) return response;
    response.destroy();
    throw new Error(`The update server answered with status ${response.statusCode}`);
  }
}

function parseFeed(text: string): UpdateFeed {
  const feed: unknown = JSON.parse(text);
  const { version, file, sha512 } = isRecord(feed) ? feed : {};
  if (typeof version !== 'string' || !valid(version)) throw new Error('The update feed names no version');
  // It becomes part of a path.
  if (typeof file !== 'string' || !/^\w[\w.-]*$/.test(file)) throw new Error('The update feed names no file');
  if (typeof sha512 !== 'string' || !/^[0-9a-f]{128}$/i.test(sha512)) {
    throw new Error('The update feed names no digest');
  }
  return { version, file, sha512: sha512.toLowerCase() };
}
