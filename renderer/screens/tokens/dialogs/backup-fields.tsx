import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { IPCException } from '../../../foundation/client/ipc-exception';
import type { TokenDto } from '../../../foundation/records/token-dto';
import type { Toast } from '../../../foundation/toast-context';
import { PinField, readPin } from '../../../foundation/widgets';
import { isValidPIN } from './pin-length';

const MIN_PASSWORD_LENGTH = 8;

/** What a backup of a token is made and opened with. */
export interface BackupSecrets {
  soPIN: string;
  usrPIN: string;
  bkupPswd: string;
}

export function BackupFields({ errors, placeHolder }: { errors: BackupSecrets; placeHolder?: string }) {
  const { t } = useTranslation();
  return (
    <>
      <PinField
        id="soPIN"
        label={t('bkup-token.label.admin-pass')}
        placeHolder={placeHolder}
        error={errors.soPIN}
      />
      <PinField
        id="usrPIN"
        label={t('bkup-token.label.user-pin')}
        placeHolder={placeHolder}
        error={errors.usrPIN}
      />
      <PinField
        id="bkupPswd"
        label={t('bkup-token.label.bkup-file-pass')}
        placeHolder=""
        error={errors.bkupPswd}
      />
    </>
  );
}

/** What was typed, and for each field the text of what is wrong with it. */
export function readBackupFields(
  token: TokenDto,
  t: TFunction,
): { secrets: BackupSecrets; errors: BackupSecrets } {
  const secrets = { soPIN: readPin('soPIN'), usrPIN: readPin('usrPIN'), bkupPswd: readPin('bkupPswd') };
  const errors = {
    soPIN: isValidPIN(token, secrets.soPIN, t).error,
    usrPIN: isValidPIN(token, secrets.usrPIN, t).error,
    bkupPswd: checkPassword(secrets.bkupPswd, t),
  };
  return { secrets, errors };
}

function checkPassword(password: string, t: TFunction): string {
  if (!password) return t('input.required');
  return password.length < MIN_PASSWORD_LENGTH ? t('input.too-short', { min: MIN_PASSWORD_LENGTH }) : '';
}

const FAILURES = {
  'bkup-token': {
    title: 'bkup-token.title',
    refused: 'bkup-token.msg.error',
    failed: 'bkup-token.msg.failed',
  },
  'restore-token': {
    title: 'restore-token.title',
    refused: 'restore-token.msg.error',
    failed: 'restore-token.msg.failed',
  },
};

export function failureToast(dialog: keyof typeof FAILURES, error: unknown, t: TFunction): Toast {
  const reason = error instanceof IPCException && error.isRefusal && error.what;
  const { title, refused, failed } = FAILURES[dialog];
  return { type: 'Error', title: t(title), message: reason ? t(refused, { error: reason }) : t(failed) };
}
