import { createHash } from 'node:crypto';
import { createWriteStream, mkdirSync, rmSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { gt, valid } from 'semver';
import { isRecord } from '../../common/is-record';
import type { UpdateFeed } from '../../common/update-feed';
import { isPage, NetError, type NetRequest, type NetworkSession } from '../network';

interface UpdateClientOptions {
  /** The folder on the server in which "latest.json" and the installer lie. */
  address: string;
  /** Where installers are kept. It belongs to the client alone. */
  folder: string;
  session: NetworkSession;
  /** The version that runs. */
  version: string;
  /** For the whole feed, and for each next part of an installer. */
  timeoutMs: number;
  maxInstallerBytes: number;
  onLogin: NetRequest['onLogin'];
}

const FEED_NAME = 'latest.json';
const MAX_FEED_BYTES = 64 * 1024;

/** Finds newer versions of the program in a feed, and fetches their installers. */
export class UpdateClient {
  constructor(private readonly options: UpdateClientOptions) {}

  /** The newest version, if it is newer than the one that runs. */
  async check(): Promise<UpdateFeed | undefined> {
    const text = await this.withPatience(async (signal) => {
      const response = await this.get(FEED_NAME, signal);
      let text = '';
      for await (const chunk of response.setEncoding('utf8')) {
        text += chunk;
        if (text.length > MAX_FEED_BYTES) throw new NetError('ERR_INVALID_RESPONSE');
      }
      return text;
    });
    const feed = parseFeed(text);
    return gt(feed.version, this.options.version) ? feed : undefined;
  }

  /** Gives the path of the installer. Nothing stays of a file that isn't the one that the feed describes. */
  download(feed: UpdateFeed): Promise<string> {
    return this.withPatience((signal, goOn) => this.save(feed, signal, goOn));
  }

  private async save({ file, sha512 }: UpdateFeed, signal: AbortSignal, onPart: () => void): Promise<string> {
    const { folder, maxInstallerBytes } = this.options;
    const response = await this.get(file, signal);
    // Earlier installers are of no use any more.
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, file);
    const target = createWriteStream(path, { mode: 0o600, flags: 'wx' });
    try {
      const hash = createHash('sha512');
      let size = 0;
      const digest = new Transform({
        transform(chunk, _, done) {
          onPart();
          hash.update(chunk);
          size += chunk.length;
          done(size > maxInstallerBytes ? new Error('The installer is too long') : null, chunk);
        },
      });
      await pipeline(response, digest, target);
      if (hash.digest('hex') !== sha512) {
        if (isPage(response)) throw new NetError('ERR_INVALID_RESPONSE');
        throw new Error('The installer is not the one that the feed describes');
      }
      return path;
    } catch (error) {
      // A file that is only just coming into being would stay.
      if (!target.closed) await new Promise<void>((done) => target.once('close', done));
      rmSync(path, { force: true });
      throw error;
    }
  }

  /** A lost connection says nothing of itself, and whoever waits for the update would wait for ever. */
  private async withPatience<T>(work: (signal: AbortSignal, goOn: () => void) => Promise<T>): Promise<T> {
    const control = new AbortController();
    const timer = setTimeout(() => control.abort(), this.options.timeoutMs);
    try {
      return await work(control.signal, () => void timer.refresh());
    } catch (error) {
      if (control.signal.aborted) throw new NetError('ERR_TIMED_OUT', { cause: error });
      const isCutOff = (error as NodeJS.ErrnoException).code === 'ECONNRESET';
      throw isCutOff ? new NetError('ERR_CONNECTION_RESET', { cause: error }) : error;
    } finally {
      clearTimeout(timer);
    }
  }

  private async get(name: string, signal: AbortSignal): Promise<IncomingMessage> {
    const { address, session, onLogin } = this.options;
    if (!URL.canParse(address)) throw new Error('The settings name no update server');
    const url = `${address.replace(/\/+$/, '')}/${name}`;
    const response = await session.request({ url, signal, onLogin });
    if (response.statusCode === 200) return response;
    response.destroy();
    throw new Error(`The update server answered with status ${response.statusCode}`);
  }
}

function parseFeed(text: string): UpdateFeed {
  const feed = parseJson(text);
  const { version, file, sha512 } = isRecord(feed) ? feed : {};
  if (typeof version !== 'string' || !valid(version)) throw new Error('The update feed names no version');
  // It becomes part of a path.
  if (typeof file !== 'string' || !/^\w[\w.-]*$/.test(file)) throw new Error('The update feed names no file');
  if (typeof sha512 !== 'string' || !/^[0-9a-f]{128}$/i.test(sha512)) {
    throw new Error('The update feed names no digest');
  }
  return { version, file, sha512: sha512.toLowerCase() };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new NetError('ERR_INVALID_RESPONSE', { cause: error });
  }
}
