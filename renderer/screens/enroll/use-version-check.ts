import { useState } from 'react';
import lt from 'semver/functions/lt';
import type { CertProfile } from '../../foundation/records/cert-profile';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';

/** Whether this program is new enough for the profile; false until that is known. */
export function useVersionCheck({ version }: CertProfile): boolean {
  const { client, t, pushToast } = useScreenTools();
  const [isCompatible, setCompatible] = useState(false);
  useStart(async () => {
    try {
      const isTooOld = lt(await client.getClientVersion(), version);
      setCompatible(!isTooOld);
      if (isTooOld) pushToast({ type: 'Error', message: t('enroll.unsup-prof-vers', { version }) });
    } catch (error) {
      // One of the versions is none.
      pushToast({ type: 'Error', message: error });
    }
  });
  return isCompatible;
}
