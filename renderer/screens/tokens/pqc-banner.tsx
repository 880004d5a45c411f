/*
 * Shows a warning when one of the certificates has a post-quantum key and the system can't use it.
 * The certificates decide whether the diagnostics are asked for; their answer then decides whether
 * the banner shows.
 */
import { useState } from 'react';
import { isPostQuantum } from '../../../common/key-family';
import { Misc } from '../../foundation/misc';
import type { CertDto } from '../../foundation/records/cert-dto';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { PageLevelBanner } from '../../kit';
import { isPQCSupportedByOS } from './pqc-support';

/** Warns of post-quantum certificates where the operating system can't use them. */
export function PqcBanner({ certs }: { certs: CertDto[] }) {
  const { client, t } = useScreenTools();
  const isMac = Misc.isMac();
  // Elsewhere than on a Mac this starts as supported, so no banner flashes up before the
  // diagnostics arrive, and none shows when they fail. On a Mac it starts as false and stays so,
  // because the query is skipped.
  const [isSupported, setSupported] = useState(!isMac);
  const hasPqcCert = certs.some(({ keyType }) => isPostQuantum(keyType));

  useStart(async () => {
    if (!hasPqcCert || isMac) return;
    try {
      const { osName, osBuildVersion } = await client.getDiagnosticsData();
      setSupported(isPQCSupportedByOS(osName, osBuildVersion));
    } catch (error) {
      console.error('Operating system unknown:', error);
    }
  }, [hasPqcCert]);

  if (!hasPqcCert || isSupported) return null;
  return (
    <PageLevelBanner
      bannerType="warning"
      title={t('banner.title.token-PQC-not-supported')}
      description={t(
        isMac ? 'banner.msg.token-PQC-not-supported-mac' : 'banner.msg.token-PQC-not-supported-win',
      )}
    />
  );
}
