import type { TFunction } from 'i18next';
import type { KeyStoreRecord } from '../../common/key-store';
import type { Toast } from './toast-context';
import { useScreenTools, useStart } from './use-screen-tools';

export interface KeyStoreSwitch {
  id: string;
  name: string;
  enable: boolean;
}

const ENABLE_TEXTS = { success: 'keystore.enable-success', failure: 'keystore.enable-fail' };
const DISABLE_TEXTS = { success: 'keystore.disable-success', failure: 'keystore.disable-fail' };

/** Says by the key stores' new state how it went. */
export function describeSwitch(
  t: TFunction,
  { id, name, enable }: KeyStoreSwitch,
  keyStores: readonly KeyStoreRecord[],
): Toast {
  const status = keyStores.find((keyStore) => keyStore.id === id)?.status;
  const texts = enable ? ENABLE_TEXTS : DISABLE_TEXTS;
  const isDone = status === (enable ? 'ACTIVE' : 'INACTIVE');
  return isDone
    ? { type: 'Success', message: t(texts.success, { name }) }
    : { type: 'Error', message: t(texts.failure, { name }) };
}

const ENTRY = 'key-store-switch';

/** The program starts its key stores anew when one was switched, and loads the page anew that would say how it went. */
export function leaveToNextPage(change: KeyStoreSwitch): void {
  sessionStorage.setItem(ENTRY, JSON.stringify(change));
}

/** Says what the page before had no time for. */
export function KeyStoreNews() {
  const { client, t, pushToast } = useScreenTools();
  useStart(async () => {
    const entry = sessionStorage.getItem(ENTRY);
    sessionStorage.removeItem(ENTRY);
    if (!entry) return;
    const keyStores = await client.getKeyStores().catch(() => undefined);
    if (keyStores) pushToast(describeSwitch(t, JSON.parse(entry), keyStores));
  });
  return null;
}
