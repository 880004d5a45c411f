import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { beforeAll, expect, it } from 'vitest';
import { Logger } from '../core/logger';
import { ContainerProcess } from './container-process';

const folder = join(homedir(), 'glck');
const sample = readFileSync(join(import.meta.dirname, 'sample.glck')).toString('base64');
const PASSWORD = 'open sesame';

beforeAll(async () => {
  const configFile = join(import.meta.dirname, 'vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: folder } });
  // The program's folder is known by this file.
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }');
  symlinkSync(join(import.meta.dirname, '../../node_modules'), join(folder, 'node_modules'));
});

it('reads and writes containers, and says what went wrong', async () => {
  const lines: string[] = [];
  Logger.getInstance().setTarget({
    level: 'debug',
    write: (level, moduleName, message) => lines.push(`${level} ${moduleName}.${message}`),
  });
  const containers = new ContainerProcess(join(folder, 'process.js'));
  const items = await containers.read(sample, PASSWORD);
  const copy = await containers.write(items, 'another', 'AES-256-CBC');
  expect(await containers.read(copy, 'another')).toEqual(items);
  expect(lines).toContain('info GLCK.decode():Got Unsigned GLCK header.');
  await expect(containers.read(copy, PASSWORD)).rejects.toThrow(/decoding private key failed/);
});

it('reports a process that ends early', async () => {
  const program = join(folder, 'broken.js');
  writeFileSync(program, 'process.exit(3)');
  await expect(new ContainerProcess(program).read(sample, PASSWORD)).rejects.toThrow(
    /without an answer|EPIPE/,
  );
});
