/*
 * Extends the common token view with what the software key store needs: menu entries for backup,
 * restore and registration, and a banner that asks for new PINs. Menu entries and banner open
 * their dialogs through the showDialog function of the props. The state of the PINs is requested
 * over IPC when the view appears, whereas that of the registration is read when the menu is
 * clicked.
 */
import { useContext, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IPCMessage } from '../../../common/ipc-message';
import type { TokenPinStatus } from '../../../common/token-results';
import { aboutToken, IPCContext } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import { BannerLink } from '../../foundation/registration/banner-link';
import { PageLevelBanner } from '../../kit';
import type { DrawDialog } from './dialog-props';
import { BackUpTokenModal } from './dialogs/backup-token';
import { ChangePinModal } from './dialogs/change-pin';
import { RestoreTokenModal } from './dialogs/restore-token';
import type { MenuEntry } from './quick-actions';
import { BaseTokenUX, type TokenUXProps } from './token-view';
import { useRegistration } from './use-registration';

/** The software key store: a token whose registration with the operating system and whose PINs are looked after. */
export function HVLTokenUX(props: TokenUXProps) {
  const { token, showDialog } = props;
  const { t } = useTranslation();
  const registration = useRegistration(token, showDialog);
  // Registration is offered on Windows and macOS only, and needs an initialized token.
  const canRegister = token.isInitialized() && (Misc.isWin() || Misc.isMac());
  const canBackUp = token.isInitialized() && token.keyStorePolicy.allowBackup;
  // Gives undefined instead of an entry when the token isn't initialized or its policy forbids
  // backups. Restoring hangs on the same permission as backing up.
  const backupEntry = (key: string, draw: DrawDialog) =>
    canBackUp ? { label: t(key), onClick: () => showDialog(draw) } : undefined;
  const management: MenuEntry = {
    title: t('token.management.tokens'),
    items: [
      backupEntry('bkup-token.title', (frame) => <BackUpTokenModal {...frame} />),
      backupEntry('restore-token.title', (frame) => <RestoreTokenModal {...frame} />),
      canRegister ? registration.entry : undefined,
    ],
  };

  // Passing readStatus here renews the registration status with a click on the menu, where its
  // entry is shown.
  return (
    <BaseTokenUX {...props} additionalDropdownItems={[management]} onDropdownClick={registration.readStatus}>
      <PinUpdateBanner
        token={token}
        onClick={() => showDialog((frame) => <ChangePinModal {...frame} changeSoAndUserPin />)}
      />
    </BaseTokenUX>
  );
}

/** Asks for new PINs after the key store was upgraded: without them it is locked. */
function PinUpdateBanner({ token, onClick }: { token: TokenDto; onClick(): void }) {
  const { t } = useTranslation();
  const status = usePinStatus(token);
  // Covers the time before the answer arrives as well as a token that needs no change, so the
  // banner doesn't flash up while loading.
  if (!status?.isChangePinRequired) return null;
  return (
    <PageLevelBanner
      bannerType={status.isTokenPinBlock ? 'error' : 'warning'}
      title={t('pinUpdateStatus.title')}
      description={
        <>
          {status.isTokenPinBlock
            ? t('pinUpdateStatus.block-msg')
            : t('pinUpdateStatus.change-msg', { noOfDays: status.remainingDays })}
          <BannerLink label={t('pinUpdateStatus.change-link')} onClick={onClick} />
        </>
      }
    />
  );
}

/**
 * Gives undefined until a successful answer has come, and for a token that isn't initialized,
 * which is never asked about.
 */
function usePinStatus(token: TokenDto): TokenPinStatus | undefined {
  const { ipcInvoke } = useContext(IPCContext);
  const [status, setStatus] = useState<TokenPinStatus>();
  // Runs again when the token object is replaced, not just when its id changes.
  useEffect(() => {
    if (!token.isInitialized()) return;
    const message = IPCMessage.create('Dashboard', {
      ...aboutToken(token.id),
      event: 'GetTokenPinStatus',
    });
    // An answer without success leaves the status as it was, and a rejected call is only logged.
    // Neither disturbs the user, since the rest of the view works without the status.
    ipcInvoke(message).then(
      ({ success, data }) => success && setStatus(data),
      (error) => console.error('PIN status unknown:', error),
    );
  }, [ipcInvoke, token]);
  return status;
}
