import { syncBuiltinESMExports } from 'node:module';
import net from 'node:net';

/** Loaded into a program, stands in for name servers that know "wpad": the variable says at which port it is here. */
const { connect } = net;
net.connect = (options, ...rest) => {
  const port = options.host === 'wpad' && process.env.ANNOUNCED_SCRIPT_PORT;
  return connect(port ? { ...options, host: '127.0.0.1', port } : options, ...rest);
};
syncBuiltinESMExports();
