import { spawn } from 'node:child_process';
import { fewAtATime } from '../core/few-at-a-time';
import { Logger, type LogLevel } from '../core/logger';
import type { GlckContainers, GlckItems } from '../pki/glck-containers';
import type { GLCK } from './glck';

type Codec = Pick<typeof GLCK, 'encode' | 'decode'>;

export type CodecCall = { isSillyEnabled: boolean } & {
  [Method in keyof Codec]: { method: Method; args: Parameters<Codec[Method]> };
}[keyof Codec];

/** Lines for the log, then one result or error. */
export type CodecReply<Result = unknown> =
  { log: { level: LogLevel; moduleName: string; message: string } } | { result: Result } | { error: string };

/** A file that was made to be slow must not keep a processor busy for ever. */
const READ_TIMEOUT_MS = 30_000;
const MAX_MEMORY_MB = 512;
const MOST_PROCESSES = 4;

/**
 * Reads and writes each container in a process of its own. The keys for one take seconds of all the threads that
 * a process has for such work, and whatever a damaged file does to its reader ends there.
 */
export class ContainerProcess implements GlckContainers {
  /** @param program the built `process.ts` */
  constructor(private readonly program: string) {}

  private readonly inTurn = fewAtATime(MOST_PROCESSES);

  read(datab64: string, password: string): Promise<GlckItems> {
    return this.inTurn(() => this.run('decode', [datab64, password], READ_TIMEOUT_MS));
  }

  write(items: GlckItems, password: string, encAlgo: string): Promise<string> {
    return this.inTurn(() => this.run('encode', [items, password, encAlgo]));
  }

  private run<Method extends keyof Codec>(
    method: Method,
    args: Parameters<Codec[Method]>,
    timeout?: number,
  ): Promise<Awaited<ReturnType<Codec[Method]>>> {
    return new Promise((resolve, reject) => {
      const child = spawn(process.execPath, [`--max-old-space-size=${MAX_MEMORY_MB}`, this.program], {
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
        windowsHide: true,
        timeout,
        killSignal: 'SIGKILL',
      });
      child.on('message', (reply: CodecReply<Awaited<ReturnType<Codec[Method]>>>) => {
        if ('log' in reply) writeLine(reply.log);
        else if ('error' in reply) reject(new Error(reply.error));
        else resolve(reply.result);
      });
      child.on('error', reject);
      // Comes behind all messages.
      child.on('disconnect', () => reject(new Error(`GLCK.${method}():The process ended without an answer`)));
      const { isSillyEnabled } = Logger.getLogger('GLCK');
      const call = { method, args, isSillyEnabled: isSillyEnabled() } as CodecCall;
      child.send(call);
    });
  }
}

function writeLine({ level, moduleName, message }: Extract<CodecReply, { log: object }>['log']): void {
  // Modules have no way to write at the other two levels.
  if (level !== 'http' && level !== 'verbose') Logger.getLogger(moduleName)[level](message);
}
