import { lookup } from 'node:dns/promises';

/** The addresses of the hosts that were looked up since the start. */
export class IpCache {
  private static readonly addresses = new Map<string, string>();

  static async get(host: string): Promise<string> {
    const known = IpCache.addresses.get(host);
    if (known) return known;
    const { address } = await lookup(host);
    IpCache.addresses.set(host, address);
    return address;
  }

  /** For a host that no longer answers where it was: the next call looks it up anew. */
  static remove(host: string): void {
    IpCache.addresses.delete(host);
  }
}
