import { faTriangleExclamation } from '@fortawesome/free-solid-svg-icons';
import { useTranslation } from 'react-i18next';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import { HKWSpinner } from '../../foundation/widgets';
import { Icon } from '../../kit';
import { OPERATION_TEXTS, type OperationType } from './operation';

/** Says what is being done to the token; without an operation it only turns. */
export function ProgressSpinner({ type, token }: { type?: OperationType; token?: TokenDto }) {
  const { t } = useTranslation();
  if (!type) return <HKWSpinner />;
  return (
    <HKWSpinner>
      <p>{t(OPERATION_TEXTS[type].inProgress)}</p>
      {Misc.isWin() && token?.isYubiKey() && <p>{t('enroll.loader-txt.enroll-and-sync')}</p>}
      {token?.isHwToken() && (
        <p>
          <Icon icon={faTriangleExclamation} className="enroll-warning" /> {t('enroll.loader-txt.dnd-token')}
        </p>
      )}
    </HKWSpinner>
  );
}
