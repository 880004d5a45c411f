import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { issue, toDer } from '../world/certificates';

const YEAR_MS = 365 * 24 * 60 * 60 * 1000;

/** A key at the signing service, and what the agent says of it. */
export interface Credential {
  region: string;
  userName: string;
  type: string;
  status: string;
  /** In base64. */
  certificate: string;
  /** A PKCS#8 key in base64. */
  key: string;
}

const CREDENTIALS = [
  { region: 'EU', userName: 'alice', type: 'Qualified signature', status: 'ACTIVE' },
  { region: 'EU', userName: 'alice-seal', type: 'Advanced seal', status: 'LOCKED' },
  { region: 'US', userName: 'alice', type: 'Document signing', status: 'ACTIVE' },
];

/** What lies beside the agent's library: its settings, and the credentials that the signing service would keep. */
export async function writeAgentFiles(folder: string): Promise<void> {
  mkdirSync(join(folder, 'config'), { recursive: true });
  writeFileSync(join(folder, 'config', 'env_config.json'), '{}\n');
  const signer = await issue({ subject: [['CN', 'Penwick Signing CA']], isCA: true, notAfter: inYears(5) });
  const credentials = CREDENTIALS.map(async (credential, index): Promise<Credential> => {
    const subject: [string, string][] = [['CN', `${credential.userName} (${credential.region})`]];
    const { certificate, keys } = await issue({
      subject,
      issuer: signer,
      serial: index + 2,
      notAfter: inYears(1),
    });
    const key = await crypto.subtle.exportKey('pkcs8', keys.privateKey);
    return { ...credential, certificate: toBase64(toDer(certificate)), key: toBase64(new Uint8Array(key)) };
  });
  writeFileSync(
    join(folder, 'credentials.json'),
    JSON.stringify(await Promise.all(credentials), undefined, 2),
  );
}

const inYears = (years: number) => new Date(Date.now() + years * YEAR_MS);
const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');
