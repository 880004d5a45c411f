import { isRecord } from '../../../common/is-record';

/** Name the first place in a settings file that its readers could not cope with. */

const SECTIONS = ['setting', 'logger'];
const LISTS = ['services', 'keystores', 'caches', 'jobs'];

/** People also write null for what they don't need. */
const isOtherThanRecord = (value: unknown) => (value ?? undefined) !== undefined && !isRecord(value);

export function findConfigFault(config: Record<string, unknown>): string | undefined {
  const section = SECTIONS.find((name) => isOtherThanRecord(config[name]));
  if (section) return `"${section}" holds no object`;
  for (const name of LISTS) {
    const list = config[name];
    const index = Array.isArray(list) ? list.findIndex((entry) => !isRecord(entry)) : -1;
    if (index >= 0) return `"${name}[${index}]" is no object`;
  }
  const { setting } = config;
  if (isRecord(setting) && typeof (setting.locale ?? '') !== 'string')
    return '"setting.locale" holds no text';
  return findProxyFault(setting);
}

export function findOverlayFault({ setting }: Record<string, unknown>): string | undefined {
  return findProxyFault(setting);
}

function findProxyFault(setting: unknown): string | undefined {
  const proxy = isRecord(setting) ? setting.proxySettings : undefined;
  if (!isRecord(proxy)) return undefined;
  const at = '"setting.proxySettings';
  const part = ['authInfo', 'customProxy'].find((name) => isOtherThanRecord(proxy[name]));
  if (part) return `${at}.${part}" holds no object`;
  if (proxy.type !== 'custom') return undefined;
  const custom = isRecord(proxy.customProxy) ? proxy.customProxy : {};
  const needed = custom.type === 'pac' ? ['pacFileURL'] : ['server', 'port'];
  // Administrators also write a port as a number.
  const missing = needed.find(
    (name) => typeof custom[name] !== 'string' && !(name === 'port' && typeof custom.port === 'number'),
  );
  return missing && `${at}.customProxy.${missing}" holds no text`;
}
