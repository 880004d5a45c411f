import { useContext, useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IPCClient } from '../../foundation/client/ipc-client';
import { IPCContext } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import type { CertDto } from '../../foundation/records/cert-dto';
import { isPostQuantum } from '../../foundation/records/token-algorithms';
import { PageLevelBanner } from '../../kit';
import { isPQCSupportedByOS } from './pqc-support';

/** Warns of post-quantum certificates where the operating system can't use them. */
export function PqcBanner({ certs }: { certs: CertDto[] }) {
  const { t } = useTranslation();
  const { ipcInvoke } = useContext(IPCContext);
  const isMac = Misc.isMac();
  const [isSupported, setSupported] = useState(!isMac);
  const hasPqcCert = certs.some(({ keyType }) => isPostQuantum(keyType));

  const askSystem = useEffectEvent(async () => {
    try {
      const { osName, osBuildVersion } = await IPCClient.create(ipcInvoke).getDiagnosticsData();
      setSupported(isPQCSupportedByOS(osName, osBuildVersion));
    } catch (error) {
      console.error('Operating system unknown:', error);
    }
  });
  useEffect(() => {
    if (hasPqcCert && !isMac) void askSystem();
  }, [hasPqcCert, isMac]);

  if (!hasPqcCert || isSupported) return null;
  return (
    <PageLevelBanner
      bannerType="warning"
      title={t('banner.title.token-PQC-not-supported')}
      description={t(`banner.msg.token-PQC-not-supported-${isMac ? 'mac' : 'win'}`)}
    />
  );
}
