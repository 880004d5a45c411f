import type { CertProfileRecord, HksCertRecord } from '../../../common/cert-profile';
import type { CertificateRecord } from '../../../common/certificate';
import { type NameMap, parseName } from './cert-dto';

/** A certificate profile with its names and groups as maps. */
export interface CertProfile extends Omit<CertProfileRecord, 'policy' | 'hksCerts'> {
  policy: Omit<CertProfileRecord['policy'], 'allowedUserGroups'> & {
    allowedUserGroups?: Map<string, string>;
  };
  hksCerts?: HksCert[];
}

export interface HksCert extends Omit<HksCertRecord, 'subjectMap' | 'hkwCert'> {
  subjectMap: NameMap;
  hkwCert?: LocalCert;
}

type NameFields = 'subject' | 'issuer' | 'subjectMap' | 'issuerMap';
export type LocalCert = Omit<CertificateRecord, NameFields> & Record<NameFields, NameMap>;

/**
 * Turns the names and user groups into maps. There can be thousands of certificates: each part is touched once. The web
 * service leaves out what a profile has nothing to say of, such as the format of imported certificates. And something odd
 * in one profile must not take the page of all away.
 */
export function toCertProfile(record: CertProfileRecord): CertProfile {
  const { name = '', instructions, x509, policy }: Partial<CertProfileRecord> = record;
  const { allowedUserGroups, ...rules } = policy ?? {};
  return {
    ...record,
    name: String(name),
    instructions: toItems(instructions),
    x509: {
      ...x509,
      subject: x509?.subject ?? [],
      extensions: (x509?.extensions ?? []).map((extension) => ({
        ...extension,
        value: toItems(extension.value),
      })),
    },
    policy: { ...rules, allowedUserGroups: allowedUserGroups && toMap(allowedUserGroups) },
    hksCerts: record.hksCerts?.map(toHksCert),
  };
}

function toHksCert({ subjectMap, hkwCert, ...record }: HksCertRecord): HksCert {
  return { ...record, subjectMap: toMap(subjectMap ?? {}), hkwCert: hkwCert && toLocalCert(hkwCert) };
}

/** It arrives with empty maps beside its names. */
function toLocalCert(record: CertificateRecord): LocalCert {
  const subject = parseName(record.subject);
  const issuer = parseName(record.issuer);
  return { ...record, subject, issuer, subjectMap: subject, issuerMap: issuer };
}

const toItems = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

/** The main process writes its own maps as lists of pairs. */
const toMap = <T>(value: Record<string, T>): Map<string, T> =>
  new Map(Array.isArray(value) ? (value.filter(Array.isArray) as [string, T][]) : Object.entries(value));
