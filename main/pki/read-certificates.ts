import { startSlices } from '../core/slices';
import { Certificate } from './certificate';
import { decodeCertificate } from './decode-certificate';

/** The longest lists of authorities have some hundred. */
export const MOST_CERTIFICATES = 2000;

/** The records of certificates, from their DER. Fails when one is damaged. Others have their turn in between. */
export async function readCertificates(ders: readonly Uint8Array[]): Promise<Certificate[]> {
  if (ders.length > MOST_CERTIFICATES) throw new Error('There are too many certificates');
  const pause = startSlices();
  const certificates: Certificate[] = [];
  for (const der of ders) {
    await pause();
    certificates.push(Certificate.convert(decodeCertificate(der)));
  }
  return certificates;
}
