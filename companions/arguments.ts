import { json } from 'node:stream/consumers';

/**
 * The options of one of these programs. Everybody on this computer can read a command line: whoever has secrets to hand
 * over gives "--stdin" alone, and the options as a JSON list by standard input.
 */
export async function readArguments(): Promise<string[]> {
  const args = process.argv.slice(2);
  if (args[0] !== '--stdin') return args;
  try {
    return (await json(process.stdin)) as string[];
  } catch {
    // The parser's own words repeat what it has read.
    throw new Error('Standard input holds no JSON list of options');
  }
}
