import { expect, it } from 'vitest';
import { currentCaller, runFor } from './caller';
import { Lock } from './lock';

it('runs what had to wait on behalf of whoever asked for it', async () => {
  const lock = new Lock();
  const ask = (origin: string) =>
    runFor({ kind: 'client', origin }, () => lock.acquire('key', async () => currentCaller().origin));
  expect(await Promise.all([ask('https://first.example'), ask('https://second.example')])).toEqual([
    'https://first.example',
    'https://second.example',
  ]);
});
