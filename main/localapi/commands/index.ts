import type { Command } from './command';

/** Every command that windows and clients of the local API can run. */
export const commands: ReadonlyMap<unknown, Command> = new Map<string, Command>([]);
