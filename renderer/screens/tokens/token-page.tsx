import { Fragment, useContext, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { ContextPath } from '../../../common/context-path';
import { AppContext } from '../../foundation/app-context';
import { IPCContext, type IPCInvoke, invokeFor, useIPCMessage } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import { type PageProps, TOKEN_GROUP } from '../../foundation/routes';
import { useKeptFocus } from '../../foundation/use-kept-focus';
import { useLatest } from '../../foundation/use-latest';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { HKWSpinner } from '../../foundation/widgets';
import type { DrawDialog, TokenDialogProps } from './dialog-props';
import { HVLTokenUX } from './hvl-token-view';
import { type CertificateData, loadCertificateData } from './load-certificates';
import { QRETokenUX } from './qre-token-view';
import { BaseTokenUX, type TokenUXProps } from './token-view';

interface Shown extends CertificateData {
  token: TokenDto;
}

/** The page of one token. It loads anew whenever the tokens change, and closes with a token that is pulled out. */
export default function Certificates({ id }: PageProps) {
  const { tokens, navi } = useContext(AppContext);
  const { ipcInvoke, ipcMsg } = useContext(IPCContext);
  const { client, t, pushToast } = useScreenTools();
  const [shown, setShown] = useState<Shown>();
  const [isLoading, setLoading] = useState(false);
  const [isRemoved, setRemoved] = useState(false);
  const [reloads, setReloads] = useState(0);
  const [drawDialog, setDrawDialog] = useState<DrawDialog>();
  /** The user works in the open dialog, or it asked the main process for something: only the user closes it. */
  const [isDialogKept, setDialogKept] = useState(false);

  const tokenId = useRef(id);
  const beginLoad = useLatest();
  const keepFocus = useKeptFocus(isLoading);
  const load = useEffectEvent(async () => {
    // A click on the navigation's entry of all tokens leaves the page where it is.
    if (id !== TOKEN_GROUP) tokenId.current = id;
    const token = tokens.find((candidate) => candidate.id === tokenId.current);
    // What is shown stays, and what is being loaded still comes.
    if (!token) return;
    keepFocus();
    setDrawDialog(undefined);
    setLoading(true);
    const isLatest = beginLoad();
    const data = await loadCertificateData(token.id, client);
    if (!isLatest()) return;
    // The signing agent's page has a button to try again.
    if (data.failure && token.isQRE()) {
      const message = Misc.getErrMsg(data.failure);
      pushToast({ type: 'Error', title: t('error.internal-err'), message });
    }
    setShown({ token, ...data });
    setLoading(false);
  });
  const occasion = useMemo(() => ({ tokens, id, reloads }), [tokens, id, reloads]);
  const lastOccasion = useRef<typeof occasion>(undefined);
  useEffect(() => {
    if (isDialogKept || lastOccasion.current === occasion) return;
    lastOccasion.current = occasion;
    void load();
  }, [isDialogKept, occasion]);

  useIPCMessage(({ from, parameter }) => {
    if (from !== 'TokenManager' || !shown?.token.isHwToken()) return;
    const { label } = shown.token.tokenInfo;
    const events = parameter.tokens.flatMap(({ tokenLabel, event }) => (tokenLabel === label ? event : []));
    if (events.includes('removed')) setRemoved(true);
    // It can be back before the dialog has closed.
    else if (events.includes('inserted')) setRemoved(false);
  });
  useEffect(() => {
    if (isRemoved && !isDialogKept) navi(ContextPath.DASHBOARD);
  }, [isRemoved, isDialogKept, navi]);

  const token = shown?.token;
  const tokenInvoke = useMemo(() => (token ? invokeFor(ipcInvoke, token) : ipcInvoke), [ipcInvoke, token]);
  const tokenContext = useMemo(() => ({ ipcInvoke: tokenInvoke, ipcMsg }), [tokenInvoke, ipcMsg]);
  const dialogContext = useMemo(() => {
    const invokeAndKeep: IPCInvoke = (message) => {
      setDialogKept(true);
      return tokenInvoke(message);
    };
    return { ipcInvoke: invokeAndKeep, ipcMsg };
  }, [tokenInvoke, ipcMsg]);

  const dialogCount = useRef(0);
  const showDialog = (draw: DrawDialog) => {
    // The one before may still fade. Even if it is of the same kind, this one must be new.
    const number = ++dialogCount.current;
    setDrawDialog(() => (frame: TokenDialogProps) => <Fragment key={number}>{draw(frame)}</Fragment>);
  };

  const reload = () => setReloads((count) => count + 1);
  if (isLoading) return <HKWSpinner />;
  if (!shown) return null;
  const closeDialog = () => {
    setDrawDialog(undefined);
    setDialogKept(false);
  };
  return (
    <>
      <IPCContext value={tokenContext}>
        <TokenUX
          token={shown.token}
          allCerts={shown.certs}
          certTableRows={shown.rows}
          showDialog={showDialog}
          reload={reload}
        />
      </IPCContext>
      <IPCContext value={dialogContext}>
        {/* The dialog's events arrive here, though it lies elsewhere in the document. */}
        <div onInputCapture={() => setDialogKept(true)} onClickCapture={() => setDialogKept(true)}>
          {drawDialog?.({
            token: shown.token,
            onClose: closeDialog,
            reload,
          })}
        </div>
      </IPCContext>
    </>
  );
}

/** Each kind of token has its view. */
function TokenUX(props: TokenUXProps) {
  if (props.token.isQRE()) return <QRETokenUX {...props} />;
  return props.token.isHVL() ? <HVLTokenUX {...props} /> : <BaseTokenUX {...props} />;
}
