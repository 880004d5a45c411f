import * as pkijs from 'pkijs';
import { type GeneralName, toGeneralName } from '../../pki/general-name';
import type { Crl } from './crl';

/**
 * Whether a list would name the certificate if it were revoked. Authorities sign lists of other certificates, and of
 * late changes alone, with the same key: in one of these the certificate is missing anyway.
 *
 * @param point the names of the certificate's distribution point
 */
export function covers({ extensions }: Crl, isCA: boolean, point: readonly GeneralName[]): boolean {
  return extensions
    .filter(({ critical }) => critical)
    .every(({ parsedValue }) => {
      // RFC 5280, section 5.2: a list with a critical extension of another kind says nothing to us.
      if (!(parsedValue instanceof pkijs.IssuingDistributionPoint)) return false;
      const { distributionPoint, onlySomeReasons, indirectCRL, onlyContainsAttributeCerts } = parsedValue;
      if (onlySomeReasons !== undefined || indirectCRL || onlyContainsAttributeCerts) return false;
      if (isCA ? parsedValue.onlyContainsUserCerts : parsedValue.onlyContainsCACerts) return false;
      return !distributionPoint || (Array.isArray(distributionPoint) && shareName(distributionPoint, point));
    });
}

function shareName(names: readonly pkijs.GeneralName[], point: readonly GeneralName[]): boolean {
  return names
    .map(toGeneralName)
    .some(({ type, value }) => point.some((each) => each.type === type && each.value === value));
}
