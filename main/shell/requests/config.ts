import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../common/is-record';
import { defaultSession } from '../../../platform/network';
import { ConfigManager } from '../../core/config/config-manager';
import { ProxyManager } from '../../core/net/proxy-manager';
import { type Events, IPCCmd, type IPCReply } from './request';

const EVENTS: Events<'Config'> = {
  Get: () => ConfigManager.getInstance().getPartial(),
  Export: () => ConfigManager.getInstance().export(),
  async Update({ config }) {
    if (!isRecord(config)) throw new Error('No config found in parameter.');
    const { setting, keystores } = config;
    // Once stored, a language that is no text would keep the program from starting.
    if (isRecord(setting) && typeof (setting.locale ?? '') !== 'string') throw new Error('Invalid language');
    if (keystores && !hasKnownLibraries(keystores)) throw new Error('Invalid key stores');
    ConfigManager.getInstance().update(config);
    if (isRecord(setting) && setting.proxySettings) {
      await ProxyManager.getInstance().setProxyToSession(defaultSession);
    }
  },
};

/** Reads, changes and exports the configuration as far as the dashboard may. */
export class IPCHandleConfig extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (!parameter) return this.failed('No parameter found.');
    const run = this.pick(EVENTS);
    return run ? this.attempt(() => run(parameter)) : this.failed(`Invalid event: ${parameter.event}`);
  }
}

/** A library runs inside this program: the settings files alone say which one serves a key store. */
function hasKnownLibraries(keystores: unknown): boolean {
  const known = ConfigManager.getInstance().getConfig().keystores;
  const isKnown = (entry: unknown) =>
    isRecord(entry) &&
    known.some(({ id, driver }) => id === entry.id && isDeepStrictEqual(driver, entry.driver));
  return Array.isArray(keystores) && keystores.every(isKnown);
}
