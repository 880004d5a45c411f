/*
 * Builds the menu of the window from the signed-in users, the configuration and the pages that
 * exist, and carries out what its entries ask for. Users and configuration come from the app
 * context, and opening the menu loads the users again, so entries can change while it is open.
 * Results are told in toasts. Signing out takes a detour: its entry only shows a dialog, and the
 * dialog's submit calls `signOut`.
 */
import { faBars, faCircleInfo, faUser } from '@fortawesome/free-solid-svg-icons';
import type { MenuProps } from 'antd';
import { useContext, useState } from 'react';
import coerce from 'semver/functions/coerce';
import gte from 'semver/functions/gte';
import { ContextPath } from '../../../common/context-path';
import type { UserInfo } from '../../../common/user-info';
import { Button, Icon, type TooltipProps } from '../../kit';
import { later } from '../../kit/later';
import { AppContext, ContextType } from '../app-context';
import { Misc } from '../misc';
import { ADVANCED_PAGES, type Pages } from '../routes';
import { useScreenTools } from '../use-screen-tools';
import type { HKWModalProps } from '../widgets/hkw-modal';
import { HeaderMenu } from './header-button';

const HKWModal = later<HKWModalProps>(async () => (await import('../on-demand')).HKWModal);
const Tooltip = later<TooltipProps>(async () => (await import('../on-demand')).Tooltip);

/** The first version of the web service that can sign a user out. */
const SIGN_OUT_VERSION = '1.4.0';

/**
 * `coerce` gives null for a version that is missing or has no number in it, and "0.0.0" then lies
 * below the limit, so no sign-out is offered. A short "1.4" is read as 1.4.0 and passes.
 */
const canSignOut = ({ hksVersion }: UserInfo) => gte(coerce(hksVersion) ?? '0.0.0', SIGN_OUT_VERSION);

/** Who is signed in, and what concerns the whole window. */
export function UserMenu({ pages }: { pages: Pages }) {
  const { client, t, pushToast } = useScreenTools();
  const { config, userInfos, updateConfig, loadContexts, navi } = useContext(AppContext);
  // True while the dialog that asks about signing out is shown, not just while the request runs.
  const [isSigningOut, setSigningOut] = useState(false);
  const isSignedIn = userInfos.length > 0;
  const userId = userInfos[0]?.id ?? '';
  const isAdvanced = config?.setting.diagnosis;
  // Signing in needs both its page and an enabled key store with this id. Before the configuration
  // is there the result is falsy, and the entry stays away.
  const canSignIn =
    pages[ContextPath.SIGN_IN] && config?.keystores.some(({ id, enable }) => id === 'HVSWKS' && enable);
  const hasAdvancedPages = ADVANCED_PAGES.some((path) => pages[path]);

  const syncUser = async () => {
    try {
      const { url } = await client.syncUser(userId);
      // With an address, the main process itself shows that the browser didn't open.
      if (!url) pushToast({ message: t('header.sync-user-redirect') });
    } catch (error) {
      pushToast({ type: 'Error', message: t('header.sync-user-failed', { error: Misc.getErrMsg(error) }) });
    }
  };

  // The result tells the dialog whether it worked. After a failure the users aren't loaded again
  // and the page stays; after a success the fresh users are awaited before the dashboard is
  // opened.
  const signOut = async () => {
    try {
      await client.signOut(userId);
    } catch (error) {
      pushToast({ type: 'Error', message: t('header.sign-out-failed', { error: Misc.getErrMsg(error) }) });
      return false;
    }
    await loadContexts(ContextType.USERINFO);
    navi(ContextPath.DASHBOARD);
    pushToast({ type: 'Success', message: t('header.sign-out-success') });
    return true;
  };

  const switchAdvanced = async () => {
    // The configuration is shared through the context, so the change is made in a deep copy.
    // Written directly, it would show up elsewhere without an update and would remain after a
    // failed one. The entry exists only with a configuration, hence the `!`.
    const changed = structuredClone(config!);
    changed.setting.diagnosis = !isAdvanced;
    const { success, error } = await updateConfig(changed);
    if (!success) {
      pushToast({ type: 'Error', message: t('header.config-update-failed') + error });
      return;
    }
    // `isAdvanced` still holds the value from before the change: if it was true, the mode has just
    // been turned off, and the text says "disabled".
    const text = isAdvanced ? 'header.disabled-advanced' : 'header.enabled-advanced';
    pushToast({ type: 'Success', message: t(text) });
    navi(ContextPath.DASHBOARD);
  };

  // The index stands in for a missing id, so that each such user still gets a key. `||` lets an
  // empty name give way to `userName`, which `??` would not.
  const users = userInfos.map((user, index) => ({
    key: `user-${user.id ?? index}`,
    type: 'group' as const,
    label: (
      <>
        <strong>{String(user.name || user.userName || '')}</strong>
        <br />
        {String(user.email ?? '')}
      </>
    ),
  }));
  const syncLabel = (
    <span className="header-menu-hint">
      {t('header.sync-user')}
      <Tooltip title={t('header.sync-user-info')} placement="left">
        <span>
          <Icon icon={faCircleInfo} />
        </span>
      </Tooltip>
    </span>
  );
  // Entries that don't apply are null, which the menu skips, so the order here is the order on the
  // screen.
  const items: MenuProps['items'] = [
    ...users,
    isSignedIn ? { key: 'line', type: 'divider' } : null,
    !isSignedIn && canSignIn
      ? { key: 'sign-in', label: t('header.sign-in'), onClick: () => navi(ContextPath.SIGN_IN) }
      : null,
    isSignedIn ? { key: 'sync', label: syncLabel, onClick: () => void syncUser() } : null,
    userInfos.some(canSignOut)
      ? { key: 'sign-out', label: t('header.sign-out'), onClick: () => setSigningOut(true) }
      : null,
    config && hasAdvancedPages
      ? {
          key: 'advanced',
          label: t(isAdvanced ? 'header.disable-advanced' : 'header.enable-advanced'),
          onClick: () => void switchAdvanced(),
        }
      : null,
    { key: 'close', label: t('header.close'), onClick: () => window.close() },
  ];
  return (
    <>
      <HeaderMenu
        title={t('header.menu')}
        icon={isSignedIn ? faUser : faBars}
        items={items}
        // The web service can end a registration, and nobody tells the windows.
        onOpen={() => void loadContexts(ContextType.USERINFO)}
      />
      {isSigningOut && (
        <HKWModal
          title={t('header.sign-out-modal.title')}
          body={t('header.sign-out-modal.body1')}
          closeAsCancel
          submitBtn={<Button type="submit">{t('button.sign-out')}</Button>}
          onSubmit={signOut}
          onClose={() => setSigningOut(false)}
        />
      )}
    </>
  );
}
