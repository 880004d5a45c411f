import { type ComponentType, useContext, useEffect, useState } from 'react';
import { AppContext } from '../../../../foundation/app-context';
import { openWindow } from '../../../../foundation/app-root';
import { IPCClient } from '../../../../foundation/client/ipc-client';
import { IPCContext } from '../../../../foundation/ipc-context';
import type { CertDto } from '../../../../foundation/records/cert-dto';
import type { PageProps } from '../../../../foundation/routes';
import { Button } from '../../../../kit';
import { ExportModal, type ExportModalProps } from '../export-cert';
import { GenCsrModal } from '../generate-csr';
import { ImportCertModal } from '../import-cert';
import { ImportKeyModal } from '../import-key';
import { SignModal } from '../sign';

const DIALOGS: Record<string, ComponentType<ExportModalProps>> = {
  import: ImportCertModal,
  'import-key': ImportKeyModal,
  export: ExportModal,
  csr: GenCsrModal,
  sign: SignModal,
};

/** Opens each dialog for the token of its address, with the token's first certificate. */
function TokenPage({ id }: PageProps) {
  const { tokens } = useContext(AppContext);
  const { ipcInvoke } = useContext(IPCContext);
  const [shown, setShown] = useState('');
  const [certs, setCerts] = useState<CertDto[]>([]);
  useEffect(() => {
    void IPCClient.create(ipcInvoke).getCertificates().then(setCerts);
  }, [ipcInvoke]);
  const token = tokens.find((candidate) => candidate.id === id);
  const cert = certs.find(({ tokenId }) => tokenId === id);
  if (!token || !cert) return null;

  const Dialog = DIALOGS[shown];
  return (
    <>
      <h1>{id}</h1>
      {Object.keys(DIALOGS).map((name) => (
        <Button key={name} id={name} buttonType="secondary" onClick={() => setShown(name)}>
          {name}
        </Button>
      ))}
      {Dialog && <Dialog show token={token} cert={cert} certs={certs} onClose={() => setShown('')} />}
    </>
  );
}

void openWindow({ pages: { '/tokens/:path/:id': TokenPage }, windows: {} });
