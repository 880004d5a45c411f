/*
 * Builds the tray menu as plain data and carries out the clicks on its entries. Labels, check
 * marks and the presence of the update submenu are fixed at the moment of building, so a later
 * change of the configuration shows once the menu is built again. The click handlers write the new
 * setting through ConfigManager. A change of language goes on from there to the translator, the
 * menu and the windows, in that order.
 */
import { IPCMessage } from '../../common/ipc-message';
import { desktop } from '../../platform/desktop';
import type { Menu, MenuItem } from '../../platform/desktop/types';
import { UpdateService } from '../automation/updates/update-service';
import { ConfigManager } from '../core/config/config-manager';
import { LANG_MAP } from '../core/context-utils';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { startTranslator, t } from '../locales';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';

const log = Logger.getLogger('DefaultMenu');

/** The tray's menu, the same on every platform. */
export class MenuFactory {
  static create(): Menu {
    return DefaultMenu.create();
  }
}

/** The menu's entries and what a click on them does, built anew from the present configuration. */
export class DefaultMenu {
  static create(): Menu {
    const { setting } = ConfigManager.getInstance().getConfig();
    // With blockUpdate set, the spread of an empty list leaves no gap: five entries instead of
    // six.
    return [
      {
        type: 'item',
        label: t('menu.dashboard'),
        click: () => AppContext.getInstance().openWaitFocusDashboard(),
      },
      ...(setting.blockUpdate ? [] : [DefaultMenu.createUpdateMenu()]),
      DefaultMenu.createLangMenu(),
      { type: 'item', label: t('menu.about'), click: () => DefaultMenu.clickAbout() },
      { type: 'separator' },
      { type: 'quit', label: t('menu.exit') },
    ];
  }

  private static createUpdateMenu(): MenuItem {
    const { setting } = ConfigManager.getInstance().getConfig();
    // The box can be clicked as long as autoUpdateSource is 'config'. With another source it still
    // shows the state, but greyed out.
    return {
      type: 'submenu',
      label: t('menu.update'),
      items: [
        {
          type: 'checkbox',
          label: t('menu.enable-auto-update'),
          checked: setting.autoUpdate,
          enabled: setting.autoUpdateSource === 'config',
          click: () => DefaultMenu.clickAutoUpdate(),
        },
        { type: 'item', label: t('menu.check-updates'), click: () => DefaultMenu.createUpdateDialog() },
      ],
    };
  }

  static createLangMenu(): MenuItem {
    const { locale } = ConfigManager.getInstance().getConfig().setting;
    // The comparison is exact, so a locale that LANG_MAP doesn't hold leaves each box unchecked.
    return {
      type: 'submenu',
      label: t('menu.language'),
      items: LANG_MAP.map(({ code, localName }) => ({
        type: 'checkbox',
        label: localName,
        checked: code === locale,
        click: () => DefaultMenu.changeLang(code),
      })),
    };
  }

  static clickAutoUpdate(): void {
    const { setting } = ConfigManager.getInstance().getPartial();
    const { autoUpdateSource } = setting;
    // The opposite of what getPartial holds, not of the check mark on display. A value that is
    // absent there counts as off and becomes true.
    const autoUpdate = !setting.autoUpdate;
    ConfigManager.getInstance().update({ setting: { autoUpdate, autoUpdateSource } });
    log.info(`clickAutoUpdate(): Changed autoUpdate setting to=${autoUpdate}`);
  }

  static async createUpdateDialog(): Promise<void> {
    const answer = await desktop().showMessageBox({
      type: 'info',
      title: t('dialog.update.check'),
      message: t('dialog.update.check-msg'),
      buttons: ['Yes', 'No'],
      icon: AppContext.getInstance().aboutIconPath,
    });
    // The answer is the index in buttons: 0 is 'Yes', and with 1 nothing happens.
    if (answer === 0) await UpdateService.getInstance().checkForUpdates(true);
  }

  static async clickAbout(): Promise<void> {
    const { productName, version, aboutIconPath } = AppContext.getInstance();
    await desktop().showMessageBox({
      type: 'info',
      title: productName,
      message: `${productName} ${version}${Misc.isMac() ? ` (${process.arch})` : ''}`,
      detail: t('about.copyright', { endyear: String(new Date().getFullYear()) }),
      icon: aboutIconPath,
    });
  }

  static async changeLang(langCode: string): Promise<void> {
    // First, for it fails on a full disk: the language then stays as it is everywhere.
    ConfigManager.getInstance().update({ setting: { locale: langCode } });
    // Must come before updateMenu, because the labels are translated while the menu is built.
    startTranslator(langCode);
    AppContext.getInstance().updateMenu();
    // Last, so that a failed sending leaves the configuration, the translator and the menu already
    // changed over.
    await IPCClient.send(IPCMessage.create('Menu', { type: 'I18n', event: 'Update', langCode }));
  }
}
