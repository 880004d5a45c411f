import type { Page } from 'puppeteer-core';
import { expect, vi } from 'vitest';
import type { Bridge, ReceiveCallback, ReceiveChannel } from '../../common/channels';
import type { IPCMessage, MeantCard } from '../../common/ipc-message';
import type { WindowMessages } from '../../common/window-message';
import type { WindowRequests } from '../../common/window-request';
import { type BrowserPage, openBrowserPage } from './browser-page';
import { exampleCertificates, exampleConfiguration, exampleTokens } from './example-state';

/**
 * What the scripted main process answers: members of the reply, or a function of the request's parameter that
 * gives them. A command stands under its name without "/api/v1/", any other request under its type and event,
 * such as "Config Get", or under its channel.
 */
export type Answers = Record<string, object | ((parameter: never) => object | Promise<object>)>;

export interface ScriptedRequest {
  /** As in `Answers`; also "pin", "netstat" and "close". */
  name: string;
  parameter?: unknown;
  /** The token that it is about. */
  card?: MeantCard;
}

/** Waits until the check passes. */
export const soon = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 15_000, interval: 20 });

export interface ScriptedWindow extends BrowserPage {
  /** Everything that the window asked and told, in order. */
  requests: ScriptedRequest[];
  /** May be changed while the window is open. */
  answers: Answers;
  /** Those of one name. */
  asked(name: string): ScriptedRequest[];
  /** The texts of all elements that the selector finds. */
  textsOf(selector: string): Promise<string[]>;
  /** Waits until these are their texts. */
  expectTexts(selector: string, ...texts: string[]): Promise<void>;
  /** Pushes a message on "render", as a component of the main process does. */
  tell(from: keyof WindowMessages, ...parameters: object[]): Promise<void>;
  push(channel: ReceiveChannel, ...args: unknown[]): Promise<void>;
}

export interface ScriptedWindowOptions {
  /** Path and query of the address. */
  path?: string;
  /** Laid over the answers about the example state. */
  answers?: Answers;
  /** What the window takes for its platform, such as "Win32". */
  platform?: string;
  /** Folder of `renderer/` whose `main.tsx` the window shows; the program's own unless said otherwise. */
  folder?: string;
  browserArguments?: string[];
}

const exampleAnswers: Answers = {
  'Config Get': { data: exampleConfiguration },
  'Config Update': {},
  'Notice Get': { data: [] },
  'Notice SetRead': {},
  'OpenLink Open': {},
  'TokenCommand GetTokenPinStatus': { data: { isChangePinRequired: false } },
  'TokenCommand GetTokenRegStatus': { data: 'INSTALLED_LATEST' },
  'Window FinishLoad': {},
  'Window Resize': {},
  token: { tokens: exampleTokens },
  certificate: ({ id, spkiHash }: { id?: string; spkiHash?: string } = {}) => ({
    certificates: exampleCertificates.filter(
      (certificate) => (!id || certificate.id === id) && (!spkiHash || certificate.spkiHash === spkiHash),
    ),
  }),
  userInfo: { userInfos: [] },
  postscripts: [],
};

/** Opens a window of the program in a headless browser, with a script in place of the main process. */
export async function openScriptedWindow({
  path = '/',
  answers: ownAnswers = {},
  platform = 'MacIntel',
  folder,
  browserArguments,
}: ScriptedWindowOptions = {}): Promise<ScriptedWindow> {
  const requests: ScriptedRequest[] = [];
  const answers: Answers = { ...exampleAnswers, ...ownAnswers };

  const find = async (name: string, parameter: unknown, card?: MeantCard): Promise<object | undefined> => {
    requests.push({ name, parameter, ...(card && { card }) });
    const answer = answers[name];
    return typeof answer === 'function' ? answer(parameter as never) : answer;
  };

  const runCommand = async (text: string, card?: MeantCard): Promise<object> => {
    const { command, parameter } = JSON.parse(text);
    try {
      const answer = await find(command.replace('/api/v1/', ''), parameter, card);
      if (!answer) throw new Error('Unknown Command');
      return { success: true, command, error: '', ...answer };
    } catch (error) {
      return { success: false, command, error: (error as Error).message };
    }
  };

  const invoke = async (channel: string, data: unknown): Promise<unknown> => {
    if (channel !== 'main') {
      const answer = await find(channel, data);
      if (!answer) throw new Error(`No handler registered for '${channel}'`);
      return answer;
    }
    const { parameter, card } = data as IPCMessage<keyof WindowRequests>;
    if (parameter.type === 'Command') {
      const result = JSON.stringify(await runCommand(parameter.command, card));
      return { success: true, orgMsg: data, data: { type: 'Command', success: true, error: '', result } };
    }
    const answer = await find(`${parameter.type} ${parameter.event}`, parameter, card);
    if (!answer) throw new Error('Command not yet implemented');
    return { success: true, orgMsg: data, ...answer };
  };

  const prepare = async (page: Page) => {
    await page.exposeFunction('askScript', async (text: string) => {
      const { kind, channel, data } = JSON.parse(text);
      if (kind === 'invoke') return JSON.stringify(await invoke(channel, data));
      requests.push({ name: channel, parameter: data });
      return '';
    });
    await page.evaluateOnNewDocument(installBridge, platform);
  };
  const browser = await openBrowserPage(folder, path, prepare, browserArguments);

  const push = async (...message: unknown[]) => {
    await browser.page.evaluate((text) => window.pushToWindow(text), JSON.stringify([message]));
  };
  const textsOf = (selector: string) =>
    browser.page.$$eval(selector, (elements) => elements.map((element) => element.textContent!.trim()));
  return {
    ...browser,
    requests,
    answers,
    push,
    asked: (name) => requests.filter((request) => request.name === name),
    textsOf,
    expectTexts: (selector, ...texts) => soon(async () => expect(await textsOf(selector)).toEqual(texts)),
    async tell(from, ...parameters) {
      const messages = parameters.map((parameter) => [
        'render',
        JSON.stringify({ type: 'ipc', from, parameter }),
      ]);
      await browser.page.evaluate((text) => window.pushToWindow(text), JSON.stringify(messages));
    },
  };
}

declare global {
  interface Window {
    askScript(text: string): Promise<string>;
    /** Takes the JSON text of a list of messages, each a channel and its arguments, all in one go. */
    pushToWindow(text: string): void;
  }
}

/** Runs in the page before its own scripts. */
function installBridge(platform: string): void {
  const callbacks = new Map<string, ReceiveCallback[]>();
  const listeners = (channel: string) => callbacks.get(channel) ?? [];
  const send = (channel: string, data?: unknown) =>
    void window.askScript(JSON.stringify({ kind: 'send', channel, data }));
  const ipc: Bridge = {
    send,
    async invoke(channel, data) {
      return JSON.parse(await window.askScript(JSON.stringify({ kind: 'invoke', channel, data })));
    },
    recv: (channel, callback) => void callbacks.set(channel, [...listeners(channel), callback]),
    remove: (channel, callback) =>
      void callbacks.set(
        channel,
        listeners(channel).filter((other) => other !== callback),
      ),
    removeAll: (channel) => void callbacks.delete(channel),
    netstat: (status) => send('netstat', status),
  };
  window.pushToWindow = (text) => {
    for (const [channel, ...args] of JSON.parse(text)) {
      for (const callback of listeners(channel)) callback(...args);
    }
  };
  window.close = () => send('close');
  Object.defineProperty(window, 'ipc', { value: ipc });
  Object.defineProperty(Navigator.prototype, 'platform', { get: () => platform });
}
