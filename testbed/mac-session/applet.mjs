import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { handle } from './apple-script.mjs';

/** What the program of an application does that `osacompile` has made. */

const [application, event, item] = process.argv.slice(2);
const script = JSON.parse(readFileSync(join(application, 'Contents/Resources/Scripts/main.scpt'), 'utf8'));
handle(script, event, event === 'open' ? [{ file: item }] : item);
