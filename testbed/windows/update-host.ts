import { appendFileSync } from 'node:fs';
import { installAfterEnd } from '../../platform/updates/install';

/** Runs on Windows: has an installer run after its end, and tells each time that it starts. */

const [, script = ''] = process.argv;
appendFileSync(`${script}.txt`, 'started\n');
if (!process.env['HKW_UPDATE_PID']) await installAfterEnd('C:\\users\\Public\\new version.msi', true);
