import { readFileSync, writeFileSync } from 'node:fs';
import { ShellExec } from '../../main/core/shell-exec';

/** Runs on Windows: hands the words of a file to a script that writes down what arrived, once on each way. */

const [, , wordsFile = '', echoScript = '', resultFile = ''] = process.argv;
const args: string[] = JSON.parse(readFileSync(wordsFile, 'utf8'));
const shell = ShellExec.getInstance();
writeFileSync(
  resultFile,
  JSON.stringify({
    program: await shell.runCmd([process.execPath, echoScript], { args }),
    cmd: await shell.runCmd(`"${process.execPath}" "${echoScript}"`, { shellType: 'cmd', args }),
    powershell: await shell.runCmd('echo', { shellType: 'powershell', args }),
  }),
);
