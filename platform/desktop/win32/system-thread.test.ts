import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { SystemThread } from './system-thread';

vi.mock('koffi', () => ({ default: { load: () => ({ func: () => () => false }) } }));

it('refuses what is asked of it before and after its end', async () => {
  const script = join(mkdtempSync(join(homedir(), 'thread-')), 'thread.mjs');
  writeFileSync(
    script,
    "import { parentPort } from 'node:worker_threads'; parentPort.once('message', () => {});",
  );
  const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };
  const thread = new SystemThread({ script, name: 'Test program', appId: 'test', log, onEvent: vi.fn() });
  const notice = { kind: 'balloon', title: 'Title', body: 'Body' } as const;
  await expect(thread.ask(notice)).rejects.toThrow('The thread for Windows has ended');
  await expect(thread.ask(notice)).rejects.toThrow('The thread for Windows has ended');
});
