import { openConnection } from './connection';
import { readClientKey } from './device-key';
import { exchange } from './exchange';
import { type Options, parseOptions } from './options';

/**
 * Makes one HTTPS request, as the owner of a key in the software key store if the command line names one. Prints
 * {status, body} for every answer of the server. Without an answer it ends with code 1 and says why.
 */
async function run(options: Options): Promise<void> {
  const { host, timeoutMs, isVerbose } = options;
  setTimeout(() => fail(`${host} has not answered within ${timeoutMs / 1000} s`), timeoutMs);
  const key = options.key && readClientKey(options.key);
  const connection = await openConnection(options, key).catch((error) => {
    throw new Error(`Cannot connect to ${host}: ${error.message}`);
  });
  if (isVerbose) {
    const { subject, issuer } = connection.getPeerCertificate();
    const protocol = `${connection.getProtocol()}, ${connection.getCipher().name}`;
    process.stderr.write(`${protocol}, ${JSON.stringify({ subject, issuer })}\n`);
  }
  const answer = await exchange(options, connection).catch((error) => {
    throw new Error(`${host} has not answered: ${error.message}`);
  });
  end(0, process.stdout, JSON.stringify(answer));
}

function fail(reason: string): void {
  end(1, process.stderr, `${reason}\n`);
}

/** Waits for no connection that the other side keeps open. */
function end(code: number, stream: NodeJS.WriteStream, text: string): void {
  stream.write(text, () => process.exit(code));
}

(async () => run(parseOptions(process.argv.slice(2))))().catch((error) => fail(error.message));
