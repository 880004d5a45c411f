/*
 * Receives the messages of `ActionManager` and either passes a profile id to `dlInstruction` or
 * shows the scripts that belong to a certificate. For scripts, `prepare` gathers the certificate
 * and its runs, `show` makes them the current request, and `RunScripts` is rendered from it until
 * it is closed. A failure while gathering ends in a toast and leaves the current request as it
 * was.
 */
import { useContext, useRef, useState } from 'react';
import type { WindowMessage } from '../../../common/ipc-message';
import { AppContext } from '../app-context';
import { untilDialogsClose } from '../history';
import { useIPCMessage } from '../ipc-context';
import { Misc } from '../misc';
import type { CertDto } from '../records/cert-dto';
import { getPostActionMap, ProfUtils, type RunEntry } from '../scripts/post-action-runs';
import { RunScripts } from '../scripts/run-scripts';
import { useScreenTools } from '../use-screen-tools';

type RequestMessage = Extract<WindowMessage, { from: 'ActionManager' }>;
type RequestData = RequestMessage['parameter']['data'];

interface ScriptRequest {
  cert: CertDto;
  runScripts: RunEntry[];
  isRerun: boolean;
}

/** Does what the action of a notice leaves to this window. */
export function ActionRequests() {
  const { client, t, pushToast } = useScreenTools();
  const { dlInstruction } = useContext(AppContext);
  const [request, setRequest] = useState<ScriptRequest>();
  // A ref, because `show` must read the present value after `prepare` has finished, whichever
  // render it came from, and setting it needs no redraw.
  const hasRun = useRef(false);

  const findProfileRuns = async (cert: CertDto, profileId: string) => {
    try {
      const profile = await client.certProfile(profileId);
      if (!profile) throw new Error(t('notice.error.profile-not-found'));
      return ProfUtils.actionRunToCache(profile, cert);
    } catch (error) {
      // A missing profile is caught here too, so its text appears inside the general one.
      throw new Error(t('notice.error.profile-error', { error: Misc.getErrMsg(error) }));
    }
  };

  // A profile id takes precedence: with both ids the scripts come from the profile and `isRerun`
  // is false. With a token id alone they are looked up in the token's map by the certificate's
  // hash, and `isRerun` is true.
  const prepare = async ({ certSpkiHash = '', tokenId, profileId }: RequestData): Promise<ScriptRequest> => {
    if (!tokenId && !profileId) throw new Error(t('notice.error.tokenid-is-null'));
    // The main process calls an unknown hash a failure.
    const cert = await client.getCertificateBySpkiHash(certSpkiHash).catch(() => null);
    if (!cert) throw new Error(t('notice.error.cert-not-found'));
    const runScripts = profileId
      ? await findProfileRuns(cert, profileId)
      : (await getPostActionMap(tokenId!)).get(certSpkiHash);
    if (!runScripts?.length) throw new Error(t('notice.error.scripts-not-found'));
    return { cert, runScripts, isRerun: !profileId };
  };

  // Before anything has run, a new request replaces the old one at once. Afterwards it waits until
  // no dialog is open, and the flag is cleared for the new request.
  const show = async (next: ScriptRequest) => {
    // Scripts that run, and how they have ended, stay in view until the user closes them.
    if (hasRun.current) await untilDialogsClose();
    hasRun.current = false;
    setRequest(next);
  };

  useIPCMessage(({ from, parameter }) => {
    if (from !== 'ActionManager') return;
    const { actionType, data } = parameter;
    switch (actionType) {
      case 'DLInstructionAction':
        if (data.profileId) void dlInstruction(data.profileId);
        break;
      case 'RunScriptsAction':
        prepare(data).then(show, (error) => pushToast({ type: 'Error', message: error }));
        break;
    }
  });

  if (!request) return null;
  // A request for another certificate begins anew: the scripts of the one before aren't meant for it.
  return (
    <RunScripts
      key={request.cert.spkiHash}
      {...request}
      onRun={() => {
        hasRun.current = true;
      }}
      onClose={() => setRequest(undefined)}
    />
  );
}
