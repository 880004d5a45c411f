import { lookup } from 'node:dns/promises';

/** A laptop may be in another network by then, where the host has another address. */
const KNOWN_MS = 60_000;

/** The addresses of the hosts that were looked up lately. */
export class IpCache {
  private static readonly known = new Map<string, { address: string; until: number }>();

  static async get(host: string): Promise<string> {
    const known = IpCache.known.get(host);
    if (known && Date.now() < known.until) return known.address;
    const { address } = await lookup(host);
    IpCache.known.set(host, { address, until: Date.now() + KNOWN_MS });
    return address;
  }

  /** For a host that no longer answers where it was: the next call looks it up anew. */
  static remove(host: string): void {
    IpCache.known.delete(host);
  }
}
