import { type ReactNode, useContext, useEffect, useMemo, useReducer, useRef, useState } from 'react';
import { ContextPath } from '../../../common/context-path';
import { AppContext } from '../../foundation/app-context';
import { IPCContext, invokeFor, useIPCMessage } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import type { PageProps } from '../../foundation/routes';
import { getPostActionMap, type RunEntry } from '../../foundation/scripts/post-action-runs';
import { useKeptFocus } from '../../foundation/use-kept-focus';
import { useLatest } from '../../foundation/use-latest';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWSpinner } from '../../foundation/widgets';
import type { DrawDialog } from './dialog-props';
import { HVLTokenUX } from './hvl-token-view';
import { type CertificateData, loadCertificateData } from './load-certificates';
import { QRETokenUX } from './qre-token-view';
import { BaseTokenUX, type TokenUXProps } from './token-view';

interface Shown extends CertificateData {
  token: TokenDto;
  failedScripts: ReadonlyMap<string, RunEntry[]>;
}

interface OpenDialog {
  draw: DrawDialog;
  /** The one it was opened for. */
  token: TokenDto;
  number: number;
}

/** The page of one token. It loads anew whenever the tokens change, and closes with a token that is pulled out. */
export default function Certificates({ id }: PageProps) {
  const { tokens, navi } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [shown, setShown] = useState<Shown>();
  const [dialog, setDialog] = useState<OpenDialog>();
  const [removed, setRemoved] = useState<TokenDto>();
  const [reloads, reload] = useReducer((count: number) => count + 1, 0);
  /** The token that is shown, or will be once its data are there. */
  const chosen = useRef<TokenDto>(undefined);
  const beginLoad = useLatest();
  const isShown = shown?.token.id === id;
  useKeptFocus(!isShown);

  useStart(async () => {
    const last = chosen.current?.id === id ? chosen.current : undefined;
    const inPlace = tokens.find((candidate) => candidate.id === id);
    const token = last ? last.findIn(tokens) : inPlace;
    if (token && token.id !== id) return navi(`${ContextPath.TOKENS}/${token.path}/${token.id}`);
    // Another card lies there. Not every removal is reported.
    if (last && !token && inPlace) setRemoved(last);
    // What is shown stays, and what is being loaded still comes.
    if (!token) return last ? undefined : navi(ContextPath.DASHBOARD);
    // Who goes on to another token doesn't expect the dialog to act on the one before.
    if (!last && chosen.current?.findIn(tokens) !== token) {
      setDialog(undefined);
      setRemoved(undefined);
      // It may be of a card that has lain in the place of this one.
      setShown(undefined);
    }
    chosen.current = token;
    const isLatest = beginLoad();
    const report = (error: unknown) =>
      pushToast({ type: 'Error', title: t('error.internal-err'), message: Misc.getErrMsg(error) });
    const [data, failedScripts] = await Promise.all([
      loadCertificateData(token.id, client),
      token.isQRE() ? undefined : getPostActionMap(token.id).catch(report),
    ]);
    if (!isLatest()) return;
    // The signing agent's page has a button to try again.
    if (data.failure && token.isQRE()) report(data.failure);
    setShown({ token, ...data, failedScripts: failedScripts ?? new Map() });
  }, [tokens, id, reloads]);

  useIPCMessage(({ from, parameter }) => {
    if (from !== 'TokenManager' || !chosen.current?.isHwToken()) return;
    const { label } = chosen.current.tokenInfo;
    const isRemoved = parameter.tokens.some(
      ({ tokenLabel, event }) => tokenLabel === label && event === 'removed',
    );
    if (isRemoved) setRemoved(chosen.current);
  });
  useEffect(() => {
    // Another card can have the same label, and this one can be back before the dialog has closed.
    if (removed?.id === id && !dialog && !removed.findIn(tokens)) navi(ContextPath.DASHBOARD);
  }, [removed, id, dialog, tokens, navi]);

  return (
    <>
      {isShown ? (
        <ForToken token={shown.token}>
          <TokenUX
            token={shown.token}
            allCerts={shown.certs}
            certTableRows={shown.rows}
            failedScripts={shown.failedScripts}
            // The one before may still fade. Even if it is of the same kind, this one must be new.
            showDialog={(draw) =>
              setDialog((last) => ({ draw, token: shown.token, number: (last?.number ?? 0) + 1 }))
            }
            reload={reload}
          />
        </ForToken>
      ) : (
        <HKWSpinner />
      )}
      {dialog && (
        <ForToken key={dialog.number} token={dialog.token}>
          {dialog.draw({ token: dialog.token, onClose: () => setDialog(undefined), reload })}
        </ForToken>
      )}
    </>
  );
}

/** What is inside speaks of this card alone, also once another one lies in its place. */
function ForToken({ token, children }: { token: TokenDto; children: ReactNode }) {
  const { ipcInvoke, ipcMsg } = useContext(IPCContext);
  const tokenInvoke = useMemo(() => invokeFor(ipcInvoke, token), [ipcInvoke, token]);
  const value = useMemo(() => ({ ipcInvoke: tokenInvoke, ipcMsg }), [tokenInvoke, ipcMsg]);
  return <IPCContext value={value}>{children}</IPCContext>;
}

/** Each kind of token has its view. */
function TokenUX(props: TokenUXProps) {
  if (props.token.isQRE()) return <QRETokenUX {...props} />;
  return props.token.isHVL() ? <HVLTokenUX {...props} /> : <BaseTokenUX {...props} />;
}
