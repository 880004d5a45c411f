import { useContext, useEffect, useState } from 'react';
import { AppContext } from '../../../../foundation/app-context';
import { openWindow } from '../../../../foundation/app-root';
import { IPCClient } from '../../../../foundation/client/ipc-client';
import { IPCContext } from '../../../../foundation/ipc-context';
import type { CertDto } from '../../../../foundation/records/cert-dto';
import type { PageProps } from '../../../../foundation/routes';
import { Button } from '../../../../kit';
import { ChangePinModal } from '../change-pin';
import { DeleteModal } from '../delete-cert';
import { InitTokenModal } from '../init-token';
import { ResetPinModal } from '../reset-pin';

declare global {
  interface Window {
    reloads: number;
  }
}
window.reloads = 0;

const NAMES = ['change', 'change-both', 'reset', 'init', 'delete'];

/** Opens each dialog for the token of its address, with the token's first certificate. */
function TokenPage({ id }: PageProps) {
  const { tokens } = useContext(AppContext);
  const { ipcInvoke } = useContext(IPCContext);
  const [shown, setShown] = useState('');
  const [cert, setCert] = useState<CertDto>();
  useEffect(() => {
    const load = async () => {
      const certificates = await IPCClient.create(ipcInvoke).getCertificates();
      setCert(certificates.find(({ tokenId }) => tokenId === id));
    };
    void load();
  }, [ipcInvoke, id]);
  // A token that was set up anew can have another id; until the address follows, the page stays as it was.
  const listed = tokens.find((candidate) => candidate.id === id);
  const [token, setToken] = useState(listed);
  useEffect(() => {
    if (listed) setToken(listed);
  }, [listed]);
  if (!token) return null;

  const common = { token, onClose: () => setShown(''), reload: () => window.reloads++ };
  return (
    <>
      <h1>{id}</h1>
      <output id="shown">{shown}</output>
      {NAMES.map((name) => (
        <Button key={name} id={name} buttonType="secondary" onClick={() => setShown(name)}>
          {name}
        </Button>
      ))}
      <ChangePinModal {...common} show={shown === 'change'} />
      <ChangePinModal {...common} show={shown === 'change-both'} changeSoAndUserPin />
      <InitTokenModal {...common} show={shown === 'init'} />
      {shown === 'reset' && <ResetPinModal {...common} show />}
      {cert && <DeleteModal {...common} show={shown === 'delete'} cert={cert} />}
    </>
  );
}

void openWindow({ pages: { '/tokens/:path/:id': TokenPage }, windows: {} });
