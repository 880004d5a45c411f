import { isDeepStrictEqual } from 'node:util';
import type { ProxyAuthInfo } from '../../../common/configuration';
import { type Credentials, defaultSession, type LoginRequest, NetError } from '../../../platform/network';
import { getProxySettings } from '../config/config-manager';
import { Logger } from '../logger';

const log = Logger.getLogger('NetworkManager');

type ProxyAddress = Pick<LoginRequest, 'host' | 'port'>;

/** The time in which a proxy isn't given the password that it has refused. */
interface Rest {
  lengthMs: number;
  endsAt: number;
}

/**
 * Many companies lock the account of somebody who comes with a wrong password five times within half an hour. The checks
 * come back every few minutes, and two requests go out side by side, so each rest is at least that long.
 */
const FIRST_REST_MS = 1_800_000;
const LONGEST_REST_MS = 3_600_000;

const rests = new Map<string, Rest>();

const keyOf = ({ host, port }: ProxyAddress) => `${host}:${port}`;

const isResting = (proxy: ProxyAddress) => (rests.get(keyOf(proxy))?.endsAt ?? 0) > performance.now();

/** Answers a proxy that demands a log-in. */
export function answerProxy(login: LoginRequest): Credentials | undefined {
  log.info(`fetch():login event authInfo: ${JSON.stringify(login)}`);
  if (!login.isProxy) {
    log.warn('fetch():Unknown login event');
    return undefined;
  }
  if (login.isRefused) throw new NetError(noteRefusal(login));
  const authInfo = getProxyLogin(login);
  if (authInfo) return { userName: authInfo.userName, password: authInfo.password };
  log.error('fetch():login event: Proxy required authentication but no credentials found');
  throw new NetError(missingLogin(login));
}

/** The configured name and password, unless the network alone has named the proxy: it can be anybody's. */
export function getProxyLogin(proxy: ProxyAddress): ProxyAuthInfo | undefined {
  return defaultSession.isAnnounced(proxy) || isResting(proxy) ? undefined : configuredLogin();
}

export function configuredLogin(): ProxyAuthInfo | undefined {
  const authInfo = getProxySettings(true)?.authInfo;
  // A password that can't be read any more is empty. The proxy would count it as a wrong one.
  return authInfo?.type === 'basic' && authInfo.userName && authInfo.password ? authInfo : undefined;
}

/** The error of a proxy that wants a log-in and gets none. Only one that no setting names has to be entered there. */
export function missingLogin(proxy: ProxyAddress): NetError['code'] {
  if (isResting(proxy)) return 'ERR_PROXY_CONNECTION_FAILED';
  return defaultSession.isAnnounced(proxy) ? 'ERR_PROXY_AUTH_REQUESTED' : 'ERR_TUNNEL_CONNECTION_FAILED';
}

/** The error of a proxy that has refused name and password: those of the settings, unless `refused` holds them. */
export function noteRefusal(proxy: ProxyAddress, refused = configuredLogin()): NetError['code'] {
  log.error('fetch():login event: Proxy authentication failed');
  // The user may have stored the right ones while the request was under way.
  const isStored = isDeepStrictEqual(refused, configuredLogin());
  // Requests that went out side by side are refused one after the other.
  if (isStored && !isResting(proxy)) rests.set(keyOf(proxy), nextRest(rests.get(keyOf(proxy))));
  return 'ERR_PROXY_CONNECTION_FAILED';
}

function nextRest(last: Rest | undefined): Rest {
  const now = performance.now();
  // Whoever hears nothing for so long after a rest has had a password that was taken.
  const isSameTrouble = last !== undefined && now < last.endsAt + LONGEST_REST_MS;
  const lengthMs = isSameTrouble ? Math.min(2 * last.lengthMs, LONGEST_REST_MS) : FIRST_REST_MS;
  return { lengthMs, endsAt: now + lengthMs };
}

/** The settings were stored: they are tried again, also unchanged, as the account may be open again. */
export function forgetRefusals(): void {
  rests.clear();
}
