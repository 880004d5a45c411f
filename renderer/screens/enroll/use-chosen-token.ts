import { useState } from 'react';
import type { TokenDto } from '../../foundation/records/token-dto';

/**
 * The token that the user has chosen, or the only one there was to choose. Once it is pulled out there is none: what lies
 * in its place, or is left, may not be what he wants.
 */
export function useChosenToken(
  allowed: readonly TokenDto[],
): [token: TokenDto | undefined, choose: (tokenId: string) => void] {
  /** "undecided" when there were several from the start, also once one alone is left. */
  const [chosen, setChosen] = useState<TokenDto | 'undecided'>();
  const [first, ...others] = allowed;
  if (!chosen && first) setChosen(others.length === 0 ? first : 'undecided');
  // Anew each time: a login changes the tokens, but not the choice.
  const token = chosen === 'undecided' ? undefined : chosen?.findIn(allowed);
  return [token, (tokenId) => setChosen(allowed.find(({ id }) => id === tokenId) ?? 'undecided')];
}
