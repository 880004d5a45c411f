import { isOnline } from '../../platform/network/host-network';
import { NetError, toNetError } from '../../platform/network/net-error';
import { WaitLimit } from '../../platform/network/wait-limit';
import { openConnection } from './connection';
import { type ClientKey, readClientKey } from './device-key';
import { type Answer, exchange } from './exchange';
import type { Options } from './options';

/**
 * One HTTPS request, as the owner of a key in the software key store if the options name one. Every answer of the server
 * counts; without one it throws the reason.
 */
export async function request(options: Options): Promise<Answer> {
  const key = options.key && readClientKey(options.key);
  const limit = new WaitLimit(options.timeoutSec);
  const late = new Promise<never>((_, reject) => {
    const cause = `nothing has come for ${options.timeoutSec} s`;
    limit.signal.addEventListener('abort', () => reject(new NetError('ERR_TIMED_OUT', { cause })));
  });
  try {
    return await Promise.race([call(options, key, limit), late]);
  } catch (reason) {
    // The caller knows the error by its name, and writes the rest into the log.
    const { message, cause } =
      key && isAlert(reason)
        ? new NetError('ERR_BAD_SSL_CLIENT_AUTH_CERT', { cause: reason })
        : toNetError(reason, isOnline);
    const words = cause instanceof Error ? cause.message : cause;
    throw new Error(`${options.host} has not answered${words ? `: ${words}` : ''} (${message})`);
  } finally {
    limit.end();
  }
}

/** So a server ends the connection when it doesn't take the client's certificate. With TLS 1.3 the handshake is over then. */
const isAlert = (reason: unknown) => /_ALERT_/.test((reason as NodeJS.ErrnoException).code ?? '');

async function call(options: Options, key: ClientKey | undefined, limit: WaitLimit): Promise<Answer> {
  const connection = await openConnection(options, key);
  if (options.isVerbose) {
    const { subject, issuer } = connection.getPeerCertificate();
    const protocol = `${connection.getProtocol()}, ${connection.getCipher().name}`;
    process.stderr.write(`${protocol}, ${JSON.stringify({ subject, issuer })}\n`);
  }
  return exchange(options, connection, limit);
}
