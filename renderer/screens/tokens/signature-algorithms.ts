import { KeyStoreIds, type KeyTypeStr } from '../../../common/enums';
import { isPostQuantum } from '../../../common/key-family';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import type { DropdownSelectItem } from '../../foundation/widgets';

/** The signature algorithms to choose from for a key on this token. */
export function getSupportedAlgos(
  token: TokenDto,
  keyType: KeyTypeStr,
  calledFrom: 'genSign' | 'GenCsrModal',
): DropdownSelectItem<string>[] {
  return algorithmNames(token, keyType, calledFrom === 'GenCsrModal').map((name) => ({
    id: `${calledFrom}-signAlgo-id-${name}`,
    label: name,
    value: name,
  }));
}

function algorithmNames(token: TokenDto, keyType: KeyTypeStr, isForRequest: boolean): string[] {
  if (isPostQuantum(keyType)) {
    // Requests are never signed over a pre-hash. Elsewhere each family is an algorithm by itself.
    return isForRequest ? [keyType] : token.getAvailableSignAlgo(keyType);
  }
  const isEtoken = token.keyStoreId.toUpperCase().includes(KeyStoreIds.ETOKEN);
  const digests = token.getAvailableHashAlgo().filter((digest) => !(isEtoken && digest === 'SHA1'));
  // Windows' own key stores know no RSA-PSS with SHA-3.
  const hasPssWithSha3 = !(Misc.isWin() && (token.isOSKS() || token.isTPM()));
  return token
    .getAvailableSignAlgo(keyType)
    .flatMap((family) => digests.map((digest) => token.getSignAlgoName(digest, family, hasPssWithSha3)))
    .filter((name) => name !== '');
}
