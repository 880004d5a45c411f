import { X509Certificate } from 'node:crypto';
import { rootCertificates } from 'node:tls';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { Windows } from './windows';

let windows: Windows;
beforeAll(async () => {
  windows = await Windows.start(() => ({ code: 1 }));
});
afterAll(() => windows?.stop());

it('reads the authorities that Windows trusts', async () => {
  const run = windows.run([
    'C:\\Program Files\\nodejs\\node.exe',
    await windows.buildScript('authorities-script'),
  ]);
  expect(await run.exit).toBe(0);
  const names = (JSON.parse(run.output()) as string[]).map((pem) => new X509Certificate(pem).fingerprint256);
  // Wine takes those of this machine, which has most of the usual ones.
  const usual = rootCertificates.map((pem) => new X509Certificate(pem).fingerprint256);
  expect(usual.filter((name) => names.includes(name)).length).toBeGreaterThan(50);
});
