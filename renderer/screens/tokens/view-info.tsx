import type { TFunction } from 'i18next';
import type { DrawDialog, ShowDialog } from './dialog-props';
import { MechanismModal, ModuleInfoModal, SlotInfoModal, TokenInfoModal } from './dialogs/token-info';
import type { DropdownSubMenu } from './quick-actions';

/** The entries that tell what a token is. */
export function viewInfoMenu(t: TFunction, showDialog: ShowDialog): DropdownSubMenu {
  const dialog = (key: string, draw: DrawDialog) => ({ label: t(key), onClick: () => showDialog(draw) });
  return {
    title: t('token.view.view-info'),
    items: [
      dialog('token.view.module-info', (frame) => <ModuleInfoModal {...frame} />),
      dialog('token.view.slot-info', (frame) => <SlotInfoModal {...frame} />),
      dialog('token.view.token-info', (frame) => <TokenInfoModal {...frame} />),
      dialog('token.view.mechs', (frame) => <MechanismModal {...frame} />),
    ],
  };
}
