import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../common/is-record';
import { defaultSession } from '../../../platform/network';
import { ConfigManager } from '../../core/config/config-manager';
import { Misc } from '../../core/misc';
import { ProxyManager } from '../../core/net/proxy-manager';
import { IPCCmd, type IPCReply } from './request';

/** Reads, changes and exports the configuration as far as the dashboard may. */
export class IPCHandleConfig extends IPCCmd {
  async execute(): Promise<IPCReply> {
    try {
      return await this.run();
    } catch (error) {
      return this.failed(Misc.getErrMsg(error));
    }
  }

  private async run(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (!parameter) return this.failed('No parameter found.');
    switch (parameter.event) {
      case 'Get':
        return this.done(ConfigManager.getInstance().getPartial());
      case 'Export':
        return this.done(ConfigManager.getInstance().export());
      case 'Update': {
        const { config } = parameter;
        if (!isRecord(config)) return this.failed('No config found in parameter.');
        const { setting, keystores } = config;
        // Once stored, a language that is no text would keep the program from starting.
        if (isRecord(setting) && typeof (setting.locale ?? '') !== 'string')
          return this.failed('Invalid language');
        if (keystores && !hasKnownLibraries(keystores)) return this.failed('Invalid key stores');
        ConfigManager.getInstance().update(config);
        if (isRecord(setting) && setting.proxySettings) {
          await ProxyManager.getInstance().setProxyToSession(defaultSession);
        }
        return this.done();
      }
      default:
        return this.failed(`Invalid event: ${parameter.event}`);
    }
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
