/*
 * Holds tokens, configuration and users in React state and hands them, with the operations on
 * them, to everything inside through `AppContext`. The first load runs behind a spinner, and the
 * children are drawn only when it has ended. Later changes come through `loadContexts`,
 * `updateConfig` or the news of the main process, and all end in the same state setters. Failed
 * loads become toasts, so a window opens even when a part is lacking.
 */
import { type ReactNode, useContext, useMemo, useState } from 'react';
import type { PartialConfiguration } from '../../common/configuration';
import { IPCMessage } from '../../common/ipc-message';
import type { UserInfo } from '../../common/user-info';
import { Spinner } from '../kit';
import { later } from '../kit/later';
import { AppContext, type AppContextValue, ContextType } from './app-context';
import { IPCClient } from './client/ipc-client';
import { IPCException } from './client/ipc-exception';
import { downloadFrom } from './download';
import { windowHistory } from './history';
import { i18n, switchLanguage } from './i18n';
import { IPCContext, type IPCInvoke } from './ipc-context';
import { Misc } from './misc';
import type { FailedLink, OpenLinkFailedProps } from './open-link-failed';
import type { TokenDto } from './records/token-dto';
import { ToastContext } from './toast-context';
import { useLatest } from './use-latest';
import { useMainProcessNews } from './use-main-process-news';
import { useNewestAnswer } from './use-newest-answer';
import { useStart } from './use-screen-tools';
import './window.css';

const OpenLinkFailed = later<OpenLinkFailedProps>(async () => (await import('./on-demand')).OpenLinkFailed);

/** Users come from the web service, and nobody's keys wait for that. */
const USERS_PATIENCE_MS = 3000;
const USERS_RETRY_MS = 20_000;

export interface AppProviderProps {
  /** Leaves tokens and users out. */
  loadConfigOnly?: boolean;
  /** The first load has ended, well or not, and everything inside listens. */
  onLoad?(): void;
  children: ReactNode;
}

/** Loads the program's state for the components inside and keeps it current. */
export function AppProvider({ loadConfigOnly = false, onLoad, children }: AppProviderProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { pushToast } = useContext(ToastContext);
  const [tokens, setTokens] = useState<TokenDto[]>([]);
  const [config, setConfig] = useState<PartialConfiguration>();
  const [userInfos, setUserInfos] = useState<UserInfo[]>([]);
  const [isLoaded, setLoaded] = useState(false);
  const [isOverlay, setIsOverlay] = useState(true);
  const [failedLink, setFailedLink] = useState<FailedLink>();
  // Both are called when a load begins and give back a check. An answer is stored only if the
  // check still agrees once it has arrived.
  const beginTokenLoad = useNewestAnswer();
  const beginUserLoad = useLatest();

  // Kept as one object across redraws, because it goes into the context value below, and a new one
  // would redraw every reader.
  const operations = useMemo(() => {
    const client = IPCClient.create(ipcInvoke);

    // Turns a rejected call into a failed reply, so that those who use it have one kind of failure
    // to look at.
    const ask: IPCInvoke = async (message) => {
      try {
        return await ipcInvoke(message);
      } catch (error) {
        return { success: false, error: Misc.getErrMsg(error) };
      }
    };

    /** Goes on until it has worked, or another load has begun. */
    const loadUsers = async (isLatest: () => boolean) => {
      // The condition is asked again after each pause, which ends the retries of a load that a
      // newer one has replaced. Otherwise every reload during an outage would leave one more loop
      // running.
      for (let isFirst = true; isLatest(); isFirst = false) {
        try {
          const users = await client.getUserInfos();
          // Another load may have begun while this one waited for its answer.
          if (isLatest()) setUserInfos(users);
          return;
        } catch (error) {
          // A program without sign-in has no users; that is no failure to report.
          if (error instanceof IPCException && error.what === 'Unknown Command') return;
          // Only the first failure is told; otherwise a toast would come up every 20 seconds for
          // as long as the service is away.
          if (isFirst) pushToast({ type: 'Error', message: error });
          await Misc.delay(USERS_RETRY_MS);
        }
      }
    };

    const loaders = {
      [ContextType.CONFIG]: async () => {
        const { success, data, error } = await ask(
          IPCMessage.create('Dashboard', { type: 'Config', event: 'Get' }),
        );
        // A reply that succeeds without data counts as failed too, and an empty error text gives
        // way to the general one.
        if (!success || !data) throw new Error(error || i18n.t('error.unknown'));
        // Comes before the configuration is stored, so that what is redrawn for the new settings
        // already finds their language.
        await switchLanguage(data.setting.locale);
        setConfig(data);
      },
      [ContextType.TOKEN]: async () => {
        const counts = beginTokenLoad();
        const loaded = await client.getTokens();
        // Of two overlapping loads the slower, older one could otherwise overwrite the newer list.
        if (counts()) setTokens(loaded);
      },
      // Ends after three seconds at the latest, while `loadUsers` goes on behind it. Users that
      // arrive after, say, five seconds still reach the state, and the window has long been open
      // by then.
      [ContextType.USERINFO]: () => Promise.race([loadUsers(beginUserLoad()), Misc.delay(USERS_PATIENCE_MS)]),
    };

    const loadContexts = async (type = ContextType.ALL) => {
      const parts = type === ContextType.ALL ? Object.values(loaders) : [loaders[type]];
      const report = (error: unknown) => pushToast({ type: 'Error', message: error });
      // Each part catches its own failure, so one that fails neither stops the others nor rejects
      // the whole. The first load relies on this: it would never take the overlay away after a
      // rejection.
      await Promise.all(parts.map((load) => load().catch(report)));
    };

    return {
      loadContexts,
      async updateConfig(newConfig) {
        const reply = await ask(
          IPCMessage.create('Dashboard', { type: 'Config', event: 'Update', config: newConfig }),
        );
        // The new configuration replaces the old one as a whole and isn't merged, so callers pass
        // all of it. After a failure the old one stays.
        if (reply.success) setConfig(newConfig);
        return { success: reply.success, error: reply.error ?? '' };
      },
      exportConfig: () => ask(IPCMessage.create('Dashboard', { type: 'Config', event: 'Export' })),
      navi: windowHistory.push,
      async openLink(url, showError = true) {
        const { success, error } = await ask(
          IPCMessage.create('Dashboard', { type: 'OpenLink', event: 'Open', url }),
        );
        // With `showError` off the dialog still opens with the address, just without the reason.
        if (!success) setFailedLink({ url, error: showError ? error : '' });
      },
      async dlInstruction(profileId, instId) {
        try {
          const instructions = await client.profileInstructions(profileId);
          const instruction = instructions.find(
            // The address comes from the web service: any other kind could run in this window.
            ({ externalId, dataUri }) => /^data:/.test(dataUri ?? '') && (!instId || externalId === instId),
          );
          // Reached as well when an instruction has the right id but an address of another kind.
          if (!instruction) throw new Error(i18n.t('profile.instr-not-found'));
          downloadFrom(instruction.dataUri!, instruction.instructionFileName);
        } catch (error) {
          pushToast({ type: 'Error', message: error });
        }
      },
    } satisfies Partial<AppContextValue>;
  }, [ipcInvoke, pushToast, beginTokenLoad, beginUserLoad]);

  const { loadContexts } = operations;
  useStart(async () => {
    await loadContexts(loadConfigOnly ? ContextType.CONFIG : ContextType.ALL);
    // Set whether or not the load succeeded, so the children must cope with an absent `config`.
    setLoaded(true);
    setIsOverlay(false);
  });
  // Waits for `isLoaded` instead of following the load directly, since the children are not yet
  // drawn at that point.
  useStart(() => isLoaded && onLoad?.(), [isLoaded]);

  useMainProcessNews({ loadContexts, setConfig, setIsOverlay, setFailedLink });

  // `failedLink` is left out on purpose: opening or closing that dialog then gives the readers of
  // the context no new value.
  const value = useMemo(
    () => ({ tokens, config, userInfos, isOverlay, setIsOverlay, ...operations }),
    [tokens, config, userInfos, isOverlay, operations],
  );
  // The overlay is drawn beside the children and doesn't replace them, so they keep their state
  // while the window is busy.
  return (
    <AppContext value={value}>
      {isLoaded && children}
      {failedLink && <OpenLinkFailed link={failedLink} onClose={() => setFailedLink(undefined)} />}
      {isOverlay && (
        <div className="app-overlay" aria-busy="true">
          <Spinner />
        </div>
      )}
    </AppContext>
  );
}
