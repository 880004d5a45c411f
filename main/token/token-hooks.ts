import type { TokenMessage } from '../../common/token-message';

/**
 * What others do for the tokens and their manager. Each of them takes its place here when it starts: they all
 * stand on the tokens, which therefore can't import them.
 */
export const tokenHooks = {
  /** The certificate registry reads the token's certificates anew. */
  reloadCertificates: async (_tokenHash: string): Promise<void> => {},
  /** The certificate registry forgets the token's certificates. */
  dropCertificates: (_tokenHash: string): void => {},
  /** The certificate service takes notice of a token that was initialised. */
  updateCertificateService: async (): Promise<void> => {},
  /** The certificate service reads the certificates of all tokens anew. */
  refreshCertificateService: async (): Promise<void> => {},
  /** Tries the renewals again that wait for a token. No part of the program renews certificates so far. */
  renewPending: async (): Promise<void> => {},
  /** The token manager tells the windows that tokens changed. */
  sendUpdate: (): void => {},
  /** The shell passes a message of the token manager to every open window. */
  sendToWindows: async (_message: TokenMessage): Promise<void> => {},
  isDashboardOpen: (): boolean => false,
};
