import type { CertProfileRecord, SubjectAttribute } from '../../../common/cert-profile';
import type { UserInfo } from '../../../common/user-info';
import {
  id_BasicConstraints,
  id_ExtKeyUsage,
  id_IssuerAltName,
  id_KeyUsage,
  id_SubjectAltName,
} from '../../pki/extension-oids';
import type { CertRequestInfo, CertRequestRDN, RequestedExtension } from '../../token/csr/cert-request-info';
import { genSanIan } from './alternative-names';
import { generateBasicConstraints } from './basic-constraints';
import { findValues, type Sources, splitLines } from './entry-values';
import { genLeiLeiRole, LEI, LEI_ROLE } from './lei';
import type { ExtensionBuilder } from './requested-extension';
import { generateSid, SID_EXTENSION } from './sid';
import { generateExtKeyUsage, generateKeyUsage } from './usages';

type Contents = Pick<CertProfileRecord, 'x509'>;

/** Turns a profile into what a certificate request says beside its key. */
export class CertRequestInfoGenerator {
  /**
   * Nothing when the profile asks for nothing. `inputs` is what the user typed, by the id of the profile's entry.
   * Throws `CertReqInfoGenError` when the profile or a value is at fault, and other errors with a text for the user.
   */
  static generate(
    { x509 }: Contents,
    inputs: ReadonlyMap<string, string>,
    userInfo: UserInfo,
  ): CertRequestInfo | undefined {
    const sources = { inputs, userInfo };
    const subject = (x509.subject ?? []).flatMap((entry) => generateSubject(entry, sources));
    const attributes = (x509.extensions ?? []).flatMap(
      (extension): RequestedExtension[] | RequestedExtension =>
        BUILDERS.get(extension.oid)?.(extension, sources) ?? [],
    );
    if (subject.length === 0 && attributes.length === 0) return undefined;
    return { ...(subject.length > 0 && { subject }), ...(attributes.length > 0 && { attributes }) };
  }
}

function generateSubject(entry: SubjectAttribute, sources: Sources): CertRequestRDN[] {
  const { oid, type, source, multiValue } = entry;
  const values = findValues(entry, entry.value, sources);
  const texts = source === 'USER_INPUT' && multiValue ? values.flatMap(splitLines) : values;
  return texts.map((value) => ({ oid, type, value }));
}

/** Extensions of other kinds are the certificate authority's own business. */
const BUILDERS: ReadonlyMap<string, ExtensionBuilder> = new Map([
  [id_KeyUsage, generateKeyUsage],
  [id_SubjectAltName, genSanIan],
  [id_IssuerAltName, genSanIan],
  [id_BasicConstraints, generateBasicConstraints],
  [id_ExtKeyUsage, generateExtKeyUsage],
  [SID_EXTENSION, generateSid],
  [LEI, genLeiLeiRole],
  [LEI_ROLE, genLeiLeiRole],
]);
