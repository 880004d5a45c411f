import type { TFunction } from 'i18next';
import { KeyStoreIds, KeyTypeStr } from '../../../common/enums';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import type { DropdownSelectItem } from '../../foundation/widgets';

/** Whether the token takes a PIN of this length, and if not, why. */
export function isValidPIN(token: TokenDto, pin: string, t: TFunction): { valid: boolean; error: string } {
  const { minPinLen: min, maxPinLen: max } = token.tokenInfo;
  const refuse = (error: string) => ({ valid: false, error });
  if (pin === '') return refuse(t('input.required'));
  if (pin.length < min) return refuse(t('input.too-short', { min }));
  if (pin.length > max) return refuse(t('input.too-long', { max }));
  return { valid: true, error: '' };
}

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
  if (keyType === KeyTypeStr.ML_DSA || keyType === KeyTypeStr.SLH_DSA) {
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

/** The first build of Windows that can use post-quantum certificates. */
export const MIN_WINDOWS_PQC_BUILD = 26100;

/** The build in a version such as "10.0.26100.1742"; undefined when there is none. */
export function getWindowsBuildNumber(osBuildVersion: string | undefined): number | undefined {
  const numbers = (osBuildVersion ?? '').split('.').map((piece) => Number.parseInt(piece, 10));
  return numbers.filter((number) => !Number.isNaN(number))[2];
}

/** Takes what the diagnostics say of the operating system. */
export function isPQCSupportedByOS(osName: string | undefined, osBuildVersion: string | undefined): boolean {
  const name = (osName ?? '').toLowerCase();
  if (name.includes('mac')) return false;
  if (!name.includes('windows')) return true;
  return (getWindowsBuildNumber(osBuildVersion) ?? MIN_WINDOWS_PQC_BUILD) >= MIN_WINDOWS_PQC_BUILD;
}
