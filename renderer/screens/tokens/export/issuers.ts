import type { ExtensionRecord } from '../../../../common/certificate';
import { CertStatus } from '../../../../common/enums';
import { Misc } from '../../../foundation/misc';
import type { CertDto } from '../../../foundation/records/cert-dto';

/** The issuers of a certificate as far as they are among `certs`, from its own issuer upward. */
export function findIssuers(cert: CertDto, certs: readonly CertDto[]): CertDto[] {
  const chain = [cert];
  while (true) {
    const last = chain.at(-1)!;
    const { subjectMap, issuerMap } = last;
    const isSelfSigned = Misc.compareMaps(subjectMap, issuerMap);
    if (isSelfSigned || issuerMap.size === 0) break;
    // Anybody can have the name of an authority.
    const namesakes = certs.filter(({ isCA, subjectMap: name }) => isCA && Misc.compareMaps(name, issuerMap));
    const issuer = findSigner(last, namesakes) ?? namesakes[0];
    // Two certificates can name each other as issuer, so none is taken twice.
    if (!issuer || chain.some(({ pem }) => pem === issuer.pem)) break;
    chain.push(issuer);
  }
  return chain.slice(1);
}

/** A renewed authority bears the name of the former one, and may have its key too. */
function findSigner(cert: CertDto, authorities: readonly CertDto[]): CertDto | undefined {
  const key = extension<{ keyIdentifier?: string }>(cert, 'AuthorityKeyIdentifier')?.keyIdentifier;
  // Behind the tag and the length of the OCTET STRING.
  const keyOf = (ca: CertDto) => extension(ca, 'SubjectKeyIdentifier')?.hexValue.slice(4);
  const signers = authorities.filter((ca) => !key || keyOf(ca) === key);
  return signers.find(({ status }) => status === CertStatus.VALID) ?? signers[0];
}

const extension = <T>({ extensions }: CertDto, name: string) =>
  extensions.find((each) => each.name === name) as (ExtensionRecord & T) | undefined;
