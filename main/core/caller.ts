import { AsyncLocalStorage } from 'node:async_hooks';
import type { DesktopWindow } from '../../platform/desktop/types';

/** On whose behalf the program works. */
export interface Caller {
  /**
   * "user": somebody in the program's own windows. "client": the local API, which can be any web page. "schedule":
   * nobody, it is time.
   */
  readonly kind: 'user' | 'client' | 'schedule';
  /** Of the web page that calls, as its browser states it. The user's own programs have none. */
  readonly origin?: string;
  /** Another program has passed the call on, and can have made up all of it, `origin` too. */
  readonly isForwarded?: boolean;
  /** The only key on a YubiKey that may make room for a new one, as `readPlace` tells it. Absent when any may. */
  readonly replaceable?: string;
  /** Aborted when nobody waits for the answer any more. */
  readonly gone?: AbortSignal;
  /** Aborted when even a request that is under way shall end. Only for work that changes nothing. */
  readonly stop?: AbortSignal;
  /** In which the user asks. */
  readonly window?: DesktopWindow;
  /** The tokens that lay in their places when the request came: by token id, their hashes. */
  readonly places?: ReadonlyMap<string, string>;
}

const callers = new AsyncLocalStorage<{ caller: Caller; turn: number }>();

let lastTurn = 0;

const USER: Caller = { kind: 'user' };

/** Whoever has caused the work in which this is called, also where a lock has kept it waiting. */
export const currentCaller = (): Caller => callers.getStore()?.caller ?? USER;

/** Requests count up as they come. What nobody has announced came before all others. */
export const currentTurn = (): number => callers.getStore()?.turn ?? 0;

export const latestTurn = (): number => lastTurn;

/** For the same request, of which more is known by now. */
export function goOn<T>(more: Partial<Caller>, work: () => T): T {
  return callers.run({ caller: { ...currentCaller(), ...more }, turn: currentTurn() }, work);
}

export function runFor<T>(caller: Caller, work: () => T): T {
  return callers.run({ caller, turn: ++lastTurn }, work);
}
