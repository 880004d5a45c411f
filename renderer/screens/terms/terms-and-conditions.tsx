import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { IPCMessage } from '../../../common/ipc-message';
import { SmallWindow, WindowContent } from '../../foundation/frame/small-window';
import { IPCContext } from '../../foundation/ipc-context';
import { ADOBE_AATL_ENDUSER_TNC_LINK, CERTIFICATE_TERMS } from '../../foundation/settings';
import { ExternalLink } from '../../foundation/widgets';
import { Button } from '../../kit';

/** Why the window came up by itself; the enrollment form needs no reason. */
const REASONS: ReadonlyMap<string | null, string> = new Map([
  ['auto-enroll', 'tnc.inform.auto-enroll'],
  ['auto-renew', 'tnc.inform.auto-renew'],
  ['auto-recover', 'tnc.inform.auto-recover'],
]);

/** Asks the user to accept the terms of a profile. The main process closes the window once he has chosen. */
export default function TermsAndConditions() {
  const { t } = useTranslation();
  const { ipcInvoke } = useContext(IPCContext);
  const between = t('tnc.adobe.tncPart3');
  const reason = REASONS.get(new URLSearchParams(window.location.search).get('type'));

  const choose = async (tncAccepted: boolean) => {
    try {
      const message = IPCMessage.create('TncWindow', { type: 'Tnc', event: 'AcceptDecline', tncAccepted });
      const { success } = await ipcInvoke(message);
      console.log('TermsAndConditions.choose():', success);
    } catch (error) {
      console.error('TermsAndConditions.choose():', error);
    }
  };

  return (
    <SmallWindow>
      <WindowContent
        buttons={
          <>
            <Button buttonType="destructive" onClick={() => void choose(false)}>
              {t('button.decline')}
            </Button>
            <Button onClick={() => void choose(true)}>{t('button.accept')}</Button>
          </>
        }
      >
        <h1>{t('tnc.adobe.title')}</h1>
        <hr />
        {reason && <p>{t(reason)}</p>}
        <p>{t('tnc.adobe.description')}</p>
        <p>
          {t('tnc.adobe.tncPart1')}{' '}
          <ExternalLink url={ADOBE_AATL_ENDUSER_TNC_LINK} showError={false}>
            {t('tnc.adobe.tncPart2')}
          </ExternalLink>
          {/^\p{P}/u.test(between) ? '' : ' '}
          {between}{' '}
          <ExternalLink url={CERTIFICATE_TERMS} showError={false}>
            {t('tnc.adobe.tncPart4')}
          </ExternalLink>{' '}
          {t('tnc.adobe.tncPart5')}
        </p>
      </WindowContent>
    </SmallWindow>
  );
}
