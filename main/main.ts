import { handOver } from '../platform/desktop/instance-lock';
import { isMessenger } from '../platform/desktop/system-entries';
import { HKW_HOME } from './core/context-utils';

// The system starts the program once more for each address, such as the answer to a sign-in. The user waits for it,
// so the instance that runs gets it before the rest has loaded.
const handover = { argv: process.argv, workingFolder: process.cwd(), data: undefined };
if (isMessenger(process.argv) && (await handOver(HKW_HOME, handover))) process.exit(0);

await import('./program');
