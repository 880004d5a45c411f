import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import type { OverlayMessage } from '../../common/channels';
import type { PartialConfiguration } from '../../common/configuration';
import { ContextPath } from '../../common/context-path';
import type { TokenMessage } from '../../common/token-message';
import { ContextType } from './app-context';
import { useReceive } from './bridge';
import { getContextPath, untilDialogsClose, windowHistory } from './history';
import { switchLanguage } from './i18n';
import { useIPCMessage } from './ipc-context';
import type { FailedLink } from './open-link-failed';
import { ToastContext } from './toast-context';

/** The main process still works on the expiry when it reports it. */
const EXPIRY_TOAST_DELAY_MS = 3000;

const SIGN_IN_TEXTS = new Map<string | undefined, string>([
  ['SYNCUSER', 'sign-in.sync-success'],
  ['REAUTH', 'sign-in.reauth-success'],
]);

interface Consumers {
  loadContexts(type?: ContextType): Promise<void>;
  setConfig(config: PartialConfiguration): void;
  setIsOverlay(on: boolean): void;
  setFailedLink(link: FailedLink | undefined): void;
}

/** Keeps the window's state in step with what the main process tells, and tells the user what he should know. */
export function useMainProcessNews({
  loadContexts,
  setConfig,
  setIsOverlay,
  setFailedLink,
}: Consumers): void {
  const { t } = useTranslation();
  const { pushToast } = useContext(ToastContext);

  const describeTokens = (message: TokenMessage): string => {
    switch (message.event) {
      case 'RemovableTokens':
        return message.tokens
          .filter(({ event }) => event !== 'update')
          .map(({ tokenLabel, event }) => {
            const text = event === 'inserted' ? 'token.removable.inserted' : 'token.removable.removed';
            return t('token.removable.msg', { tokenLabel, event: t(text) });
          })
          .join('');
      case 'LoginSessions': {
        const last = message.tokens.at(-1);
        return last ? t('token.logout.msg.session-epx', { tokenName: last.tokenLabel }) : '';
      }
      case 'Update':
        return '';
    }
  };

  useIPCMessage(({ from, parameter }) => {
    switch (from) {
      case 'TokenManager': {
        const message = describeTokens(parameter);
        if (message) pushToast({ title: t('toast.default-title'), message });
        void loadContexts(ContextType.TOKEN);
        break;
      }
      case 'ConfigManager':
        setConfig(parameter.config);
        break;
      case 'Menu':
        void switchLanguage(parameter.langCode);
        break;
      case 'AppContext':
        void reloadWindow();
        break;
      case 'DeviceManager': {
        const { userName } = parameter;
        if (!userName) break;
        const message = t('warn.device-cert-expired', { userName });
        const toast = { type: 'Warning', title: t('toast.default-title'), message } as const;
        setTimeout(() => pushToast(toast), EXPIRY_TOAST_DELAY_MS);
        break;
      }
      case 'UserInfoManager':
        void loadContexts(ContextType.USERINFO);
        break;
      case 'AuthManager':
        setFailedLink(parameter.event === 'Failed' ? parameter : undefined);
        break;
    }
  });

  useReceive('recv-sso', async ({ success, error, useCase }) => {
    if (!success) {
      pushToast({ type: 'Error', message: t('sign-in.error', { errormsg: error }) });
      return;
    }
    await loadContexts();
    pushToast({ type: 'Success', message: t(SIGN_IN_TEXTS.get(useCase) ?? 'sign-in.success') });
    await untilDialogsClose();
    windowHistory.push(ContextPath.DASHBOARD);
  });
  useReceive('recvoverlay', (text) => {
    const { parameter }: OverlayMessage = JSON.parse(text);
    setIsOverlay(parameter.overlay);
  });
}

/** It then shows the same page again. */
async function reloadWindow(): Promise<void> {
  await untilDialogsClose();
  window.location.replace(`/?${new URLSearchParams({ page: getContextPath() })}`);
}
