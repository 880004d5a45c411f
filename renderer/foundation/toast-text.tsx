import { Misc } from './misc';
import type { Toast } from './toast-context';

/**
 * Tells people who listen what the toast says. It is there without one too: screen readers speak only of what changes
 * in a place that they know.
 */
export function ToastText({ toast }: { toast?: Toast }) {
  const text = toast && [toast.title, Misc.getErrMsg(toast.message)].filter(Boolean).join(': ');
  const isError = toast?.type === 'Error';
  return (
    <div className="kit-visually-hidden">
      <div role="status">{!isError && text}</div>
      <div role="alert">{isError && text}</div>
    </div>
  );
}
