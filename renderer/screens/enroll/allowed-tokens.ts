import type { TFunction } from 'i18next';
import { KeyStoreIds, PolicyKSType } from '../../../common/enums';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';

/** The tokens that a profile allows by its list of key stores. */
export function findAllowedTokens(
  tokens: readonly TokenDto[],
  allowedKeyStores: readonly string[],
): TokenDto[] {
  return tokens.filter((token) => allowedKeyStores.some((entry) => isAllowed(token, entry)));
}

function isAllowed({ keyStoreName, removable }: TokenDto, entry: string): boolean {
  switch (entry) {
    case PolicyKSType.OSKS:
      return (
        (Misc.isWin() && keyStoreName === KeyStoreIds.WINOS) ||
        (Misc.isMac() && keyStoreName === KeyStoreIds.MACOS)
      );
    case PolicyKSType.TPM:
      return Misc.isWin() && keyStoreName === KeyStoreIds.TPM;
    case PolicyKSType.ANY_HARDWARE:
      return removable;
    default:
      return keyStoreName === entry;
  }
}

/** What the user can do when no token is allowed. */
export function explainNoToken(allowedKeyStores: readonly string[], t: TFunction): string {
  if (allowedKeyStores.length === 0) {
    return t('enroll.malformed-profile', { reason: 'allowedKeyStores is empty' });
  }
  if (allowedKeyStores.length === 1 && allowedKeyStores[0] === PolicyKSType.TPM) {
    return t(Misc.isMac() ? 'enroll.tpm-not-supported' : 'enroll.tpm-not-available');
  }
  return t('enroll.insert-token', { keyStores: allowedKeyStores.join(' | ') });
}
