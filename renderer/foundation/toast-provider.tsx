import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import { PageLevelBanner } from '../kit';
import { untilDialogsClose } from './history';
import { Misc } from './misc';
import { ShownToastContext, type Toast, ToastContext, type ToastType } from './toast-context';
import { ToastText } from './toast-text';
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
      <PageToastText toast={toast} />
      <ShownToastContext value={toast}>{children}</ShownToastContext>
      {toast && !toast.isUnseen && <ToastView {...toast} onClose={close} />}
    </ToastContext>
  );
}

/** An open dialog tells of the toast itself: on a Mac nobody hears what lies outside of it. */
function PageToastText({ toast }: { toast?: Toast }) {
  const [heard, setHeard] = useState<Toast>();
  useEffect(() => {
    let isShown = true;
    void untilDialogsClose().then(() => isShown && setHeard(toast));
    return () => {
      isShown = false;
    };
  }, [toast]);
  return <ToastText toast={heard === toast ? toast : undefined} />;
}

function ToastView({ type = 'Info', title, message, onClose }: Toast & { onClose(): void }) {
  const text = Misc.getErrMsg(message);
  return (
    <div className="toast">
      <PageLevelBanner
        bannerType={type.toLowerCase() as Lowercase<ToastType>}
        title={title || text}
        description={title && text}
        isSilent
        showDismissIcon
        onDismiss={onClose}
      />
    </div>
  );
}
