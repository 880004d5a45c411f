import type { ProfileCommands } from '../../../common/commands/profiles';
import { isRecord } from '../../../common/is-record';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import type { OperationParameter } from '../../certops/service/user-operations';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { type Handlers, invalidRequest, optional, type Parameter, record, text, withRecord } from './command';

const service = () => CertMgmtService.getInstance();

export const profileCommands: Handlers<Exclude<keyof ProfileCommands, 'postactions' | 'postscript'>> = {
  async certProfile(parameter) {
    const empty = { certProfiles: [], errorCode: '' };
    try {
      const wanted: Parameter<'certProfile'> = parameter === undefined ? {} : record(parameter);
      const profileId = text(wanted.profileId);
      const isForced = wanted.forceRefresh === true;
      const answer = await (profileId
        ? service().getCertProfile(profileId, isForced)
        : service().getAllCertProfiles(isForced));
      return { ...empty, ...answer };
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error), ...empty };
    }
  },

  profileInstructions: withRecord(
    { instructions: [] },
    async ({ profileId, deviceId }) =>
      text(profileId) === ''
        ? { success: false, error: t('error.api.invalid-profileId') }
        : service().getProfileInstructions(text(profileId), text(deviceId) || undefined),
    () => t('error.api.invalid-profileId'),
  ),

  enroll: async (parameter) => {
    const given = record(parameter);
    return service().enroll({ ...toOperation(given), nvp: parseInputs(given.nvp) });
  },
  renew: async (parameter) => service().renew(toOperation(parameter)),
  recover: async (parameter) => service().recover(toOperation(parameter)),
  resume: async (parameter) => service().resume(toOperation(parameter)),
};

function toOperation(parameter: unknown): OperationParameter {
  const given: Parameter<'enroll'> & Parameter<'renew'> = isRecord(parameter) ? parameter : {};
  return {
    operation: optional(given.operation, text),
    profileId: optional(given.profileId, text),
    tokenId: optional(given.tokenId, text),
    hksCertId: optional(given.hksCertId, text),
    tncAccepted: given.tncAccepted === true,
  };
}

/** JSON text of a list of pairs. */
function parseInputs(nvp: unknown): Map<string, string> {
  const pairs: unknown = JSON.parse(text(nvp));
  const isPair = (pair: unknown): pair is [string, string] =>
    Array.isArray(pair) && pair.length === 2 && pair.every((part) => typeof part === 'string');
  if (!Array.isArray(pairs) || !pairs.every(isPair)) throw new Error(invalidRequest());
  return new Map(pairs);
}
