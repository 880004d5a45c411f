import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import { PageLevelBanner } from '../kit';
import { Misc } from './misc';
import { type Toast, ToastContext, type ToastType } from './toast-context';
import './window.css';

const DEFAULT_DELAY_MS = 10_000;

/** Shows the toasts of a window one at a time, in the order in which they came. */
export function ToastProvider({ children }: { children: ReactNode }) {
  const [queue, setQueue] = useState<Toast[]>([]);
  const [toast] = queue;
  const pushToast = useCallback(
    (next: Toast) => setQueue((waiting) => [...waiting.filter(({ isPassing }) => !isPassing), { ...next }]),
    [],
  );
  const close = useCallback(() => setQueue(([, ...rest]) => rest), []);

  useEffect(() => {
    const delay = toast?.delay ?? DEFAULT_DELAY_MS;
    if (!toast || delay <= 0) return;
    const timer = setTimeout(close, delay);
    return () => clearTimeout(timer);
  }, [toast, close]);

  const value = useMemo(() => ({ pushToast }), [pushToast]);
  return (
    <ToastContext value={value}>
      {children}
      {toast && <ToastView {...toast} onClose={close} />}
    </ToastContext>
  );
}

function ToastView({ type = 'Info', title, message, onClose }: Toast & { onClose(): void }) {
  const text = Misc.getErrMsg(message);
  return (
    <div className="toast">
      <PageLevelBanner
        bannerType={type.toLowerCase() as Lowercase<ToastType>}
        title={title || text}
        description={title && text}
        showDismissIcon
        onDismiss={onClose}
      />
    </div>
  );
}
