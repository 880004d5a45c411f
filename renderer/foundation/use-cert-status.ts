import { useContext, useEffect, useState } from 'react';
import { IPCMessage } from '../../common/ipc-message';
import type { CertStatusResult } from '../../common/revocation';
import { aboutToken, IPCContext } from './ipc-context';

/** Whether a certificate still counts. Asked anew for each; no status where the request fails. */
export function useCertStatus(tokenId: string, certThumbPrint: string) {
  const { ipcInvoke } = useContext(IPCContext);
  const [state, setState] = useState<{ status?: CertStatusResult; isLoading: boolean }>({ isLoading: true });
  useEffect(() => {
    let isWanted = true;
    const checkId = crypto.randomUUID();
    setState({ isLoading: true });
    const request = IPCMessage.create('Dashboard', {
      ...aboutToken(tokenId),
      event: 'GetCertStatus',
      certThumbPrint,
      checkId,
    });
    ipcInvoke(request)
      .then(({ data }) => data)
      .catch(() => undefined)
      .then((status) => {
        if (isWanted) setState({ status, isLoading: false });
      });
    return () => {
      isWanted = false;
      // Else the next check would wait until this one's servers have answered.
      const end = IPCMessage.create('Dashboard', { type: 'Window', event: 'EndCheck', checkId });
      ipcInvoke(end).catch(() => undefined);
    };
  }, [ipcInvoke, tokenId, certThumbPrint]);
  return state;
}
