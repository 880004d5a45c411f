import { currentCaller } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { type FetchRequest, type FetchResponse, NetworkManager } from '../../core/net/network-manager';
import { boundTimeout } from '../../server/client/api-common';

/** One request to an address that a certificate names. */
export function download(request: FetchRequest): Promise<FetchResponse> {
  const { timeoutSec } = ConfigManager.getInstance().getConfig().setting.hvTlsClient;
  return NetworkManager.getInstance().fetch({
    ...request,
    // Long lists and slow authorities may have more time than the web service.
    timeout: typeof timeoutSec === 'number' ? timeoutSec : boundTimeout(timeoutSec),
    signal: currentCaller().stop,
  });
}
