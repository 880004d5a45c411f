import { useContext, useState } from 'react';
import type { TokenRegStatus } from '../../../common/enums';
import { IPCContext } from '../../foundation/ipc-context';
import type { TokenDto } from '../../foundation/records/token-dto';
import { REGISTRATION_STEPS, requestStatus } from '../../foundation/registration/registration';
import { registrationTexts } from '../../foundation/registration/registration-texts';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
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
  const { t } = useScreenTools();
  const [status, setStatus] = useState<TokenRegStatus>();
  const readStatus = async () => setStatus(await requestStatus(ipcInvoke, token.id));
  useStart(() => token.id && readStatus(), [token]);

  const step = status && REGISTRATION_STEPS[status];
  return {
    status,
    readStatus: () => void readStatus(),
    entry: step && {
      label: t(registrationTexts(step).title),
      onClick: () =>
        showDialog(({ onClose, ...frame }) => {
          const close = () => {
            onClose();
            void readStatus();
          };
          return <RegProvTokenModal {...frame} step={step} onClose={close} />;
        }),
    },
  };
}
