import { Logger } from '../../core/logger';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { TokenKind } from './token-kind';

const log = Logger.getLogger('HVANVToken');

/** A token of the cloud key service. The service's own tool answers the questions about the service. */
export class HVANVToken extends TokenKind {
  version(): Promise<CmdResponse> {
    return run('version', 'anvctl -v');
  }

  healthCheck(): Promise<CmdResponse> {
    return run('healthCheck', 'anvctl healthcheck');
  }

  accounts(): Promise<CmdResponse> {
    return run('accounts', 'anvctl user accounts ls');
  }

  logs(): Promise<CmdResponse> {
    return run('logs', 'anvctl logs ls');
  }
}

async function run(name: string, command: string): Promise<CmdResponse> {
  log.debug(`${name}():ENTER`);
  const response = await ShellExec.getInstance().runCmd(command);
  log.debug(`${name}():LEAVE`);
  return response;
}
