import { execFile } from 'node:child_process';
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';

/** A user's session on a Mac: the system starts login items there, and hands addresses and files to applications. */
export interface MacSession {
  /**
   * Opens an address, a file, or an application by its path. Resolves once what macOS has started for it has ended, and
   * fails where nobody gets it.
   */
  open(item: string): Promise<void>;
  /** Ends the login items. */
  stop(): Promise<void>;
}

const TOOLS = ['osacompile', 'plutil', 'codesign', 'launchctl', 'lsregister'];
/** No Mac brings it. */
const NODE = /^(node|nodejs|npm|npx|corepack)$/;

/** Puts the system's tools into the folder, which belongs on PATH. */
export function startMacSession(programs: string): MacSession {
  const system = join(programs, 'system');
  mkdirSync(system, { recursive: true });
  for (const name of readdirSync('/usr/bin')) {
    if (!NODE.test(name)) symlinkSync(join('/usr/bin', name), join(system, name));
  }
  const path = [programs, system].join(delimiter);
  const script = join(import.meta.dirname, 'tools.mjs');
  const write = (file: string, tool: string) =>
    writeFileSync(
      file,
      `#!/bin/sh\nMAC_PATH='${path}' exec '${process.execPath}' '${script}' ${tool} "$@"\n`,
      {
        mode: 0o755,
      },
    );
  for (const tool of TOOLS) write(join(programs, tool), tool);
  // The program's own "open" is for web pages.
  const opener = join(programs, 'open-as-macos');
  write(opener, 'open');
  const run = promisify(execFile);
  return {
    async open(item) {
      await run(opener, [item]);
    },
    async stop() {
      await run(join(programs, 'launchctl'), ['bootout', `gui/${process.getuid!()}`]);
    },
  };
}
