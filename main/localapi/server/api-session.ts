import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Request, Response } from 'express';
import { type AnyReply, COMMAND_PATH } from '../../../common/commands';
import { isRecord } from '../../../common/is-record';
import { type Caller, runFor } from '../../core/caller';
import { Lock } from '../../core/lock';
import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { TokenManager } from '../../token/token-manager';
import { APIHandler } from '../api-handler';
import { program } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { askingFirst } from './ask-first';
import { agreeOnKeys, createNonce, type SessionKeys } from './handshake';
import { goneSignal } from './http-server';
import { sparingLastTry } from './last-try';
import { requestContextOf } from './request-context';
import { open, seal } from './sealed-payload';

const log = Logger.getLogger('APISession');

const LIFETIME_MS = 300_000;

const INITIALIZE = `${COMMAND_PATH}initialize`;

/** These learn who asks. The first one also without any other parameter. */
const LIST = `${COMMAND_PATH}certificate`;
const COMMANDS_WITH_CONTEXT = [LIST, `${COMMAND_PATH}postscript`, `${COMMAND_PATH}postactions`];

export enum SessionStatus {
  NEW,
  HANDSHAKE_DONE,
  INITIALIZED,
  FINAL,
}

/** One client's encrypted session. Use doesn't make it last longer. */
export class APISession {
  readonly id: string = randomUUID();
  status = SessionStatus.NEW;
  readonly createdAt = Date.now();
  readonly expiredAt = this.createdAt + LIFETIME_MS;
  private keys: SessionKeys | undefined;
  /** Its commands run one by one, under the session's `id`. */
  private readonly lock = new Lock();

  isExpired(): boolean {
    return Date.now() > this.expiredAt;
  }

  /** A failed one is answered too, with an empty payload. */
  handshake(req: Request, res: Response): void {
    const nonce = createNonce();
    const failure = { id: '', path: '', nonce: nonce.toString('base64'), algorithm: '', sessionId: this.id };
    const body: unknown = req.body;
    try {
      if (!isRecord(body)) throw new Error('There is no body');
      const { payload, ...keys } = agreeOnKeys(body, this.id, nonce);
      this.keys = keys;
      this.status = SessionStatus.HANDSHAKE_DONE;
      sendText(res, { ...failure, id: body.id, path: body.path, algorithm: 'AES256-GCM', payload });
    } catch (error) {
      log.error(`handshake():Caught Exception=${Misc.getErrMsg(error)}`);
      sendText(res, { ...failure, payload: '' });
    }
  }

  /** Runs one command and answers it. Throws before any answer when it can't be read, or its command throws. */
  async process(req: Request, res: Response): Promise<void> {
    const start = performance.now();
    const fault = this.findFault(req.body);
    if (fault !== undefined) return sendText(res, { success: false, error: fault, payload: '' });

    const message = this.decrypt(req.body);
    if (!message) throw new Error(t('error.api.invalid-payload'));
    const command = typeof message.command === 'string' ? message.command : '';
    const parameter = withContext(command, message.parameter, req);
    const result = await runFor(callerOf(req, res), () => this.run(command, parameter));
    sendText(
      res,
      result
        ? { success: result.success, error: result.error, payload: await this.toEnvelope(result) }
        : { success: false, error: t('error.api.response-encrypt-failed'), payload: '' },
    );
    extendLoginSessions();

    const elapsed = Math.round(performance.now() - start);
    const name = toLogText(command.slice(0, 100));
    log.info(`process():${name}: elapsed = ${elapsed}(ms) success = ${result?.success ?? false}`);
    if (result?.error) log.error(`process():${name} failed: ${toLogText(result)}`);
  }

  /** Ends the session: it takes no more requests. */
  finalize(): void {
    this.status = SessionStatus.FINAL;
  }

  private findFault(body: unknown): string | undefined {
    if (!isRecord(body)) return '';
    const isOpen = this.status === SessionStatus.HANDSHAKE_DONE || this.status === SessionStatus.INITIALIZED;
    if (!isOpen) return t('error.api.invalid-session-status');
    return this.isExpired() ? t('error.api.session-expired') : undefined;
  }

  private async run(command: string, parameter: unknown): Promise<AnyReply | undefined> {
    if (this.status === SessionStatus.INITIALIZED) {
      const run = () => APIHandler.getInstance().handle(command, parameter);
      // Nobody else's PIN waits for the user's answer.
      const tryPins = () => sparingLastTry(command, parameter, run);
      return this.lock.acquire(this.id, () => askingFirst(command, parameter, tryPins));
    }
    if (command !== INITIALIZE) return undefined;
    this.status = SessionStatus.INITIALIZED;
    const members = { sessionId: this.id, clientVersion: program.version };
    return { success: true, command, error: '', ...members };
  }

  private decrypt({ nonce, payload }: Record<string, unknown>): Record<string, unknown> | undefined {
    try {
      const message = open(
        this.keys!.clientDecryptKey,
        Misc.base64ToUint8Array(String(nonce)),
        String(payload),
      );
      return isRecord(message) ? message : undefined;
    } catch (error) {
      log.error(`decrypt():Caught Exception=${Misc.getErrMsg(error)}`);
      return undefined;
    }
  }

  /** A reply can have megabytes: others have their turn between the steps. */
  private async toEnvelope(result: AnyReply): Promise<string> {
    const nonce = createNonce();
    const text = JSON.stringify(result);
    await nextTurn();
    const payload = seal(this.keys!.serverEncryptKey, nonce, text);
    await nextTurn();
    return JSON.stringify({
      id: randomUUID(),
      nonce: nonce.toString('base64'),
      created: new Date().toISOString(),
      algorithm: 'UNKNOWN',
      payload,
    });
  }
}

export function sendText(res: Response, reply: object): void {
  res.json(JSON.stringify(reply));
}

/** The headers are the browser's or, past the shared port, what the other program says that they are. */
function callerOf({ headers, socket }: Request, res: Response): Caller {
  const isForwarded = socket.localPort !== APIDispatcher.getInstance().port;
  const places = TokenManager.getInstance().getPlaces();
  // The system's token extension signs for the user's own programs. A page can't send its name: browsers ask whether it may.
  const isSystem = requestContextOf(headers).requestor === 'system';
  const origin = isSystem ? undefined : headers.origin;
  return { kind: 'client', origin, isForwarded, gone: goneSignal(res), places };
}

function withContext(command: string, parameter: unknown, req: Request): unknown {
  const given = parameter ?? (command === LIST ? {} : undefined);
  if (!COMMANDS_WITH_CONTEXT.includes(command) || !isRecord(given)) return parameter;
  const options = isRecord(given.options) ? given.options : {};
  return { ...given, options: { ...options, requestContext: requestContextOf(req.headers) } };
}

let isExtending = false;

/** Whoever uses the tokens stays logged in. One call that waits for the tokens counts for all requests till then. */
function extendLoginSessions(): void {
  if (isExtending) return;
  isExtending = true;
  TokenManager.getInstance()
    .extendLoginSessions()
    .catch((error) => log.error(`extendLoginSessions():${Misc.getErrMsg(error)}`))
    .finally(() => {
      isExtending = false;
    });
}
