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

/** Turns the names and user groups into maps, at any depth. */
export function toCertProfile(record: CertProfileRecord): CertProfile {
  return JSON.parse(JSON.stringify(record), revive);
}

function revive(key: string, value: unknown): unknown {
  if (key === 'subject' || key === 'issuer') return typeof value === 'string' ? reviveName(value) : value;
  if (typeof value !== 'object' || value === null) return value;
  if (key === 'subjectMap' || key === 'allowedUserGroups') {
    return new Map(Array.isArray(value) ? value : Object.entries(value));
  }
  // A local certificate arrives with empty maps beside its names.
  if (key === 'hkwCert') {
    const { subject, issuer } = value as LocalCert;
    return { ...value, subjectMap: subject, issuerMap: issuer };
  }
  return value;
}

function reviveName(text: string): NameMap | string {
  try {
    return parseName(text);
  } catch {
    return text;
  }
}
