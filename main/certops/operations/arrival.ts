import * as pkijs from 'pkijs';
import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus, KeyStoreIds } from '../../../common/enums';
import type { ImportOptions } from '../../../common/token-results';
import type { IssuedCertificate } from '../../../common/web-service';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { removeHeader } from '../../pki/pem';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { assertSameCard } from '../../token/same-card';
import { TokenManager } from '../../token/token-manager';
import type { CertManager } from '../cert-manager';
import { OPERATION_TEXTS } from '../operation-texts';
import { KeyPlace } from './key-place';

/** How a certificate that the web service has given gets onto the token and into the registry. */

const log = Logger.getLogger('CertOpsBase');

/** The token as the program knows it now: while the web service was at work, its key store may have been read anew. */
function findAgain(token: BaseToken): BaseToken {
  return (token.hash && TokenManager.getInstance().getTokenByHash(token.hash)) || token;
}

/**
 * Takes the certificate onto the token, with its key when it came with one. Whether it is in the Windows store too,
 * where there is one. Throws the text for the user.
 */
export async function importIssued(
  registry: CertManager,
  target: BaseToken,
  profile: CertProfileRecord,
  result: CertOpsResult,
  { certType, cert, p12Password }: IssuedCertificate,
): Promise<boolean> {
  const token = findAgain(target);
  result.tokenId = token.id;
  const refuse = (error: string) => new Error(t(OPERATION_TEXTS[result.type].importFailed, { error }));
  const body = removeHeader(cert);
  const { success, error, eeCerts, caCerts } = await token.processCaAndEeCerts(certType, body, p12Password);
  if (!success) throw refuse(error);
  // A certificate that came without its key is of use only beside the key of the request.
  if (certType !== 'PKCS12' && result.csr && !result.issueRecovery) {
    const isOurs = !profile.policy.keyEscrowed && eeCerts.some((each) => isRequested(each, result.csr));
    if (!isOurs) throw refuse(t('error.private-key-not-found'));
  }
  let place = KeyPlace.find(token, profile);
  const [certificate] = eeCerts;
  if (certType !== 'PKCS12' && certificate && (place || token.keyStoreId === KeyStoreIds.HVSWKS)) {
    // By now the user may have restored a backup, or put a key of his own in the place of this one.
    const key = await token.findKeyByCert('public', certificate);
    if (!key) {
      // Another device doesn't have it, and the user shall read why.
      if (place) assertSameCard(token);
      throw refuse(t('error.private-key-not-found'));
    }
    place &&= KeyPlace.ofKey(token, key);
  }
  if (place) {
    assertSameCard(token);
    place.settle();
  }
  const options: ImportOptions = {
    installToCaStore: true,
    waitOsSync: true,
    ...(place && { slot: place.slot }),
  };
  if (result.issueRecovery) options.overwriteExisting = true;
  const imported = await token.importCert({
    format: certType,
    datab64: body,
    passwd: p12Password,
    importCA: caCerts.map(({ serial }) => serial),
    extractable: profile.policy.allowPrivateKeyExport ?? false,
    options,
  });
  if (!imported.success) {
    // Without its authorities the certificate can be used all the same.
    await registry.loadByTokenHash(token.hash);
    const arrived = registry.getCertByThumbPrintSha256(certificate?.thumbprintSha256 ?? '', token.hash);
    if (arrived?.tokenId !== token.id || !arrived.privateKey) throw refuse(imported.error);
  }
  result.warning = imported.warning || imported.error;
  return imported.warning !== t('error.cert-sync-windowstore-failed');
}

/** Brings all lists up to date and finds the new certificate among those on the token. Throws the text for the user. */
export async function findArrived(
  registry: CertManager,
  token: BaseToken,
  result: CertOpsResult,
  thumbprintSha256 = '',
): Promise<Certificate> {
  const records = HksCertManager.getInstance();
  // The certificate is on the token already: without the web service the program still has to find it there.
  await records
    .getAll(true)
    .catch((error) => log.warn(`findArrived():The records stay as they are: ${Misc.getErrMsg(error)}`));
  if (!token.hash) throw new Error('Token hash not found');
  await registry.loadByTokenHash(token.hash);
  // It may have come by itself, while the user looks at the page of this token.
  TokenManager.getInstance().sendUpdate();
  const certificate = registry.getCertByThumbPrintSha256(thumbprintSha256, token.hash);
  if (!certificate) throw new Error(t(OPERATION_TEXTS[result.type].notFound));
  result.cert = certificate;
  result.certId = certificate.id;
  const record = (await records.getAll(false, false, false)).find(
    (each) => each.thumbprintSha256 === thumbprintSha256,
  );
  result.hkwWebStatus = record?.status || CertStatus.UNKNOWN;
  return certificate;
}

function isRequested({ subjectPublicKeyInfo }: Certificate, csr: string): boolean {
  const request = pkijs.CertificationRequest.fromBER(Misc.base64ToUint8Array(csr));
  const certified = pkijs.PublicKeyInfo.fromBER(Misc.base64ToUint8Array(subjectPublicKeyInfo));
  return keyBytes(request.subjectPublicKeyInfo).equals(keyBytes(certified));
}

const keyBytes = ({ subjectPublicKey }: pkijs.PublicKeyInfo) =>
  Buffer.from(subjectPublicKey.valueBlock.valueHexView);
