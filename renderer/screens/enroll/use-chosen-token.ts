import { useState } from 'react';
import type { TokenDto } from '../../foundation/records/token-dto';

/**
 * The token that the user has chosen, or the only one there was to choose. Once it is pulled out there is none: what lies
 * in its place, or is left, may not be what he wants. Nor may a token that comes into a window which a page has opened: the
 * page was free to do so only because no key could go.
 */
export function useChosenToken(
  allowed: readonly TokenDto[],
  isOpenedByPage: boolean,
): [token: TokenDto | undefined, choose: (tokenId: string) => void] {
  /** Nothing while there is none to choose. */
  const [chosen, setChosen] = useState<TokenDto | 'undecided' | undefined>(() =>
    isOpenedByPage && allowed.length === 0 ? 'undecided' : undefined,
  );
  const [first, ...others] = allowed;
  if (!chosen && first) setChosen(others.length === 0 ? first : 'undecided');
  // Anew each time: a login changes the tokens, but not the choice.
  const token = chosen === 'undecided' ? undefined : chosen?.findIn(allowed);
  return [token, (tokenId) => setChosen(allowed.find(({ id }) => id === tokenId) ?? 'undecided')];
}
