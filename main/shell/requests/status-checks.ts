import { currentCaller, goOn } from '../../core/caller';

/** Ends each check under way, by the id that its window has given it. */
const underWay = new Map<unknown, () => void>();

/**
 * A check ends with the dialog that shows its result, or with the window: until its servers have answered, the requests
 * of all others would wait.
 */
export async function whileWanted<T>(checkId: unknown, check: () => Promise<T>): Promise<T> {
  const control = new AbortController();
  const end = () => control.abort();
  const stopListening = currentCaller().window?.on('closed', end);
  underWay.set(checkId, end);
  try {
    return await goOn({ stop: control.signal }, check);
  } finally {
    underWay.delete(checkId);
    stopListening?.();
  }
}

export function endCheck(checkId: unknown): void {
  underWay.get(checkId)?.();
}
