import { lookup } from 'node:dns/promises';
import { networkInterfaces } from 'node:os';

/** True when an interface other than the loopback has an address. */
export function isOnline(): boolean {
  return Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some((address) => !address.internal),
  );
}

/** All addresses that the operating system's resolver gives for a host. */
export async function resolveHost(host: string): Promise<string[]> {
  return (await lookup(host, { all: true })).map(({ address }) => address);
}
