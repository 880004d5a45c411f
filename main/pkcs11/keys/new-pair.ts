import { v7 as uuidv7 } from 'uuid';
import type { KeyType } from '../../../platform/cryptoki/constants';
import type { ModuleLogger } from '../../core/logger';
import { fromHex } from './der';

/** What the templates of a new key pair begin with in every family. Tokens get the attributes in their order. */
export function newPair(family: string, keyType: KeyType, keyId: string, logger: ModuleLogger) {
  const uuid = uuidv7();
  const id = fromHex(keyId);
  logger.debug(`getTemplateForKeyGen():uuid=${uuid} id=${keyId}`);
  return {
    pub: { keyType, label: `${family}-PUBLIC-${uuid}`, id },
    prv: { keyType, label: `${family}-PRIVATE-${uuid}`, id, token: true, private: true, sensitive: true },
  };
}
