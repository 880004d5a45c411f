export interface Task {
  pid: number;
  program: string;
  /** With the domain. */
  user: string;
  /** Of its window, which can be a web page's own. */
  title?: string;
}

/** What `tasklist` prints on a German Windows, in the form that the program asks for. */
export function listTasks(args: readonly string[], tasks: readonly Task[]): string {
  const filters: ((task: Task) => boolean)[] = [];
  const flags = new Set<string>();
  for (let i = 0; i < args.length; i++) {
    const name = args[i]!.toLowerCase();
    if (name === '/fi') filters.push(toFilter(args[++i] ?? ''));
    else flags.add(name === '/fo' ? `/fo ${args[++i]}` : name);
  }
  if (!flags.delete('/fo csv') || !flags.delete('/nh')) throw new Error(`Not played: ${args.join(' ')}`);
  const isVerbose = flags.delete('/v');
  if (flags.size > 0) throw new Error(`tasklist doesn't know ${[...flags].join()}`);

  const found = tasks.filter((task) => filters.every((matches) => matches(task)));
  if (found.length === 0) {
    return 'INFORMATION: Es werden keine Aufgaben mit den angegebenen Kriterien ausgeführt.\r\n';
  }
  const print = ({ pid, program, user, title = 'Nicht zutreffend' }: Task) => {
    const fields = [program, pid, 'Console', 1, '90.112 K'];
    if (isVerbose) fields.push('Running', user, '0:00:03', title);
    return `${fields.map((field) => `"${field}"`).join()}\r\n`;
  };
  // A console's alphabet lacks most letters.
  return found
    .map(print)
    .join('')
    .replace(/[^\x20-\x7e\r\n]/g, '?');
}

function toFilter(text: string): (task: Task) => boolean {
  const [, property, value = ''] = /^(\w+) eq (.+)$/.exec(text) ?? [];
  if (property === 'PID') return ({ pid }) => String(pid) === value;
  if (property !== 'USERNAME') throw new Error(`tasklist doesn't know the filter ${text}`);
  // Without a domain it means the users of all.
  return ({ user }) => {
    const name = value.includes('\\') ? user : user.split('\\')[1]!;
    return name.toLowerCase() === value.toLowerCase();
  };
}
