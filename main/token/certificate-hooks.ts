/**
 * What others know of the certificates on tokens, and do about them. Whoever does takes its place here at
 * start. No part of the program does so far, and these defaults hold.
 */
export const certificateHooks = {
  /** The web service's records of issued certificates. From the cache alone: a listing waits for no network. */
  getIssuedCerts: async (): Promise<{ thumbprintSha256: string; certProfileId: string }[]> => [],
  /** The certificate profiles, from the cache alone too. */
  getProfiles: async (): Promise<{ id: string; instructions?: unknown[] }[]> => [],
  /** Withdraws the notices about a certificate that was deleted. */
  cleanUpOnDelete: async (
    _thumbprintSha256: string,
    _spkiHash: string,
    _tokenId: string,
  ): Promise<void> => {},
};
