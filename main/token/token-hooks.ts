import type { TokenMessage } from '../../common/token-message';
import type { Certificate } from '../pki/certificate';
import type { BaseToken } from './base-token';
import type { PinPad } from './pin-pad';

/** What the tokens and their manager need of those who stand on them. */
export interface TokenHooks {
  /** Asks the user for PINs. */
  pinPad: PinPad;
  /**
   * The token manager loads the token's key store afresh, because its files have changed. This object is of no use
   * any more. Gives the tokens that the key store has now.
   */
  reloadKeyStoreOf(token: BaseToken): Promise<BaseToken[]>;
  /** The certificate registry reads the token's certificates anew. */
  reloadCertificates(tokenHash: string): Promise<void>;
  /** The certificate registry forgets the token's certificates. */
  dropCertificates(tokenHash: string): void;
  /** The certificate service reads the certificates of all tokens anew. */
  refreshCertificateService(): Promise<void>;
  /** Tries the renewals again that wait for a token. */
  renewPending(): Promise<void>;
  /** The web service's records of issued certificates. From the cache alone: a listing waits for no network. */
  getIssuedCerts(): Promise<{ thumbprintSha256: string; certProfileId: string }[]>;
  /** The certificate profiles, from the cache alone too. */
  getProfiles(): Promise<{ id: string; instructions?: unknown[] }[]>;
  /** Withdraws the notices about a certificate that was deleted. */
  cleanUpOnDelete(thumbprintSha256: string, spkiHash: string, tokenId: string): Promise<void>;
  /**
   * A reset or a restored backup has taken the place of the keys of a token, which held these certificates. `token` is what
   * it is now, if it is still there.
   */
  offerLost(
    certificates: readonly Certificate[],
    tokenHash: string,
    token: BaseToken | undefined,
  ): Promise<void>;
  /** Passes a message of the token manager to every open window. */
  sendToWindows(message: TokenMessage): Promise<void>;
  isDashboardOpen(): boolean;
  /** The version of a component that ships with the program. Empty when none is known. */
  getPackagedVersion(component: PackagedComponent): Promise<string>;
}

/** What registers a key store with the operating system: the providers on Windows, the tokens on macOS. */
export type PackagedComponent = 'hvlprovider' | 'hvltoken' | 'qreprovider' | 'qretoken';

export let tokenHooks: TokenHooks;

/** Called once at start, before the token manager starts. */
export function connectTokenHooks(hooks: TokenHooks): void {
  tokenHooks = hooks;
}
