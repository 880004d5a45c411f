import type { TFunction } from 'i18next';
import type { TokenDto } from '../../../foundation/records/token-dto';

/** Whether the token takes a PIN of this length, and if not, why. */
export function isValidPIN(token: TokenDto, pin: string, t: TFunction): { valid: boolean; error: string } {
  const { minPinLen: min, maxPinLen: max } = token.tokenInfo;
  const refuse = (error: string) => ({ valid: false, error });
  if (pin === '') return refuse(t('input.required'));
  if (pin.length < min) return refuse(t('input.too-short', { min }));
  if (pin.length > max) return refuse(t('input.too-long', { max }));
  return { valid: true, error: '' };
}
