import type { TFunction } from 'i18next';
import { useContext, useEffect, useEffectEvent, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { IPCClient } from './client/ipc-client';
import { IPCContext } from './ipc-context';
import { ToastContext, type ToastContextValue } from './toast-context';

/** What nearly every screen works with. */
export interface ScreenTools extends ToastContextValue {
  /** Sends commands to the main process. */
  client: IPCClient;
  /** The texts in the window's language. */
  t: TFunction;
}

export function useScreenTools(): ScreenTools {
  const { ipcInvoke } = useContext(IPCContext);
  const { pushToast } = useContext(ToastContext);
  const { t } = useTranslation();
  const client = useMemo(() => IPCClient.create(ipcInvoke), [ipcInvoke]);
  return { client, t, pushToast };
}

/** Does the work once the component is shown, and again whenever one of the occasions changes. */
export function useStart(work: () => unknown, occasions: readonly unknown[] = []): void {
  const start = useEffectEvent(work);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller lists them.
  useEffect(() => void start(), occasions);
}
