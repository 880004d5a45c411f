import { SIGN_IN_HOST } from '../../../common/sign-in-host';
import { ConfigManager } from '../../core/config/config-manager';

/** Of a web address; nothing for any other text. */
export function originOf(address: string): string | undefined {
  const { protocol, origin } = URL.canParse(address) ? new URL(address) : {};
  return protocol === 'https:' || protocol === 'http:' ? origin : undefined;
}

/** Whether the administrator has named the host of this address, or the build. */
export function isNamedHost(address: string): boolean {
  const { signIn = [] } = ConfigManager.getInstance().getConfig();
  const named = [SIGN_IN_HOST, ...signIn.map(({ hostUrl }) => hostUrl)].map((each) => originOf(each ?? ''));
  const origin = originOf(address);
  return origin !== undefined && named.includes(origin);
}
