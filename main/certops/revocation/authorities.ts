import { rootCertificates } from 'node:tls';
import * as pkijs from 'pkijs';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { startSlices } from '../../core/slices';
import { isCA, isSelfSigned } from '../../pki/certificate-traits';
import { openMessage } from '../../pki/cms-structures';
import { decodeCertificate } from '../../pki/decode-certificate';
import { id_AuthorityInfoAccess } from '../../pki/extension-oids';
import { GeneralNameType } from '../../pki/general-name';
import { decodePEM } from '../../pki/pem';
import { download } from './download';
import { parseCertificate } from './parse-certificate';
import { verifySignature } from './signature';

/** The authorities above a certificate. Whoever answers at an address is believed only what signatures prove. */

const log = Logger.getLogger('Authorities');

const CA_ISSUERS = '1.3.6.1.5.5.7.48.2';
/** A server could name ever new ones. */
const MAX_AUTHORITIES = 10;

/** What the certificate's authority information access names for a purpose; nothing without that extension. */
export function accessAddresses(certificate: pkijs.Certificate, accessMethod: string): string[] | undefined {
  const access = certificate.extensions?.find(({ extnID }) => extnID === id_AuthorityInfoAccess)?.parsedValue;
  if (!(access instanceof pkijs.InfoAccess)) return undefined;
  return access.accessDescriptions
    .filter((each) => each.accessMethod === accessMethod && each.accessLocation.type === GeneralNameType.URI)
    .map(({ accessLocation }) => accessLocation.value);
}

export function issuerAddresses(certificate: pkijs.Certificate): string[] {
  return accessAddresses(certificate, CA_ISSUERS) ?? [];
}

/** Asks the certificate's own addresses, one after the other. */
export async function fetchIssuer(certificate: pkijs.Certificate): Promise<pkijs.Certificate | undefined> {
  const pause = startSlices();
  for (const url of issuerAddresses(certificate)) {
    for (const der of await fetchCertificates(url)) {
      await pause();
      const issuer = parseCertificate(der);
      if (issuer && isIssuedBy(certificate, issuer)) return issuer;
    }
    log.warn(`fetchIssuer():No certificate of the issuer at ${url}`);
  }
  return undefined;
}

/** In DER. */
async function fetchCertificates(url: string): Promise<Uint8Array<ArrayBuffer>[]> {
  try {
    const { data, body } = await download({ url });
    const [file = new Uint8Array(data)] = decodePEM(body, 'CERTIFICATE|PKCS7');
    return splitBundle(file);
  } catch (error) {
    log.warn(`fetchCertificates():Nothing at ${url}: ${Misc.getErrMsg(error)}`);
    return [];
  }
}

/** Authorities give one certificate, or a bundle with those that others have issued to them (RFC 5280, 4.2.2.1). */
function splitBundle(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  try {
    return openMessage(file).certificates ?? [];
  } catch {
    return [file];
  }
}

export function isIssuedBy(certificate: pkijs.Certificate, issuer: pkijs.Certificate): boolean {
  if (!certificate.issuer.isEqual(issuer.subject)) return false;
  const { tbsView, signatureValue, signatureAlgorithm } = certificate;
  return isSignedWith(issuer, tbsView, signatureValue, signatureAlgorithm);
}

/** False for algorithms that nobody here knows, too. */
export function isSignedWith(
  { subjectPublicKeyInfo }: pkijs.Certificate,
  data: Uint8Array,
  { valueBlock }: pkijs.Certificate['signatureValue'],
  algorithm: pkijs.AlgorithmIdentifier,
): boolean {
  try {
    return verifySignature(subjectPublicKeyInfo, algorithm, data, valueBlock.valueHexView);
  } catch (error) {
    log.warn(`isSignedWith():${Misc.getErrMsg(error)}`);
    return false;
  }
}

/** The authorities above an issuer, the nearest first. */
export async function findAuthoritiesAbove(issuer: pkijs.Certificate): Promise<pkijs.Certificate[]> {
  const chain = [issuer];
  while (chain.length < MAX_AUTHORITIES) {
    const top = chain.at(-1)!;
    const next = isSelfSigned(top) ? undefined : ((await findRoot(top)) ?? (await fetchIssuer(top)));
    if (!next) break;
    chain.push(next);
  }
  return chain.slice(1);
}

const getRoots = once(readRoots);

/** Among the well-known ones that the runtime brings along. */
async function findRoot(certificate: pkijs.Certificate): Promise<pkijs.Certificate | undefined> {
  return (await getRoots()).find((root) => isIssuedBy(certificate, root));
}

async function readRoots(): Promise<pkijs.Certificate[]> {
  const pause = startSlices();
  const found: pkijs.Certificate[] = [];
  for (const pem of rootCertificates) {
    await pause();
    try {
      found.push(decodeCertificate(decodePEM(pem)[0]!));
    } catch (error) {
      log.warn(`readRoots():A built-in root can't be read: ${Misc.getErrMsg(error)}`);
    }
  }
  return found;
}

/** Whether one of the authorities has certified it, through `others` that came along if need be. */
export function isCertifiedBy(
  certificate: pkijs.Certificate,
  authorities: readonly pkijs.Certificate[],
  others: readonly pkijs.Certificate[],
): boolean {
  let current: pkijs.Certificate | undefined = certificate;
  for (let length = 0; current && isInForce(current) && length < MAX_AUTHORITIES; length++) {
    const lower: pkijs.Certificate = current;
    if (authorities.some((authority) => isIssuedBy(lower, authority))) return true;
    current = others.find((each) => isCA(each) && isIssuedBy(lower, each));
  }
  return false;
}

function isInForce({ notBefore, notAfter }: pkijs.Certificate): boolean {
  const now = Date.now();
  return notBefore.value.getTime() <= now && now <= notAfter.value.getTime();
}
