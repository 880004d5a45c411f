import { readFileSync, writeFileSync } from 'node:fs';
import { ShellExec } from '../../main/core/shell-exec';
import { openInSystemBrowser } from '../../platform/desktop/system-browser';

/** Runs on Windows: hands the words of a file to a script that tells what arrived, on each way, and an address to the browser. */

const [, , wordsFile = '', echoScript = '', resultFile = '', address = '', batch = ''] = process.argv;
await openInSystemBrowser(address);
const args: string[] = JSON.parse(readFileSync(wordsFile, 'utf8'));
const shell = ShellExec.getInstance();
writeFileSync(
  resultFile,
  JSON.stringify({
    program: await shell.runCmd([process.execPath, echoScript], { args }),
    cmd: await shell.runCmd(`"${process.execPath}" "${echoScript}"`, { shellType: 'cmd', args }),
    batch: await shell.runScript(batch, { args: ['getErrorMsg', '3'] }),
    powershell: await shell.runCmd('echo', { shellType: 'powershell', args }),
  }),
);
