import { useContext, useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TokenRegStatus } from '../../../common/enums';
import { IPCContext } from '../../foundation/ipc-context';
import type { TokenDto } from '../../foundation/records/token-dto';
import {
  REGISTRATION_STEPS,
  registrationTitle,
  requestStatus,
} from '../../foundation/registration/registration';
import type { ShowDialog } from './dialog-props';
import { RegProvTokenModal } from './dialogs/register';
import type { MenuAction } from './quick-actions';

export interface Registration {
  /** Undefined while it isn't known. */
  status?: TokenRegStatus;
  readStatus(): void;
  /** Opens the dialog for what can be done next. */
  entry?: MenuAction;
}

/** How far a token is registered with the operating system, and the way to change that. */
export function useRegistration(token: TokenDto, showDialog: ShowDialog): Registration {
  const { ipcInvoke } = useContext(IPCContext);
  const { t } = useTranslation();
  const [status, setStatus] = useState<TokenRegStatus>();
  const readStatus = async () => setStatus(await requestStatus(ipcInvoke, token.id));
  const readFirst = useEffectEvent(readStatus);
  useEffect(() => {
    if (token.id) void readFirst();
  }, [token]);

  const step = status && REGISTRATION_STEPS[status];
  const openDialog = () => {
    if (!step) return;
    showDialog(({ onClose, ...frame }) => {
      const close = () => {
        onClose();
        void readStatus();
      };
      return <RegProvTokenModal {...frame} step={step} onClose={close} />;
    });
  };
  return {
    status,
    readStatus: () => void readStatus(),
    entry: step && { label: t(registrationTitle(step)), onClick: openDialog },
  };
}
