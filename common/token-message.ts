/** What the token manager tells the windows. On each of these they read their tokens anew. */
export type TokenMessage =
  | { type: 'Token'; event: 'Update'; tokens: [] }
  | { type: 'Token'; event: 'RemovableTokens' | 'LoginSessions'; message: string; tokens: TokenEvent[] };

export interface TokenEvent {
  tokenLabel: string;
  event: 'inserted' | 'removed' | 'update';
}
