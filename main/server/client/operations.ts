import type { CertProfileRecord, ProfileInstruction } from '../../../common/cert-profile';
import { UserInfo } from '../../../common/user-info';
import type {
  AccountRecord,
  AuthConfigRecord,
  ClientPolicyRecord,
  DeviceRegistration,
  HealthRecord,
  RegisterDeviceRequest,
  ReissueDeviceRequest,
  SyncUserRequest,
} from '../../../common/web-service';
import { t } from '../../locales';
import { toList, toRecord } from './answers';
import { type ApiCommon, PLAIN } from './api-common';
import { apiPath, logged, query } from './operation';

/** What the web service offers, in the groups of `HkwWebClient`; the certificates stand in a file of their own. */

export const healthOperations = (api: ApiCommon) =>
  logged('health', {
    getHealth: async () =>
      toRecord<HealthRecord>(await api.callApi('GET', apiPath`/health`, PLAIN), 'status'),
  });

export const authConfigOperations = (api: ApiCommon) =>
  logged('authConfig', {
    getAllAuthConfigs: async (systemType = 'HKS', accountId = '') => {
      const path = apiPath`/auth-config?systemType=${systemType}&accountId=${accountId}`;
      return toList<AuthConfigRecord>(await api.callApi('GET', path, PLAIN), 'id');
    },
    getAuthConfigById: async (id: string) =>
      toRecord<AuthConfigRecord>(await api.callApi('GET', apiPath`/auth-config/${id}`, PLAIN)),
  });

export const certProfileOperations = (api: ApiCommon) =>
  logged('certProfile', {
    getCertProfile: async (profileId: string) =>
      toRecord<CertProfileRecord>(await api.callApi('GET', apiPath`/cert-profile/${profileId}`), 'id'),
    getAllCertProfiles: async (status?: string) =>
      toList<CertProfileRecord>(await api.callApi('GET', apiPath`/cert-profile` + query({ status })), 'id'),
    getInstructions: async (profileId: string) =>
      toList<ProfileInstruction>(await api.callApi('GET', apiPath`/cert-profile/${profileId}/instructions`)),
  });

export const clientPolicyOperations = (api: ApiCommon) =>
  logged('clientPolicy', {
    getClientPolicy: async (id: string) =>
      toRecord<ClientPolicyRecord>(await api.callApi('GET', apiPath`/client-policy/${id}`), 'id'),
    getAllClientPolicies: async () =>
      toList<ClientPolicyRecord>(await api.callApi('GET', apiPath`/client-policy`), 'id'),
  });

export const accountOperations = (api: ApiCommon) =>
  logged('account', {
    getAccount: async (id: string) =>
      toRecord<AccountRecord>(await api.callApi('GET', apiPath`/account/${id}`), 'id'),
    getAllAccounts: async () => toList<AccountRecord>(await api.callApi('GET', apiPath`/account`), 'id'),
  });

export const deviceOperations = (api: ApiCommon) =>
  logged('device', {
    /** Whatever the web service says; see who asks for what it means. */
    isValid: (deviceId: string) => api.callApi('GET', apiPath`/device/valid/${deviceId}`, PLAIN),
    create: async (request: RegisterDeviceRequest) => {
      const options = { ...PLAIN, input: JSON.stringify(request) };
      return toRecord<DeviceRegistration>(await api.callApi('POST', apiPath`/device`, options), 'id');
    },
    reissue: async (request: ReissueDeviceRequest) => {
      const options = { input: JSON.stringify(request) };
      return toRecord<DeviceRegistration>(await api.callApi('POST', apiPath`/device/reissue`, options), 'id');
    },
    /** `result` is true when the user who has signed in is the expected one. */
    syncUser: async (request: SyncUserRequest) => {
      const options = { ...PLAIN, input: JSON.stringify(request) };
      return toRecord<{ result?: boolean }>(await api.callApi('POST', apiPath`/device/sync-user`, options));
    },
    /** Any answer that isn't empty confirms it. */
    invalidate: (deviceId: string) =>
      api.callApi('POST', apiPath`/device/${deviceId}/invalidate`, { input: ' ' }),
  });

export const userInfoOperations = (
  api: ApiCommon,
  { getHealth }: ReturnType<typeof healthOperations>,
  server: string,
) =>
  logged('userInfo', {
    get: async () => {
      const health = await getHealth();
      if (health?.status !== 'UP') throw new Error(t('error.cannot-connect-to-server', { server }));
      return UserInfo.cast(toRecord(await api.callApi('GET', apiPath`/user`)));
    },
  });
