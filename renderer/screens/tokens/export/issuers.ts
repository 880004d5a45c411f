import { Misc } from '../../../foundation/misc';
import type { CertDto } from '../../../foundation/records/cert-dto';

/** The issuers of a certificate as far as they are among `certs`, from its own issuer upward. */
export function findIssuers(cert: CertDto, certs: readonly CertDto[]): CertDto[] {
  const chain = [cert];
  while (true) {
    const { subjectMap, issuerMap } = chain.at(-1)!;
    const isSelfSigned = Misc.compareMaps(subjectMap, issuerMap);
    if (isSelfSigned || issuerMap.size === 0) break;
    // Anybody can have the name of an authority.
    const issuer = certs.find(({ isCA, subjectMap: name }) => isCA && Misc.compareMaps(name, issuerMap));
    // Two certificates can name each other as issuer, so none is taken twice.
    if (!issuer || chain.some(({ pem }) => pem === issuer.pem)) break;
    chain.push(issuer);
  }
  return chain.slice(1);
}
