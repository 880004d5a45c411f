import { Logger } from '../core/logger';
import type { Certificate } from '../pki/certificate';

const log = Logger.getLogger('CertMgmtService');

/**
 * Those of `all` that somebody has `chosen` to go along with the certificate, each by its SHA-256 thumbprint. A serial
 * number does too, among the certificate's own issuers: each authority counts its own, so the same number again means
 * the next one.
 */
export function findAuthorities(
  certificate: Certificate,
  chosen: readonly string[],
  all: readonly Certificate[],
): Certificate[] {
  const authorities = all.filter(({ isCA }) => isCA);
  const issuers = findIssuers(certificate, authorities);
  const taken = new Set<string>();
  return chosen.flatMap((name) => {
    const found =
      authorities.find(({ thumbprintSha256 }) => thumbprintSha256 === name) ??
      issuers.find(({ serial, thumbprintSha256 }) => serial === name && !taken.has(thumbprintSha256));
    if (found) taken.add(found.thumbprintSha256);
    else log.warn(`findAuthorities():Not Found CA(${name})`);
    return found ?? [];
  });
}

/** From the nearest upward. */
function findIssuers(certificate: Certificate, authorities: readonly Certificate[]): Certificate[] {
  const chain = [certificate];
  for (const { issuer } of chain) {
    const above = authorities.filter((each) => each.subject === issuer && !chain.includes(each));
    chain.push(...above);
  }
  return chain.slice(1);
}
