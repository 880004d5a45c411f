import type { CertificateRecord } from '../../../common/certificate';
import { recordClass } from './record-class';

/** The values of each attribute of a distinguished name, by its short name. */
export type NameMap = Map<string, string[]>;

/** A certificate record with its names as maps. */
export type ParsedCert = Omit<CertificateRecord, 'subjectMap' | 'issuerMap'> & {
  subjectMap: NameMap;
  issuerMap: NameMap;
};

/** Reads a name as certificate records carry it: the JSON text of a list of pairs. */
export function parseName(text: string): NameMap {
  const name: NameMap = new Map();
  for (const [attribute, values] of JSON.parse(text || '[]') as [string, string[]][]) {
    name.set(attribute, [...(name.get(attribute) ?? []), ...values]);
  }
  return name;
}

/** All attributes with their values, such as `CN="Alice", O="Example"`. */
export function describeName(name: NameMap): string {
  return [...name].flatMap(([key, values]) => values.map((value) => `${key}="${value}"`)).join(', ');
}

export function parseNames(record: CertificateRecord): ParsedCert {
  return { ...record, subjectMap: parseName(record.subject), issuerMap: parseName(record.issuer) };
}

/** A certificate as the screens work with it. */
export class CertDto extends recordClass<ParsedCert>() {
  constructor(record: CertificateRecord) {
    super(parseNames(record));
  }

  getCn(): string {
    return this.subjectMap.get('CN')?.join(',') ?? '';
  }

  getSubjectStr(): string {
    const pairs = [...this.subjectMap].flatMap(([name, values]) => values.map((value) => `${name}=${value}`));
    return pairs.join(', ');
  }
}
