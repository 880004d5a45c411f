import type { Variant } from 'dbus-next';
import type { SessionBus } from './session-bus';

const PORTAL = 'org.freedesktop.portal.Desktop';
const SETTINGS = 'org.freedesktop.portal.Settings';
const KEY = ['org.freedesktop.appearance', 'color-scheme'] as const;
const PREFERS_DARK = 1;

/** Tells at once and at each change whether the desktop prefers dark colours. Fails where it doesn't say. */
export async function watchTheme(bus: SessionBus, onChange: (isDark: boolean) => void): Promise<void> {
  const settings = (await bus.object(PORTAL, '/org/freedesktop/portal/desktop')).getInterface(SETTINGS);
  settings.on('SettingChanged', (group: string, key: string, value: Variant) => {
    if (group === KEY[0] && key === KEY[1]) onChange(value.value === PREFERS_DARK);
  });
  // The older call wraps the value in a second variant.
  const value: Variant = await bus.answer(settings['Read']!(...KEY));
  onChange((value.value as Variant).value === PREFERS_DARK);
}
