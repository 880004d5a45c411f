import { readArguments } from '../arguments';
import { parseOptions } from './options';
import { request } from './request';

/** Makes one request. Prints {status, body} for every answer. Without an answer it ends with code 1 and says why. */
async function run(): Promise<void> {
  const answer = await request(parseOptions(await readArguments()));
  end(0, process.stdout, JSON.stringify(answer));
}

/** Waits for no connection that the other side keeps open. */
function end(code: number, stream: NodeJS.WriteStream, text: string): void {
  stream.write(text, () => process.exit(code));
}

run().catch((error) => end(1, process.stderr, `${error.message}\n`));
