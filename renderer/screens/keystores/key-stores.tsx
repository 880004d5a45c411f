/*
 * Loads the key stores into a table and, for the row the user picks, opens a dialog with details
 * or sends a command that enables or disables the key store. Whether a switch worked is read from
 * a freshly loaded list, not from the answer to the command alone. The change is also handed on
 * for the next page, as this one may be gone before the message is due.
 */
import { useContext, useState } from 'react';
import { IPCMessage } from '../../../common/ipc-message';
import type { KeyStoreRecord } from '../../../common/key-store';
import { IPCContext } from '../../foundation/ipc-context';
import { describeSwitch, leaveToNextPage } from '../../foundation/key-store-switch';
import { Misc } from '../../foundation/misc';
import { traced } from '../../foundation/traced';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import {
  choiceColumn,
  HKWModal,
  HKWSpinner,
  HKWTable,
  rowAction,
  statusColumn,
  textColumn,
} from '../../foundation/widgets';
import type { RowAction, TableColumn } from '../../kit';

/** Lists the configured key stores; the user can switch those of his own settings on and off. */
export default function KeyStores() {
  const { client, t, pushToast } = useScreenTools();
  const { ipcInvoke } = useContext(IPCContext);
  const [isLoading, setLoading] = useState(true);
  const [keyStores, setKeyStores] = useState<KeyStoreRecord[]>([]);
  const [selected, setSelected] = useState<KeyStoreRecord>();

  // Never rejects: a failed load gives the caller an empty list but leaves the table with the rows
  // it had. The list is returned as well as stored because a running callback goes on seeing the
  // state of its own render.
  const loadKeyStores = async () => {
    try {
      const loaded = await client.getKeyStores();
      setKeyStores(loaded);
      return loaded;
    } catch {
      return [];
    }
  };
  useStart(() => loadKeyStores().finally(() => setLoading(false)));

  const enableDisableKeyStore = traced(
    'KeyStores.enableDisableKeyStore',
    async ({ id, name }: KeyStoreRecord, enable: boolean) => {
      const change = { id, name: name || id, enable };
      try {
        const event = enable ? 'EnableKeyStore' : 'DisableKeyStore';
        const { success } = await ipcInvoke(
          IPCMessage.create('Dashboard', { type: 'KeyStoreCommand', event, keyStoreId: id }),
        );
        if (success) {
          // Has to come before the refresh: a reload during it would drop all that this function
          // still has to do, the message included.
          leaveToNextPage(change);
          await client.refreshTokens();
        }
        // Without success nothing is loaded, and the rows known at the click, with the old status,
        // are judged instead.
        pushToast(describeSwitch(t, change, success ? await loadKeyStores() : keyStores));
      } catch (error) {
        // An empty list can show no new status, so only the wording is taken from here and the
        // type is set to Error below.
        const { message } = describeSwitch(t, change, []);
        pushToast({ type: 'Error', message: `${message}: ${Misc.getErrMsg(error)}` });
      }
    },
  );

  const columns: TableColumn<KeyStoreRecord>[] = [
    { ...textColumn('name', t('label.name')), displayRowActions: true, flexWidth: 2.5 },
    { ...textColumn('keyStoreFriendlyName', t('keystore.friendly-name')), flexWidth: 2.5 },
    textColumn('type', t('keystore.type')),
    {
      ...choiceColumn('removable', t('keystore.removable'), {
        true: t('keystore.true'),
        false: t('keystore.false'),
      }),
      hidden: true,
    },
    { ...textColumn('slotCount', t('keystore.total')), renderFilter: undefined, hidden: true },
    textColumn('availableSlots', t('keystore.slot')),
    statusColumn(t('keystore.status'), t),
  ];

  const getActions = (keyStore: KeyStoreRecord): RowAction[] => {
    const { status, removable, source } = keyStore;
    // Both conditions must hold: a removable key store from config gets neither switch, nor does a
    // fixed one from extra-conf. Of the others, an ACTIVE one can only be disabled and an INACTIVE
    // one only enabled.
    const canSwitch = !removable && source === 'config';
    return [
      rowAction(t('keystore.details'), () => setSelected(keyStore)),
      rowAction(
        t('keystore.enable'),
        () => enableDisableKeyStore(keyStore, true),
        canSwitch && status === 'INACTIVE',
      ),
      rowAction(
        t('keystore.disable'),
        () => enableDisableKeyStore(keyStore, false),
        canSwitch && status === 'ACTIVE',
      ),
    ];
  };

  return (
    <div className="table-page">
      <h1>{t('keystore.title')}</h1>
      {isLoading ? (
        <HKWSpinner />
      ) : (
        <HKWTable
          items={keyStores}
          columns={columns}
          getActions={getActions}
          saveDataName="Keyward-UserStorage-Keystore"
          defaultSort={{ columnKey: 'type', order: 'ascend' }}
        />
      )}
      {selected && <KeyStoreDetail keyStore={selected} onClose={() => setSelected(undefined)} />}
    </div>
  );
}

function KeyStoreDetail({ keyStore, onClose }: { keyStore: KeyStoreRecord; onClose(): void }) {
  const { t } = useScreenTools();
  // The titles serve as keys, so labels that translate to the same text would share one row, with
  // the later value.
  const details = new Map<string, unknown>([
    [t('label.name'), keyStore.name],
    [t('keystore.type'), keyStore.keyStoreType],
    [t('keystore.library'), keyStore.library],
    [t('keystore.removable'), keyStore.removable],
    [t('keystore.status'), keyStore.status],
    [t('keystore.slot-count'), keyStore.slotCount],
    [t('keystore.available-slots'), keyStore.availableSlots],
  ]);
  return <HKWModal title={keyStore.id} mapData={details} onClose={onClose} />;
}
