import { openConnection } from './connection';
import { readClientKey } from './device-key';
import { type Answer, exchange } from './exchange';
import type { Options } from './options';

/**
 * One HTTPS request, as the owner of a key in the software key store if the options name one. Every answer of the server
 * counts; without one it throws the reason.
 */
export async function request(options: Options): Promise<Answer> {
  const { host, timeoutMs } = options;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    const error = new Error(`${host} has not answered within ${timeoutMs / 1000} s`);
    timer = setTimeout(reject, timeoutMs, error);
  });
  return Promise.race([call(options), late]).finally(() => clearTimeout(timer));
}

async function call(options: Options): Promise<Answer> {
  const { host, isVerbose } = options;
  const key = options.key && readClientKey(options.key);
  const connection = await openConnection(options, key).catch((error) => {
    throw new Error(`Cannot connect to ${host}: ${error.message}`);
  });
  if (isVerbose) {
    const { subject, issuer } = connection.getPeerCertificate();
    const protocol = `${connection.getProtocol()}, ${connection.getCipher().name}`;
    process.stderr.write(`${protocol}, ${JSON.stringify({ subject, issuer })}\n`);
  }
  return exchange(options, connection).catch((error) => {
    throw new Error(`${host} has not answered: ${error.message}`);
  });
}
