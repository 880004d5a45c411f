import { useEffect, useState } from 'react';
import { Misc } from './misc';
import type { Toast } from './toast-context';

const PAUSE_MS = 100;

/** Nobody wants to hear one again because a dialog has opened or closed meanwhile. */
const told = new WeakSet<Toast>();

/**
 * Tells people who listen what the toast says. It is there without one too: screen readers speak only of what changes
 * in a place that they know.
 */
export function ToastText({ toast }: { toast?: Toast }) {
  const [heard, setHeard] = useState<Toast>();
  // The place is empty first: the same words once more would change nothing. And a dialog that closes leaves it to the page.
  useEffect(() => {
    if (!toast || told.has(toast)) return;
    const timer = setTimeout(() => {
      told.add(toast);
      setHeard(toast);
    }, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [toast]);

  const text =
    toast && heard === toast && [toast.title, Misc.getErrMsg(toast.message)].filter(Boolean).join(': ');
  const isError = toast?.type === 'Error';
  return (
    <div className="kit-visually-hidden">
      <div role="status">{!isError && text}</div>
      <div role="alert">{isError && text}</div>
    </div>
  );
}
