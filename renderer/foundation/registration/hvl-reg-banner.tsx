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

  const component = componentSystem() === 'mac' ? 'token' : 'prov';
  const operation = step?.option === 'register' ? 'register' : 'upgrade';

  const install = useSingleRun(async () => {
    if (!step) return;
    setInstalling(true);
    const success = await requestRegistration(ipcInvoke, tokenId, step.option).catch(() => false);
    const outcome = `${operation === 'register' ? 'reg' : 'upg'}-${success ? 'success' : 'failed'}`;
    pushToast({
      type: success ? 'Success' : 'Error',
      message: t(`HVLRegBanner.${component}-${outcome}`),
    });
    if (success) setStatus(TokenRegStatus.INSTALLED_LATEST);
    setInstalling(false);
  });

  if (!isVisible) return null;
  return (
    <PageLevelBanner
      bannerType={type}
      description={
        <>
          {t(`HVLRegBanner.${component}-${operation}-description`)}
          <BannerLink
            label={t(`HVLRegBanner.${operation}`)}
            isBusy={isInstalling}
            onClick={() => void install()}
          />
        </>
      }
    />
  );
}
