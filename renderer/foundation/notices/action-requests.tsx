import { type ReactNode, useContext, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WindowMessage } from '../../../common/ipc-message';
import { AppContext } from '../app-context';
import { IPCClient } from '../client/ipc-client';
import { IPCContext, useIPCMessage } from '../ipc-context';
import { Misc } from '../misc';
import type { CertDto } from '../records/cert-dto';
import type { CertProfile } from '../records/cert-profile';
import { ToastContext } from '../toast-context';

/** What the screens know of the scripts that run after a certificate was issued. `Run` is their record of one. */
export interface ScriptTools<Run = unknown> {
  RunScripts(props: { isRerun: boolean; cert: CertDto; runScripts: Run[]; onClose(): void }): ReactNode;
  /** The failed runs of a token, by the certificate's SPKI hash. */
  getPostActionMap(tokenId: string): Promise<ReadonlyMap<string, Run[]>>;
  ProfUtils: { actionRunToCache(profile: CertProfile, cert: CertDto): Run[] | null | undefined };
}

export interface ActionRequestsProps {
  loadScriptTools?(): Promise<ScriptTools>;
}

type RequestMessage = Extract<WindowMessage, { from: 'ActionManager' }>;
type RequestData = RequestMessage['parameter']['data'];

interface ScriptRequest {
  tools: ScriptTools;
  cert: CertDto;
  runScripts: unknown[];
  isRerun: boolean;
}

/** Does what the action of a notice leaves to this window. */
export function ActionRequests({ loadScriptTools }: ActionRequestsProps) {
  const { t } = useTranslation();
  const { ipcInvoke } = useContext(IPCContext);
  const { pushToast } = useContext(ToastContext);
  const { dlInstruction } = useContext(AppContext);
  const [request, setRequest] = useState<ScriptRequest>();

  const findProfileRuns = async (tools: ScriptTools, cert: CertDto, profileId: string) => {
    try {
      const profile = await IPCClient.create(ipcInvoke).certProfile(profileId);
      if (!profile) throw new Error(t('notice.error.profile-not-found'));
      return tools.ProfUtils.actionRunToCache(profile, cert);
    } catch (error) {
      throw new Error(t('notice.error.profile-error', { error: Misc.getErrMsg(error) }));
    }
  };

  const prepare = async ({ certSpkiHash = '', tokenId, profileId }: RequestData): Promise<ScriptRequest> => {
    if (!tokenId && !profileId) throw new Error(t('notice.error.tokenid-is-null'));
    // The main process calls an unknown hash a failure.
    const cert = await IPCClient.create(ipcInvoke)
      .getCertificateBySpkiHash(certSpkiHash)
      .catch(() => null);
    if (!cert) throw new Error(t('notice.error.cert-not-found'));
    const tools = await loadScriptTools?.();
    const runScripts =
      tools &&
      (profileId
        ? await findProfileRuns(tools, cert, profileId)
        : (await tools.getPostActionMap(tokenId!)).get(certSpkiHash));
    if (!tools || !runScripts?.length) throw new Error(t('notice.error.scripts-not-found'));
    return { tools, cert, runScripts, isRerun: !profileId };
  };

  useIPCMessage(({ from, parameter }) => {
    if (from !== 'ActionManager') return;
    const { actionType, data } = parameter;
    switch (actionType) {
      case 'DLInstructionAction':
        if (data.profileId) void dlInstruction(data.profileId);
        break;
      case 'RunScriptsAction':
        prepare(data).then(setRequest, (error) => pushToast({ type: 'Error', message: error }));
        break;
    }
  });

  if (!request) return null;
  const { tools, ...props } = request;
  // A request for another certificate begins anew: the scripts of the one before aren't meant for it.
  return <tools.RunScripts key={props.cert.spkiHash} {...props} onClose={() => setRequest(undefined)} />;
}
