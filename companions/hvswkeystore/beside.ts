import { once } from 'node:events';
import { deserialize, serialize } from 'node:v8';
import { parentPort, Worker, workerData } from 'node:worker_threads';
import type { MechanismRecord } from '../../platform/cryptoki/types';
import type { Attributes } from './attributes';
import { makeKeyPair } from './objects';
import { Refusal } from './refusal';
import { prepareSign } from './signatures';
import { type Role, TokenFolder, type TokenHeader } from './token-folder';

/** What may take seconds. It goes by its arguments and the token's files alone, as another process would. */
const tasks = {
  makeKeyPair,
  sign: (mechanism: MechanismRecord, key: Attributes, data: Uint8Array) => prepareSign(mechanism, key)(data),
  unlock: (path: string, role: Role, pin: string, header: TokenHeader) =>
    new TokenFolder(path).unlock(role, pin, header),
  setPin: (path: string, role: Role, pin: string, key: Buffer, header: TokenHeader) =>
    new TokenFolder(path).setPin(role, pin, key, header),
  changePin: (path: string, role: Role, oldPin: string, newPin: string) =>
    new TokenFolder(path).changePin(role, oldPin, newPin),
  initializeAnew: (path: string, soPin: string, label: string) =>
    new TokenFolder(path).initializeAnew(soPin, label),
};
type Tasks = typeof tasks;

type Answer = { value: unknown } | { code: unknown; message: string };

/** Runs a task in a thread of its own, so that the event loop goes on. */
export async function runBeside<Name extends keyof Tasks>(
  name: Name,
  ...args: Parameters<Tasks[Name]>
): Promise<ReturnType<Tasks[Name]>> {
  const task = tasks[name] as (...args: unknown[]) => ReturnType<Tasks[Name]>;
  // A thread can load the built library, which is one file, but not its sources.
  if (!import.meta.url.endsWith('.cjs')) return task(...args);
  // `serialize` keeps buffers what they are; a message would make plain bytes of them.
  const worker = new Worker(new URL(import.meta.url), {
    workerData: { keyStoreTask: serialize([name, args]) },
  });
  const [message] = (await once(worker, 'message')) as [Uint8Array];
  const answer = deserialize(message) as Answer;
  if ('value' in answer) return answer.value as ReturnType<Tasks[Name]>;
  const { code, message: text } = answer;
  throw typeof code === 'number' ? new Refusal(code) : Object.assign(new Error(text), { code });
}

function answer([name, args]: [keyof Tasks, unknown[]]): Answer {
  try {
    return { value: (tasks[name] as (...args: unknown[]) => unknown)(...args) };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return { code, message };
  }
}

const given = (workerData as { keyStoreTask?: Uint8Array } | null)?.keyStoreTask;
if (given) parentPort!.postMessage(serialize(answer(deserialize(given))));
