import type { ProxyAuthInfo } from '../../../common/configuration';
import { type Credentials, defaultSession, type LoginRequest, NetError } from '../../../platform/network';
import { getProxySettings } from '../config/config-manager';
import { Logger } from '../logger';

const log = Logger.getLogger('NetworkManager');

type ProxyAddress = Pick<LoginRequest, 'host' | 'port'>;

/**
 * Answers the proxies that one request meets. The configured credentials are given once: a second demand means that
 * the proxy has refused them.
 */
export function answerProxy(): (login: LoginRequest) => Credentials | undefined {
  let isTried = false;
  return (login) => {
    log.info(`fetch():login event authInfo: ${JSON.stringify(login)}`);
    if (!login.isProxy) {
      log.warn('fetch():Unknown login event');
      return undefined;
    }
    if (isTried) {
      log.error('fetch():login event: Proxy authentication failed');
      throw new NetError('ERR_PROXY_CONNECTION_FAILED');
    }
    isTried = true;
    const authInfo = getProxyLogin(login);
    if (!authInfo?.userName || !authInfo.password) {
      log.error('fetch():login event: Proxy required authentication but no credentials found');
      throw new NetError(missingLogin(login));
    }
    return { userName: authInfo.userName, password: authInfo.password };
  };
}

/** The configured name and password, unless the network alone has named the proxy: it can be anybody's. */
export function getProxyLogin(proxy: ProxyAddress): ProxyAuthInfo | undefined {
  if (defaultSession.isAnnounced(proxy)) return undefined;
  const authInfo = getProxySettings(true)?.authInfo;
  return authInfo?.type === 'basic' ? authInfo : undefined;
}

/** The error of a proxy that wants a log-in and gets none. Only one that the settings don't name has to be entered there. */
export function missingLogin(proxy: ProxyAddress): NetError['code'] {
  return defaultSession.isAnnounced(proxy) ? 'ERR_PROXY_AUTH_REQUESTED' : 'ERR_TUNNEL_CONNECTION_FAILED';
}
