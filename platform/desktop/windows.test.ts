import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { build } from 'vite';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { createDesktop } from './create';
import { type Machine, startMachine } from './fixture/machine';
import type { Desktop, DesktopWindow, WindowOptions } from './types';

const root = join(import.meta.dirname, '../..');
const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };

let machine: Machine;
let desktop: Desktop;
let client: Browser | undefined;

beforeAll(async () => {
  machine = await startMachine();
  const bridgeFolder = join(machine.home, 'bridge');
  await build({
    configFile: join(root, 'bridge/vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: bridgeFolder },
  });
  desktop = createDesktop({
    name: 'Test program',
    home: join(machine.home, 'application'),
    pages: join(import.meta.dirname, 'fixture'),
    bridgeScript: join(bridgeFolder, 'bridge.js'),
    log,
    devTools: true,
    assumeOnline: true,
  });
  expect(await desktop.requestSingleInstanceLock()).toBe(true);
});

afterAll(async () => {
  machine?.stop();
});

async function open(options: Partial<WindowOptions> = {}, query?: Record<string, string>) {
  const window = desktop.openWindow({ title: 'Test window', width: 700, height: 500, ...options });
  await window.load(query);
  return window;
}

/** The page of a window, reached from outside as a person's hands and eyes would. */
async function pageOf(window: DesktopWindow): Promise<Page> {
  if (!client?.connected) {
    const portFile = join(machine.home, 'application/browser/DevToolsActivePort');
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    client = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
  }
  const page = (await client.pages()).find((candidate) => candidate.url() === window.address);
  return page!;
}

describe('a window', () => {
  it('tt', async () => {
    const window = await open({}, { target: 'x' });
    console.log(window.address, log.error.mock.calls, log.warn.mock.calls);
    const page = await pageOf(window);
    console.log(await page.evaluate(() => [document.title, document.body.innerText, outerWidth, outerHeight, innerWidth, innerHeight, navigator.onLine, Object.keys(ipc)]));
    window.close();
    await new Promise(r=>setTimeout(r,1000));
    console.log(log.debug.mock.calls);
  });
});
