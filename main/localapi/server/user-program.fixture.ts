import { basename } from 'node:path';
import { createInterface } from 'node:readline';
import { getNetTcpConnection, lsof } from '../../../testbed/harness/socket-lists';
import { listTasks } from '../../../testbed/windows/task-list';
import { Logger } from '../../core/logger';
import { ShellExec } from '../../core/shell-exec';
import { connectProgram } from '../program';
import { APIService } from './api-service';

/**
 * The local API of one user, and nothing else of the program. Its version is the user's id. `NAMES` says how Windows
 * calls the users, by their ids.
 */

const userId = Number(process.argv[2]);
const names: Record<string, string> = JSON.parse(process.env.NAMES ?? '{}');

/** Each user has one process, whose id is his own. */
const tasks = Object.entries(names).map(([id, name]) => ({
  pid: Number(id),
  program: basename(process.execPath),
  user: `DESK\\${name}`,
  title: 'A "quoted" page',
}));

Object.assign(process.env, { USERDOMAIN: 'DESK', USERNAME: names[userId] });
ShellExec.getInstance().runCmd = async (command) => {
  const stdout =
    typeof command !== 'string'
      ? listTasks(command.slice(1), tasks)
      : command.startsWith('lsof')
        ? lsof(command, userId)
        : getNetTcpConnection(command, (user) => user);
  return { success: true, error: '', stdout };
};

Logger.getInstance().setTarget({ level: 'warn', write: (_level, _name, line) => console.log(line) });
const nothing = { reloadDashboard: async () => {}, askUser: async () => false };
connectProgram({ version: String(userId), activated: true, ...nothing });
const service = APIService.getInstance();
process.setgid?.(userId);
process.setuid?.(userId);
await service.start();
console.log(`Port ${service.port}`);

for await (const line of createInterface(process.stdin)) {
  await (line === 'stop' ? service.stop() : service.start());
  console.log(`Done ${line}`);
}
