/** What others do when a token changes. Each of them takes its place here when it starts. */
export const tokenHooks = {
  /** The certificate registry reads the token's certificates anew. */
  reloadCertificates: async (_tokenHash: string): Promise<void> => {},
  /** The token manager tells the windows that tokens changed. */
  sendUpdate: (): void => {},
};
