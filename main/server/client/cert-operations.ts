import type { HksCertRecord, HksEnrollRecord } from '../../../common/cert-profile';
import type {
  CertFilter,
  EnrollAnswer,
  EnrollRequest,
  IssuedCertificate,
  RenewalEnrollRequest,
  RenewRequest,
} from '../../../common/web-service';
import { toList, toRecord } from './answers';
import type { ApiCommon } from './api-common';
import { apiPath, logged, query } from './operation';

type EnrollInput = Omit<EnrollRequest, 'nvp'> & { nvp?: ReadonlyMap<string, unknown> };

/** A map travels as an object, and an empty one not at all. */
const mapToObject = (_: string, value: unknown) =>
  value instanceof Map ? (value.size > 0 ? Object.fromEntries(value) : undefined) : value;

/** @param userId whose certificates and requests they are */
export const certOperations = (api: ApiCommon, userId: string | undefined) => {
  const post = (path: string, request: object) =>
    api.callApi('POST', path, { input: JSON.stringify(request, mapToObject) });
  const toCertificate = (answer: unknown) => toRecord<IssuedCertificate>(answer, 'certType', 'cert');

  return logged('cert', {
    getAll: async (filter: CertFilter = {}) => {
      const { profileId, serialNumber, spkiHashSha256, thumbprintSha256, enrollmentId } = filter;
      const filters = query({ profileId, serialNumber, spkiHashSha256, thumbprintSha256, enrollmentId });
      const records = toList<HksCertRecord>(await api.callApi('GET', apiPath`/cert` + filters), 'id');
      return records.map((record) => ({ ...record, userId }));
    },
    get: async (certId: string) => {
      const record = toRecord<HksCertRecord>(await api.callApi('GET', apiPath`/cert/${certId}`), 'id');
      return record && { ...record, userId };
    },
    /** Any answer that isn't empty confirms it. */
    resumed: (certId: string) => api.callApi('PUT', apiPath`/cert/${certId}/resumed`),
    getEnrollments: async (profileId?: string) => {
      const path = apiPath`/cert/enrollment` + query({ profileId });
      const records = toList<HksEnrollRecord>(await api.callApi('GET', path), 'id');
      return records.map((record) => ({ ...record, userId }));
    },
    enroll: async (request: EnrollInput) =>
      toRecord<EnrollAnswer>(await post(apiPath`/cert/enrollment`, request), 'id'),
    issue: async (request: { enrollmentId: string }) =>
      toCertificate(await post(apiPath`/cert/issuance`, request)),
    enrollForRenewal: async (request: RenewalEnrollRequest) =>
      toRecord<EnrollAnswer>(await post(apiPath`/cert/renewal-enrollment`, request), 'id'),
    renew: async (request: RenewRequest) => toCertificate(await post(apiPath`/cert/renewal`, request)),
    recover: async (request: { certId: string }) =>
      toCertificate(await post(apiPath`/cert/recovery`, request)),
  });
};
