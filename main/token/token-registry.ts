import { KeyStoreIds } from '../../common/enums';
import { currentCaller } from '../core/caller';
import type { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { t } from '../locales';
import type { BaseToken } from './base-token';
import type { DeviceToken } from './kinds/device-token';
import { HVLToken } from './kinds/hvl-token';
import { HVQREToken } from './kinds/hvqre-token';
import type { HWModule } from './modules/hw-module';

const log = Logger.getLogger('TokenManager');

/** All key stores, their loaded libraries and their tokens, in the order in which they came. */
export class TokenRegistry {
  /** By key store id. One without a module is switched off, or its library didn't load. */
  readonly keystores = new Map<string, KeyStore>();
  /** By key store id. */
  readonly modules = new Map<string, HWModule>();
  /** By token id. The device token is never among them. */
  readonly tokens = new Map<string, BaseToken>();
  deviceToken?: DeviceToken;

  /** The software key store, then the stores of the operating system, then all others. */
  getTokens(): BaseToken[] {
    const { HVSWKS, WINOS, TPM, MACOS } = KeyStoreIds;
    const system = [...(Misc.isWin() ? [WINOS, TPM] : []), ...(Misc.isMac() ? [MACOS] : [])];
    const first = [HVSWKS, ...system].map((id) => this.getTokenByKeyStoreId(id));
    const special: string[] = [HVSWKS, WINOS, TPM, MACOS];
    const others = [...this.tokens.values()].filter(({ keyStoreId }) => !special.includes(keyStoreId));
    return [...first.filter((token) => token !== undefined), ...others];
  }

  /** Throws the text for the user when there is none, or another one than when the caller's request came. */
  getToken(tokenId: string): BaseToken {
    const token = this.tokens.get(tokenId);
    if (!token) {
      log.error(`getToken():Token Not Found for ${tokenId}`);
      throw new Error(t('error.no-token-found', { ksIds: tokenId }));
    }
    const meant = currentCaller().places?.get(tokenId);
    if (meant !== undefined && meant !== token.hash) throw new Error(t('error.token-exchanged'));
    return token;
  }

  /** For the caller of a request that names a token by its id, which is a place. */
  getPlaces(): Map<string, string> {
    return new Map([...this.tokens].map(([id, { hash }]) => [id, hash]));
  }

  getDeviceToken(): DeviceToken | undefined {
    return this.deviceToken;
  }

  /** The token of the software key store. */
  getHVLToken(): HVLToken | undefined {
    const [token] = this.findTokenByKeyStoreId(KeyStoreIds.HVSWKS);
    return token instanceof HVLToken ? token : undefined;
  }

  /** The token of the document-signing agent. */
  getQREToken(): HVQREToken | undefined {
    const [token] = this.findTokenByKeyStoreId(KeyStoreIds.PWK);
    return token instanceof HVQREToken ? token : undefined;
  }

  findTokenByKeyStoreId(keyStoreId: string): BaseToken[] {
    return [...this.tokens.values()].filter((token) => token.keyStoreId === keyStoreId);
  }

  /** Of several the last, as in the next two. */
  getTokenByKeyStoreId(keyStoreId: string): BaseToken | undefined {
    return this.findTokenByKeyStoreId(keyStoreId).at(-1);
  }

  getTokenByLabel(label: string): BaseToken | undefined {
    return [...this.tokens.values()].findLast((token) => token.label === label);
  }

  getTokenByHash(hash: string): BaseToken | undefined {
    return [...this.tokens.values()].findLast((token) => token.hash === hash);
  }

  getKeyStore(keyStoreId: string): KeyStore | undefined {
    return this.keystores.get(keyStoreId);
  }

  getKeyStores(): KeyStore[] {
    return [...this.keystores.values()];
  }

  getModules(): HWModule[] {
    return [...this.modules.values()];
  }
}
