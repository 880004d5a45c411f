import { currentCaller } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { type FetchRequest, type FetchResponse, NetworkManager } from '../../core/net/network-manager';

/** One request to an address that a certificate names. */
export function download(request: FetchRequest): Promise<FetchResponse> {
  const { timeoutSec } = ConfigManager.getInstance().getConfig().setting.hvTlsClient;
  return NetworkManager.getInstance().fetch({
    ...request,
    timeout: timeoutSec,
    signal: currentCaller().stop,
  });
}
