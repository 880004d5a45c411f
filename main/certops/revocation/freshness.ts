/** How far the clocks of computers may differ. */
const CLOCK_TOLERANCE_MS = 5 * 60_000;

export interface Validity {
  thisUpdate: Date;
  nextUpdate?: Date;
}

/** Whether a statement about revocation holds now. An outdated one is true, but may leave out the revocation. */
export function isCurrent({ thisUpdate, nextUpdate }: Validity): boolean {
  const now = Date.now();
  return (
    thisUpdate.getTime() <= now + CLOCK_TOLERANCE_MS &&
    (!nextUpdate || nextUpdate.getTime() >= now - CLOCK_TOLERANCE_MS)
  );
}
