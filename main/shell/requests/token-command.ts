/*
 * Finds the token that a window names and runs the event asked of it. The token is looked up
 * before the event, so an unknown token is reported even if the event is unknown too. The entries
 * written here check the parameters that they use and throw on a bad one, and execute turns that
 * into a failed reply. A certificate check is wrapped so that it can be ended while it waits for
 * servers.
 */
import type { Result } from '../../../common/result';
import { isRegistrationOption } from '../../../common/token-results';
import { CertManager } from '../../certops/cert-manager';
import { Misc } from '../../core/misc';
import type { BaseToken } from '../../token/base-token';
import { YubiKey } from '../../token/kinds/yubikey';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { AppContext } from '../app-context';
import { changePin } from './change-pin';
import { type Events, IPCCmd, type IPCReply } from './request';
import { whileWanted } from './status-checks';

/** What a window can ask of one token beyond the command set. What an event returns is the reply's data. */
const EVENTS: Events<'TokenCommand', [token: BaseToken]> = {
  ChangePin: changePin,
  GetTokenPinStatus: (token) => {
    assertKeyStore(token, 'HVSWKS');
    return token.getTokenPinStatus();
  },
  GetTokenRegStatus: (token) => {
    assertKeyStore(token, 'HVSWKS', 'PWK');
    return token.getRegistrationStatus();
  },
  GetSupportedKeyAlgo: (token) => {
    if (!(token instanceof YubiKey)) throw new Error('Key Algorithm not supported for the given token');
    return token.getManagementKeyAlgo();
  },
  // The token goes unused, yet the request must name one that exists, since execute looks it up
  // before an event runs.
  GetPackageVersion: (_token, { binaryName }) => {
    if (typeof binaryName !== 'string' || binaryName === '') throw new Error('Invalid binary name');
    return AppContext.getInstance().getPackagedVersion(binaryName);
  },
  RegisterToken: async (token, { regType }) => {
    assertKeyStore(token, 'HVSWKS', 'PWK');
    if (!isRegistrationOption(regType)) throw new Error('Invalid parameter');
    return Misc.isMac() ? token.registerToken(regType) : token.registerProvider(regType);
  },
  // The check is known by its id from the start, so it can be ended even while the certificate is
  // still being looked up.
  GetCertStatus: (token, { certThumbPrint, checkId }) =>
    whileWanted(checkId, async () => {
      if (typeof certThumbPrint !== 'string' || certThumbPrint === '') {
        throw new Error('Invalid certificate thumbprint');
      }
      const certificate = await token.findCertByThumbprint(certThumbPrint);
      if (!certificate) throw new Error('Certificate not found on token');
      return CertManager.getInstance().getStatus(certificate);
    }),
  ReloadTokenCerts: (token) => tokenHooks.reloadCertificates(token.hash),
};

/**
 * The lookup, the event and its parameter checks share one catch, so their errors come back as
 * failed replies and not as rejections.
 */
export class IPCHandleTokenCommand extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (!parameter?.event) return this.failed('Invalid parameter');
    try {
      const token = TokenManager.getInstance().getToken(String(parameter.tokenId));
      const run = this.pick(EVENTS);
      if (!run) return this.failed('Unsupported event');
      const data = await run(token, parameter);
      // The result of a registration says itself whether it succeeded.
      const { success = true, error } = (data ?? {}) as Partial<Result>;
      // Success and error must follow the spread, which brings success: true. A result { success:
      // false, error: 'Installed already' } thus gives a failed reply that still carries the
      // result as data, while an event without a result stays a success.
      return { ...this.done(data), success, error };
    } catch (error) {
      return this.failed(Misc.getErrMsg(error));
    }
  }
}

/**
 * A part of the id is enough: 'HVSWKS-9' passes for 'HVSWKS'. One match among the given names
 * suffices.
 */
function assertKeyStore({ id }: BaseToken, ...keyStoreIds: string[]): void {
  if (!keyStoreIds.some((keyStoreId) => id.includes(keyStoreId))) throw new Error('Invalid token ID');
}
