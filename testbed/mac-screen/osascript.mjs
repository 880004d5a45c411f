import { connect } from 'node:net';
import { createInterface } from 'node:readline';
import { createSystem } from './app-kit.mjs';
import { Bridge, MainLoop } from './objective-c.mjs';

/** Plays `osascript -l JavaScript -e TEXT ARGUMENTS…` of macOS, with a screen that a test looks at from outside. */

const [option, language, form, text, ...args] = process.argv.slice(2);
if (option !== '-l' || language !== 'JavaScript' || form !== '-e')
  throw new Error('Unknown way to call osascript');

const { classes, values, person, receive } = createSystem((bytes) => process.stdout.write(bytes));
try {
  console.log(new Bridge(classes, values).run(text, args));
} catch (error) {
  if (!(error instanceof MainLoop)) throw error;
}
process.stdin.on('data', receive).on('end', () => receive(undefined));

const outside = connect(process.env.MAC_SCREEN).unref();
outside.on('error', () => undefined);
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
