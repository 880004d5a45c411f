/** Loaded before a program, lets it take this machine for a Mac. Native libraries have to be this machine's own. */
import childProcess from 'node:child_process';
import { syncBuiltinESMExports } from 'node:module';
import { basename } from 'node:path';
import 'koffi';

Object.defineProperty(process, 'platform', { value: 'darwin' });

// What macOS keeps in its own folders is on PATH here.
childProcess.execFile = new Proxy(childProcess.execFile, {
  apply: (execFile, _this, [program, ...rest]) =>
    execFile(program.startsWith('/System/') ? basename(program) : program, ...rest),
});
syncBuiltinESMExports();
