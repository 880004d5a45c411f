/*
 * Checks how getStatus weighs the web service's record against the verdicts of OCSP and CRL.
 * `answer` replaces all three sources with spies and has to run before getStatus in each test. It
 * returns the OCSP and CRL spies, so that a test can also prove that neither was asked. The spies
 * are restored after each test, so no answer leaks into the next.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CertStatus } from '../../../common/enums';
import type { RevocationResult } from '../../../common/revocation';
import { Certificate } from '../../pki/certificate';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { getStatus } from './cert-status';
import { CRLManager } from './crl-manager';
import { OCSPManager } from './ocsp-manager';

afterEach(() => void vi.restoreAllMocks());

const DAY_MS = 86_400_000;
/**
 * Both dates lie at least a day away from the present, so neither the time that the tests take nor
 * the milliseconds that toUTCString drops can change the outcome.
 */
const certificateUntil = (notAfter: number) =>
  Object.assign(new Certificate(), {
    notBefore: new Date(Date.now() - 2 * DAY_MS).toUTCString(),
    notAfter: new Date(notAfter).toUTCString(),
  });
const current = certificateUntil(Date.now() + DAY_MS);
const expired = certificateUntil(Date.now() - DAY_MS);

type Result = RevocationResult['result'];

/** Puts these in the place of the three sources. */
function answer(record: Partial<HksCert> | Error | undefined, ocsp: Result = 'good', crl: Result = 'good') {
  vi.spyOn(HksCertManager.getInstance(), 'getCertBythumbprint').mockImplementation(async () => {
    // Thrown inside an async function, the error becomes a rejected promise, the form of failure
    // that getStatus catches.
    if (record instanceof Error) throw record;
    return record as HksCert | undefined;
  });
  // Only a suspension carries the code 6. Without it, getStatus would take the verdict for a final
  // revocation.
  const verdict = (source: string, result: Result) => ({
    source,
    result,
    ...(result === 'suspended' && { revocationCode: 6 }),
  });
  return [
    vi.spyOn(OCSPManager.getInstance(), 'checkOCSP').mockResolvedValue(verdict('OCSP', ocsp)),
    vi.spyOn(CRLManager.getInstance(), 'checkCRL').mockResolvedValue(verdict('CRL', crl)),
  ];
}

// The rows pin down the order of the rules. For "suspended" and "error", the suspension is found
// before errors are considered, so the status is SUSPENDED; one "good" beside "unavailable" is
// enough for VALID.
it.each<[ocsp: Result, crl: Result, status: CertStatus]>([
  ['good', 'unavailable', CertStatus.VALID],
  ['unavailable', 'unavailable', CertStatus.UNAVAILABLE],
  ['good', 'error', CertStatus.ERROR],
  ['suspended', 'error', CertStatus.SUSPENDED],
  ['good', 'revoked', CertStatus.REVOKED],
])('makes of OCSP "%s" and CRL "%s" the status %s', async (ocsp, crl, status) => {
  answer(undefined, ocsp, crl);
  expect((await getStatus(current)).status).toBe(status);
});

// A deleted certificate has no matching verdict: the list stays empty, and the status comes from
// the record alone.
it.each<[status: CertStatus, verdicts: object[]]>([
  [CertStatus.VALID, [{ source: 'HKS', result: 'good' }]],
  [CertStatus.SUSPENDED, [{ source: 'HKS', result: 'suspended', revocationCode: 6 }]],
  [CertStatus.EXPIRED, [{ source: 'HKS', result: 'error', error: 'Certificate has expired.' }]],
  [CertStatus.DELETED, []],
])('believes the web service that a certificate is %s, and asks nobody else', async (status, revocation) => {
  // OCSP would say "revoked", which differs from every status expected here, so a status taken
  // from it would show.
  const others = answer({ status, systemType: 'HKS' }, 'revoked');
  expect(await getStatus(current)).toEqual({ status, revocation });
  for (const other of others) expect(other).not.toHaveBeenCalled();
});

it('asks the others when the web service fails, and says so', async () => {
  answer(new Error('No connection'), 'good', 'revoked');
  const { status, revocation } = await getStatus(current);
  expect(status).toBe(CertStatus.REVOKED);
  // The failed lookup is recorded first, then OCSP, then CRL. Its error doesn't hide the
  // revocation that the list reports.
  expect(revocation.map(({ source, result }) => `${source} ${result}`)).toEqual([
    'HVNEXUS_ORC error',
    'OCSP good',
    'CRL revoked',
  ]);
});

it('asks nobody about a certificate that has expired', async () => {
  // The web service knows no record here, so the expiry date alone has to keep the other two from
  // being asked.
  const others = answer(undefined);
  expect((await getStatus(expired)).status).toBe(CertStatus.EXPIRED);
  for (const other of others) expect(other).not.toHaveBeenCalled();
});
