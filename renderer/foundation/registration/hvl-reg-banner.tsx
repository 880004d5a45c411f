import { useContext, useState } from 'react';
import { TokenRegStatus } from '../../../common/enums';
import { PageLevelBanner, type PageLevelBannerProps } from '../../kit';
import { IPCContext } from '../ipc-context';
import { useLatest } from '../use-latest';
import { useScreenTools, useStart } from '../use-screen-tools';
import { useSingleRun } from '../use-single-run';
import { BannerLink } from './banner-link';
import { componentSystem, REGISTRATION_STEPS, requestRegistration, requestStatus } from './registration';

export interface HVLRegBannerProps {
  tokenId: string;
  type?: PageLevelBannerProps['bannerType'];
  onVisibilityChange?(isVisible: boolean): void;
}

const TEXTS = {
  win: {
    register: {
      description: 'HVLRegBanner.prov-register-description',
      link: 'HVLRegBanner.register',
      success: 'HVLRegBanner.prov-reg-success',
      failure: 'HVLRegBanner.prov-reg-failed',
    },
    upgrade: {
      description: 'HVLRegBanner.prov-upgrade-description',
      link: 'HVLRegBanner.upgrade',
      success: 'HVLRegBanner.prov-upg-success',
      failure: 'HVLRegBanner.prov-upg-failed',
    },
  },
  mac: {
    register: {
      description: 'HVLRegBanner.token-register-description',
      link: 'HVLRegBanner.register',
      success: 'HVLRegBanner.token-reg-success',
      failure: 'HVLRegBanner.token-reg-failed',
    },
    upgrade: {
      description: 'HVLRegBanner.token-upgrade-description',
      link: 'HVLRegBanner.upgrade',
      success: 'HVLRegBanner.token-upg-success',
      failure: 'HVLRegBanner.token-upg-failed',
    },
  },
};

/** Offers to register the software key store with the operating system while that isn't done or outdated. */
export function HVLRegBanner({ tokenId, type = 'warning', onVisibilityChange }: HVLRegBannerProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { t, pushToast } = useScreenTools();
  const [status, setStatus] = useState<TokenRegStatus>();
  const [isInstalling, setInstalling] = useState(false);
  const step = status && REGISTRATION_STEPS[status];
  const isVisible = step !== undefined && status !== TokenRegStatus.INSTALLED_LATEST;

  const beginRead = useLatest();
  useStart(async () => {
    if (!tokenId) return;
    const isLatest = beginRead();
    setStatus(undefined);
    const read = await requestStatus(ipcInvoke, tokenId);
    if (isLatest()) setStatus(read ?? TokenRegStatus.NOT_INSTALLED);
  }, [tokenId]);
  useStart(() => onVisibilityChange?.(isVisible), [isVisible]);

  const texts = TEXTS[componentSystem()][step === 'register' ? 'register' : 'upgrade'];

  const install = useSingleRun(async () => {
    if (!step) return;
    setInstalling(true);
    const success = await requestRegistration(ipcInvoke, tokenId, step).catch(() => false);
    pushToast(
      success ? { type: 'Success', message: t(texts.success) } : { type: 'Error', message: t(texts.failure) },
    );
    if (success) setStatus(TokenRegStatus.INSTALLED_LATEST);
    setInstalling(false);
  });

  if (!isVisible) return null;
  return (
    <PageLevelBanner
      bannerType={type}
      description={
        <>
          {t(texts.description)}
          <BannerLink label={t(texts.link)} isBusy={isInstalling} onClick={() => void install()} />
        </>
      }
    />
  );
}
