import { readFileSync } from 'node:fs';
import type { SeenNotice } from '../../platform/desktop/fixture/surface-contract';
import type { Call, Outcome } from './stand-ins';

/** Whoever isn't the program itself: the client of the local API that runs outside Windows. */
const OUTSIDE = 4242;

/** Plays PowerShell, and the list of processes, as far as the program uses them. */
export class PowerShell {
  /** What the program's probe for the version is told. */
  version = '5';
  /** Whose program calls the local API. */
  clientUser = 'PC\\user';
  private readonly toasts = new Map<string, string>();

  /** The notices on the screen, the latest last. */
  get notices(): SeenNotice[] {
    return [...this.toasts.values()].map((toast) => {
      const [title = '', body = ''] = [...toast.matchAll(/<text[^>]*>([^<]*)<\/text>/g)].map((match) =>
        fromXml(match[1]!),
      );
      const button = /<action content="([^"]*)"/.exec(toast)?.[1];
      return { title, body, ...(button && { button: fromXml(button) }) };
    });
  }

  /** The address that a click on the latest notice opens, or on its button. */
  addressOf(part: 'launch' | 'arguments'): string {
    const toast = [...this.toasts.values()].at(-1) ?? '';
    return fromXml(new RegExp(`${part}="([^"]*)"`).exec(toast)?.[1] ?? '');
  }

  readonly answer = (call: Call): Outcome => {
    if (call.program === 'tasklist') return { stdout: this.describeProcess(call.args.join(' ')) };
    const script = call.args.at(-1) ?? '';
    if (script.includes('$PSVersionTable')) return { stdout: this.version };
    if (script.includes('Get-NetTCPConnection')) return { stdout: listSockets(script, call.caller) };
    if (script.includes('.Show($toast)')) {
      const { tag, toast } = JSON.parse(call.input);
      this.toasts.set(tag, toast);
    }
    if (script.includes('History.Remove(')) this.toasts.delete(JSON.parse(call.input).tag);
    const [, words] = /; echo (.*)$/.exec(script) ?? [];
    return words === undefined ? {} : { stdout: JSON.stringify(readLiterals(words)) };
  };

  private describeProcess(args: string): string {
    const pid = /PID eq (\d+)/.exec(args)?.[1];
    const user = Number(pid) === OUTSIDE ? this.clientUser : 'PC\\user';
    return `"node.exe","${pid}","Console","1","60,000 K","Running","${user}","0:00:01","N/A"\r\n`;
  }
}

/** Words in single quotes, of which PowerShell knows several: two of any of them stand for one. */
function readLiterals(text: string): string[] {
  const literals = text.matchAll(/'((?:[^'‘’‚‛]|['‘’‚‛]{2})*)'/g);
  return [...literals].map(([, literal]) => literal!.replace(/(['‘’‚‛])['‘’‚‛]/g, '$1'));
}

/** Wine's programs use the sockets of this machine. */
function listSockets(script: string, program: number): string {
  const isListening = script.includes('-State Listen');
  const ports = /-(?:Local|Remote)Port ([\d,]+)/.exec(script)![1]!.split(',').map(Number);
  const lines = ['tcp', 'tcp6'].flatMap((name) => readFileSync(`/proc/net/${name}`, 'utf8').split('\n'));
  return lines
    .flatMap((line) => {
      const [, near = '', far = '', state] = line.trim().split(/\s+/);
      const [port, farPort] = [near, far].map((end) => Number.parseInt(end.split(':')[1] ?? '', 16));
      if (isListening && state === '0A' && ports.includes(port!)) {
        return `127.0.0.1 ${port} 0.0.0.0 0 Listen ${program}`;
      }
      if (!isListening && state === '01' && ports.includes(farPort!)) {
        return `127.0.0.1 ${port} 127.0.0.1 ${farPort} Established ${OUTSIDE}`;
      }
      return [];
    })
    .join('\r\n');
}

const MARKS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
const fromXml = (text: string) => text.replace(/&(\w+);/g, (_, name) => MARKS[name]!);
