const waiting: (() => void)[] = [];

/**
 * Begins one request in each round of the event loop: what the windows and the tokens have to do comes in between,
 * however many callers there are.
 */
export function beginInOwnRound(begin: () => void): void {
  waiting.push(begin);
  if (waiting.length === 1) setImmediate(beginNext);
}

function beginNext(): void {
  const begin = waiting[0];
  begin?.();
  waiting.shift();
  if (waiting.length > 0) setImmediate(beginNext);
}
