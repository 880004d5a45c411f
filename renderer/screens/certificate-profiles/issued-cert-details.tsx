/*
 * Turns one issued certificate into a map from label to text and hands it to MapData. The rows
 * about the certificate itself come first; the key store and token rows follow if hkwCert holds a
 * local counterpart, and the internal ids are added in diagnosis mode.
 */
import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { AppContext } from '../../foundation/app-context';
import { Misc } from '../../foundation/misc';
import { describeName } from '../../foundation/records/cert-dto';
import type { CertProfile, HksCert } from '../../foundation/records/cert-profile';
import { MapData } from '../../foundation/widgets';
import { describeIssuer } from './profile-texts';

export interface IssuedCertDetailsProps {
  cert: HksCert;
  certProfile: CertProfile;
}

export function IssuedCertDetails({ cert, certProfile }: IssuedCertDetailsProps) {
  const { t } = useTranslation();
  const { config } = useContext(AppContext);
  const isDiagnosis = config?.setting.diagnosis === true;
  const { hkwCert } = cert;
  const writeDate = (date?: string) => (date ? Misc.convertToDate(date) : '—');

  // A Map keeps the order of insertion, so these entries and the later set calls fix the order of
  // the rows. Two labels with the same translation would share one entry, the later value winning.
  const details = new Map<string, string>([
    [t('cert.subject'), describeName(cert.subjectMap)],
    [t('cert.valid-from'), writeDate(cert.notBefore)],
    [t('cert.valid-to'), writeDate(cert.notAfter)],
    [t('cert.serial-number'), cert.serialNumber],
  ]);
  const issuer = describeIssuer(certProfile, hkwCert);
  // An empty text means that neither the profile nor a local certificate names an issuer, so the
  // row is left out.
  if (issuer) details.set(t('cert.issuer'), issuer);
  details.set(t('cert.status'), cert.status);
  if (hkwCert) {
    details.set(t('profile.issued-certs.keystore-id'), hkwCert.keyStoreId);
    details.set(t('token.id'), hkwCert.tokenId);
    if (isDiagnosis) details.set(t('profile.issued-certs.certificate-id'), hkwCert.id);
  }
  if (isDiagnosis) {
    details.set(t('profile.issued-certs.backend-cert-id'), cert.id);
    details.set(t('profile.issued-certs.enrollment-id'), cert.enrollmentId);
  }
  return <MapData data={details} />;
}
