import type { HksCertRecord, HksEnrollRecord } from '../../../../common/cert-profile';
import { isRecord } from '../../../../common/is-record';
import { Logger } from '../../../core/logger';
import { HkwWebClient } from '../../client/hkw-web-client';
import { findProfileClient, readers } from './clients';

const log = Logger.getLogger('DeviceManager');

export async function getEnrollments(profileId?: string): Promise<HksEnrollRecord[]> {
  if (profileId) return (await (await findProfileClient(profileId))?.cert.getEnrollments(profileId)) ?? [];
  const enrollments: HksEnrollRecord[] = [];
  for await (const { client } of readers()) enrollments.push(...(await client.cert.getEnrollments()));
  return enrollments;
}

export async function getCert(certHksId: string, profileId?: string): Promise<HksCertRecord> {
  const cert = profileId
    ? await (await findProfileClient(profileId))?.cert.get(certHksId)
    : await findCert(certHksId);
  if (!cert) throw new Error(`getCert():Failed to get the Device certificate certHksId ${certHksId}`);
  return cert;
}

async function findCert(certHksId: string): Promise<HksCertRecord | undefined> {
  for await (const { client } of readers()) {
    const cert = await client.cert.get(certHksId);
    if (cert) return cert;
  }
  return undefined;
}

/** Tells the web service that the certificate is back in use on this computer. */
export async function resumedCert(certHksId: string, profileId: string): Promise<void> {
  const answer = await (await findProfileClient(profileId))?.cert.resumed(certHksId);
  if (answer) return;
  const message = `resumedCert():Failed to resume certificate with certHksId ${certHksId}`;
  log.error(message);
  throw new Error(message);
}

export async function getAllCerts(deviceId?: string): Promise<HksCertRecord[]> {
  const certs: HksCertRecord[] = [];
  if (deviceId) {
    for await (const { client } of readers(deviceId)) certs.push(...(await client.cert.getAll()));
  } else {
    for (const client of await HkwWebClient.getAll()) certs.push(...(await client.cert.getAll()));
  }
  return certs.map(withTexts);
}

/** Whoever lists certificates writes their names and numbers: one that is no text would fail the whole list. */
function withTexts(cert: HksCertRecord): HksCertRecord {
  const { subjectMap: given } = cert;
  const names = isRecord(given) ? Object.entries(given) : [given].flat().filter(Array.isArray);
  const subjectMap = Object.fromEntries(names.map(([name, values]) => [name, [values].flat().map(String)]));
  return { ...cert, subjectMap, serialNumber: String(cert.serialNumber ?? '') };
}
