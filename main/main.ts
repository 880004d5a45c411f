import { handOver } from '../platform/desktop/instance-lock';
import { isMessenger } from '../platform/desktop/system-entries';
import { HKW_HOME } from './core/context-utils';

// The system starts the program once more for each address, such as the answer to a sign-in. The user waits for it,
// so the instance that runs gets it before the rest has loaded. On Windows no second start has anything to say.
if (isMessenger(process.argv) || process.platform === 'win32') {
  const handover = { argv: process.argv, workingFolder: process.cwd(), data: undefined };
  if (await handOver(HKW_HOME, handover)) process.exit(isMessenger(process.argv) ? 0 : 1);
}

await import('./program');
