import { useContext } from 'react';
import type { PartialConfiguration } from '../../../common/configuration';
import { IPCMessage } from '../../../common/ipc-message';
import type { Result } from '../../../common/result';
import { AppContext, ContextType } from '../../foundation/app-context';
import { IPCContext } from '../../foundation/ipc-context';

export interface StoredConfig {
  /** It holds the proxy password as plain text: never log it. */
  readConfig(): Promise<PartialConfiguration | undefined>;
  /** Changes what is stored by now, and nothing else. Without an answer nothing could be read, nor was stored. */
  changeConfig(change: (config: PartialConfiguration) => void): Promise<Result | undefined>;
}

export function useStoredConfig(): StoredConfig {
  const { ipcInvoke } = useContext(IPCContext);
  const { updateConfig, loadContexts } = useContext(AppContext);

  const readConfig = async () => {
    const { success, data } = await ipcInvoke(
      IPCMessage.create('Dashboard', { type: 'Config', event: 'Get' }),
    );
    return success && data ? data : undefined;
  };
  return {
    readConfig,
    async changeConfig(change) {
      const config = await readConfig();
      if (!config) return undefined;
      change(config);
      const result = await updateConfig(config);
      if (result.success) await loadContexts(ContextType.CONFIG);
      return result;
    },
  };
}
