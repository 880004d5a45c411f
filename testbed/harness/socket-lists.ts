import { readFileSync } from 'node:fs';

/** What the tools of other systems print about the sockets of this machine. */

interface Socket {
  near: string;
  far: string;
  state: string | undefined;
  user: number;
}

const STATES: Record<string, string> = { '0A': 'Listen', '01': 'Established' };

function listSockets(): Socket[] {
  const lines = ['tcp', 'tcp6'].flatMap((name) => {
    try {
      return readFileSync(`/proc/net/${name}`, 'utf8').trim().split('\n').slice(1);
    } catch {
      // This machine has no IPv6.
      return [];
    }
  });
  return lines.map((line) => {
    const [, near = '', far = '', state = '', , , , user] = line.trim().split(/\s+/);
    return { near: toEnd(near), far: toEnd(far), state: STATES[state], user: Number(user) };
  });
}

/** An address, a blank and a port. */
function toEnd(text: string): string {
  const [address = '', port = ''] = text.split(':');
  const bytes = (address.match(/../g) ?? []).map((byte) => Number.parseInt(byte, 16));
  const name = bytes.length === 4 ? bytes.reverse().join('.') : address.endsWith('01000000') ? '::1' : '::';
  return `${name} ${Number.parseInt(port, 16)}`;
}

/** PowerShell's `Get-NetTCPConnection`, as the program asks it. It shows the sockets of all users. */
export function getNetTcpConnection(
  script: string,
  findProcess: (user: number, state: string) => number,
): string {
  const [, wanted = ''] = /-State (\w+)/.exec(script) ?? [];
  const [, side, ports = ''] = /-(Local|Remote)Port ([\d,]+)/.exec(script) ?? [];
  const found = listSockets().filter(({ near, far, state }) => {
    const port = (side === 'Local' ? near : far).split(' ')[1]!;
    return state === wanted && /^(127\.0\.0\.1|::1) /.test(near) && ports.split(',').includes(port);
  });
  return found
    .map(({ near, far, user }) => `${near} ${far} ${wanted} ${findProcess(user, wanted)}`)
    .join('\r\n');
}

/** The `lsof` of macOS, as the program asks it. It shows a user only his own sockets. */
export function lsof(command: string, user: number): string {
  if (!command.startsWith('lsof -l -n -P +c0 -i TCP:')) throw new Error(`Not played: ${command}`);
  const ports = /TCP:([\d,]+)/.exec(command)![1]!.split(',');
  const toName = (end: string) => end.replace(/^(.*:.*) /, '[$1] ').replace(' ', ':');
  const own = listSockets().filter(
    (socket) =>
      socket.user === user && [socket.near, socket.far].some((end) => ports.includes(end.split(' ')[1]!)),
  );
  return own
    .map(({ near, far, state }) => {
      const ends = state === 'Listen' ? toName(near) : `${toName(near)}->${toName(far)}`;
      return `node ${user} ${user} 21u IPv4 0x1 0t0 TCP ${ends} (${(state ?? 'CLOSE_WAIT').toUpperCase()})`;
    })
    .join('\n');
}
