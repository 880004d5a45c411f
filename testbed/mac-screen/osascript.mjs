/*
 * Runs the given script against a simulated system, handing it the remaining arguments. When the
 * script returns, its result is printed and the process ends; when it enters the main loop, the
 * process stays alive, fed by standard input and by requests from the socket.
 */
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { createInterface } from 'node:readline';
import { createSystem } from './app-kit.mjs';
import { Bridge, MainLoop } from './objective-c.mjs';

/** Plays `osascript -l JavaScript` of macOS, with a screen that a test looks at from outside. */

const [option, language, ...rest] = process.argv.slice(2);
if (option !== '-l' || language !== 'JavaScript') throw new Error('Unknown way to call osascript');
const isText = rest[0] === '-e';
const text = isText ? rest[1] : readFileSync(rest[0], 'utf8');
const args = rest.slice(isText ? 2 : 1);

const { classes, values, person, receive } = createSystem((bytes) => process.stdout.write(bytes));
try {
  console.log(new Bridge(classes, values).run(text, args));
  process.exit();
} catch (error) {
  if (!(error instanceof MainLoop)) throw error;
}
process.stdin.on('data', receive).on('end', () => receive(undefined));

const outside = connect(process.env.MAC_SCREEN);
outside.on('error', () => undefined);
// Each request gets one line back, errors included, because the other end matches answers to
// requests by order alone.
createInterface(outside).on('line', (line) => {
  const [name, details] = JSON.parse(line);
  let answer;
  try {
    answer = { value: person[name](details) ?? null };
  } catch (error) {
    answer = { error: error.message };
  }
  outside.write(`${JSON.stringify(answer)}\n`);
});
