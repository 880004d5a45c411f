import { faCircleCheck } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import type { CertOpsResult } from '../../../common/cert-ops-result';
import { WindowContent } from '../../foundation/frame/small-window';
import { type CertDto, parseName } from '../../foundation/records/cert-dto';
import type { CertProfile } from '../../foundation/records/cert-profile';
import type { TokenDto } from '../../foundation/records/token-dto';
import { HVLRegBanner } from '../../foundation/registration/hvl-reg-banner';
import { PostActionStatus, ProfUtils, type RunEntry } from '../../foundation/scripts/post-action-runs';
import { RunScripts } from '../../foundation/scripts/run-scripts';
import { Trans } from '../../foundation/trans';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { InstructionLinks, MapData } from '../../foundation/widgets';
import { Button, Icon, PageLevelBanner } from '../../kit';
import type { OperationType } from './operation';
import { type SizeNeed, useWindowSize } from './window-size';

export interface IssueSuccessProps {
  type: OperationType;
  profile: CertProfile;
  /** The token that got the certificate. */
  selectedToken: TokenDto;
  result: CertOpsResult;
}

const TITLES: Record<OperationType, string> = {
  enroll: 'enroll.cert-issue',
  renew: 'renew.cert-renew',
  recover: 'recover.key-recover',
  resume: 'resume.cert-resume',
};

/** Says what has been done, and offers what can be done next. */
export function IssueSuccess({ type, profile, selectedToken, result }: IssueSuccessProps) {
  const { client, t, pushToast } = useScreenTools();
  const [cert, setCert] = useState<CertDto>();
  const [runScripts, setRunScripts] = useState<RunEntry[]>([]);
  const [isRunning, setRunning] = useState(false);
  const [isHVLVisible, setHVLVisible] = useState(false);
  const isRecovered = type === 'enroll' && result.issueRecovery === true;
  const hasInstructions = Boolean(profile.instructions?.length);
  const hasScripts = runScripts.some(({ status }) => status !== PostActionStatus.COMPLETED);

  useStart(async () => {
    try {
      const found = await client.getCertificateById(result.certId, result.tokenId);
      if (!found) throw new Error(t('issue.cert-not-found', { certId: result.certId }));
      setCert(found);
      // After the other operations the main process has run them itself.
      if (type === 'recover') setRunScripts(ProfUtils.actionRunToCache(profile, found) ?? []);
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
  });

  const needs: (SizeNeed | false)[] = [
    isHVLVisible && { height: 100 },
    hasInstructions && { height: 20 },
    isRecovered && { height: 100 },
    isRunning ? { width: 1050, height: 400 } : hasScripts && { height: 200 },
  ];
  useWindowSize(needs.filter((need) => need !== false));

  const details = new Map<string, string | string[]>();
  if (profile.name) details.set(t('profile.issued-certs.profile-name'), profile.name);
  details.set(t('token.label'), selectedToken.tokenInfo.label || selectedToken.name);
  const names = parseName(result.cert?.subject ?? '').get('CN');
  if (names) details.set(t('subjDn.2.5.4.3', { ns: 'cert' }), names);

  return (
    <WindowContent buttons={<Button onClick={() => window.close()}>{t('button.close')}</Button>}>
      <h1 className="enroll-result-title">
        <Icon icon={faCircleCheck} /> {t(isRecovered ? 'enroll.issue-recover' : TITLES[type])}
      </h1>
      {hasInstructions && (
        <>
          <h2>{t('enroll.instruction-title')}</h2>
          <InstructionLinks profile={profile} />
        </>
      )}
      {selectedToken.isHVL() && (
        <HVLRegBanner tokenId={selectedToken.id} onVisibilityChange={setHVLVisible} />
      )}
      {isRecovered && <PageLevelBanner bannerType="info" description={t('enroll.issue-recover-sub')} />}
      {hasScripts && (
        <PageLevelBanner
          bannerType="info"
          description={
            <div className="banner-offer">
              <span>
                <Trans i18nKey="recover.run-script-msg" />
              </span>
              <Button onClick={() => setRunning(true)}>{t('button.run-scripts')}</Button>
            </div>
          }
        />
      )}
      {cert && isRunning && (
        <RunScripts
          cert={cert}
          runScripts={runScripts}
          onClose={(runs) => {
            setRunScripts(runs);
            setRunning(false);
          }}
        />
      )}
      <MapData data={details} />
    </WindowContent>
  );
}
