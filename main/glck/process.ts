import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { CodecCall, CodecReply } from './container-process';
import { GLCK } from './glck';

/** The entry of the process that reads or writes one container. */

const reply = (message: CodecReply, done = () => {}) => process.send?.(message, done);
const answer = (message: CodecReply) => reply(message, () => process.disconnect());

process.once('message', async (call: CodecCall) => {
  Logger.getInstance().setTarget({
    level: call.isSillyEnabled ? 'silly' : 'debug',
    write(level, moduleName, message) {
      if (level !== 'silly' || call.isSillyEnabled) reply({ log: { level, moduleName, message } });
    },
  });
  try {
    const result = call.method === 'encode' ? GLCK.encode(...call.args) : GLCK.decode(...call.args);
    answer({ result: await result });
  } catch (error) {
    answer({ error: Misc.getErrMsg(error) });
  }
});

// Nobody waits for the answer once the program has ended.
process.once('disconnect', () => process.exit());
