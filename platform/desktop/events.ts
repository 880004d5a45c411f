/*
 * Keeps listeners by event name and calls them in the order they were added, handing the emitter
 * one promise for each.
 */
import type { EventMap, EventSource } from './types';

type Listener = (...args: never[]) => unknown;

export class Emitter<Events extends EventMap<Events>> implements EventSource<Events> {
  private readonly listeners = new Map<keyof Events, Listener[]>();

  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => unknown): () => void {
    // A wrapper of its own for each call: a function added twice runs twice, and each remover
    // takes away just its own entry.
    const entry: Listener = (...args) => listener(...(args as unknown as Events[Name]));
    // A new array, so an emit under way finishes with the old list.
    this.listeners.set(name, [...(this.listeners.get(name) ?? []), entry]);
    return () => {
      this.listeners.set(
        name,
        (this.listeners.get(name) ?? []).filter((other) => other !== entry),
      );
    };
  }

  /** What a listener throws keeps no other from running: it becomes a rejected promise of the result. */
  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): Promise<unknown>[] {
    return (this.listeners.get(name) ?? []).map(async (listener) =>
      listener(...(args as unknown as never[])),
    );
  }
}
