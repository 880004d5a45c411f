/*
 * Checks a certificate against the revocation lists at the web addresses it names. checkCRL
 * gathers what the check needs, above all the issuer's certificate, and tries one address after
 * another until lookUp returns a verdict. lookUp takes the list from the cache or downloads it,
 * and searches it only after its signature and its scope have passed. Throughout, `undefined`
 * means that this address settles nothing and the next one gets its turn.
 */
import type * as pkijs from 'pkijs';
import type { RevocationResult } from '../../../common/revocation';
import type { BaseCache } from '../../core/cache';
import { Logger } from '../../core/logger';
import { Manager } from '../../core/manager';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { RecordCache } from '../../core/record-cache';
import type { Certificate } from '../../pki/certificate';
import type { CRLDistributionPoints } from '../../pki/extensions';
import { type GeneralName, GeneralNameType } from '../../pki/general-name';
import { fetchIssuer, issuerAddresses } from './authorities';
import { type Crl, findRevocation, isSignedByIssuer, parseCrl } from './crl';
import { covers } from './crl-scope';
import { download } from './download';
import { isCurrent } from './freshness';
import { parseCertificate } from './parse-certificate';
import { failed, unavailable } from './verdicts';

const log = Logger.getLogger('CRLManager');

/** A revocation list as it is kept, under its address. */
interface CachedCrl {
  url: string;
  /**
   * The whole signed list, so that its signature can be checked again each time it is taken from
   * the cache.
   */
  base64Crl: string;
  /** ISO 8601 texts in UTC. */
  thisUpdate: string;
  nextUpdate?: string;
}

type CheckedCertificate = Pick<Certificate, 'crl' | 'pem' | 'serial' | 'isCA'>;

/** Looks certificates up in the revocation lists that they name, and keeps the lists until the next ones are due. */
export class CRLManager extends Manager {
  static readonly getInstance = once(() => new CRLManager(new RecordCache('crlCache')));

  constructor(private readonly cache: BaseCache<CachedCrl>) {
    super();
  }

  /** Never throws. */
  async checkCRL(cert: CheckedCertificate): Promise<RevocationResult> {
    try {
      const { distributionPoints } = cert.crl as Partial<CRLDistributionPoints>;
      // "Unavailable" rather than an error: a certificate without distribution points can still be
      // found valid through OCSP, whereas an error here would make the whole status an error.
      if (!distributionPoints) return unavailable('CRL', 'crl.missingCrlExtension');
      if (!cert.pem) return failed('CRL', 'crl.missingPem');
      const certificate = parseCertificate(cert.pem);
      if (!certificate) return failed('CRL', 'crl.parseFailed');
      // Tested before the download, so that a certificate naming no issuer address gets another
      // message than one whose issuer can't be fetched.
      if (issuerAddresses(certificate).length === 0) return failed('CRL', 'crl.missingAiaExtension');
      const issuer = await fetchIssuer(certificate);
      if (!issuer) return failed('CRL', 'crl.issuerUnavailable');
      for (const { distributionPoint: point = [] } of distributionPoints) {
        // Beside it, many authorities name their directory.
        for (const { value: url } of point.filter(isWebAddress)) {
          // A wrong signature is a verdict too and ends the search; a failed download or a list of
          // other certificates isn't.
          const verdict = await this.lookUp(cert, issuer, url, point);
          if (verdict) return verdict;
        }
      }
      return failed('CRL', 'crl.invalidResponse');
    } catch (error) {
      log.error(`checkCRL():${Misc.getErrMsg(error)}`);
      return failed('CRL', 'crl.errorFetchingCrl');
    }
  }

  /** Nothing when the list at this address of the point can't tell. */
  private async lookUp(
    { serial, isCA }: CheckedCertificate,
    issuer: pkijs.Certificate,
    url: string,
    point: readonly GeneralName[],
  ): Promise<RevocationResult | undefined> {
    // Caught here and not in checkCRL, where one broken address would end the search before the
    // others were tried.
    try {
      const kept = this.getKept(url);
      // A kept list that this issuer hasn't signed is passed over and downloaded anew, instead of
      // failing the check.
      const isKept = kept !== undefined && isSignedByIssuer(kept, issuer);
      const crl = isKept ? kept : await fetchCRL(url);
      if (!crl) return undefined;
      if (!isKept && !isSignedByIssuer(crl, issuer)) return failed('CRL', 'crl.verificationFailed');
      // Has to come before the search: in a list of other certificates the serial number is
      // missing anyway, and that would pass for "good".
      if (!covers(crl, isCA, point)) {
        log.warn(`lookUp():The list at ${url} is one of other certificates`);
        return undefined;
      }
      // Only a list that has passed both checks and is current gets into the cache.
      if (!isKept && isCurrent(crl)) this.keep(url, crl);
      // Who is in an outdated list has been revoked all the same; who isn't may have been since.
      const revocation = await findRevocation(crl, serial);
      return revocation ?? (isCurrent(crl) ? { source: 'CRL', result: 'good' } : undefined);
    } catch (error) {
      log.warn(`lookUp():No list from ${url}: ${Misc.getErrMsg(error)}`);
      return undefined;
    }
  }

  /** Nothing once the next list is due. */
  private getKept(url: string): Crl | undefined {
    // Stricter than isCurrent, which grants five minutes: a list due for replacement at 12:00 is
    // downloaded again at 12:03, but if the server still sends the same one, it counts until
    // 12:05.
    const kept = this.cache.get(url);
    if (!kept || (kept.nextUpdate && Date.parse(kept.nextUpdate) < Date.now())) return undefined;
    return parseCrl(Misc.base64ToUint8Array(kept.base64Crl));
  }

  /**
   * The dates are stored beside the list so that getKept can drop an outdated entry without
   * parsing it.
   */
  private keep(url: string, { der, thisUpdate, nextUpdate }: Crl): void {
    this.cache.set(url, {
      url,
      base64Crl: Buffer.from(der).toString('base64'),
      thisUpdate: thisUpdate.toISOString(),
      ...(nextUpdate && { nextUpdate: nextUpdate.toISOString() }),
    });
    void this.cache.saveSoon();
  }
}

const isWebAddress = ({ type, value }: GeneralName) =>
  type === GeneralNameType.URI && /^https?:/i.test(value);

/**
 * Any status but 200 yields nothing; bytes that are no list make parseCrl throw, which lookUp
 * catches. Both lead to the next address.
 */
async function fetchCRL(url: string): Promise<Crl | undefined> {
  const { status, data } = await download({ url });
  return status === 200 ? parseCrl(new Uint8Array(data)) : undefined;
}
