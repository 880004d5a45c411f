import type { CertOpsResult } from '../../../common/cert-ops-result';
import { KeyStoreIds } from '../../../common/enums';
import { ConfigManager } from '../../core/config/config-manager';
import { Lock } from '../../core/lock';
import type { BaseToken } from '../../token/base-token';
import { tokenHooks } from '../../token/token-hooks';
import type { CertManager } from '../cert-manager';
import { getTargetToken } from './key-stores';
import type { Matter } from './offers';
import { postNotifyAction } from './result-notices';
import { obtainTnc } from './terms';

/** How an operation is to treat the user when the program has started it by itself. */
export interface AutoRunOptions {
  /** The keychain asks for its password itself, so the user is told before why. */
  showKeychainDialog: boolean;
  /** Absent when nobody was asked. */
  tncAccepted?: boolean;
}

interface AutoRun {
  /** The first that has a token gets the certificate. */
  keyStoreIds: readonly string[];
  /** The line in the PIN window. A token that asks each time is to say what for. */
  getPinText(asksEachTime: boolean): string;
  run(token: BaseToken, options: AutoRunOptions): Promise<CertOpsResult>;
}

/** What enrollment, renewal, recovery and resumption have in common. One object serves one call. */
export abstract class CertOpsBase {
  static readonly LOCK = 'AutoCertOpsLock';
  /** Held by each run that the program starts by itself: their windows would cover one another. */
  private static readonly lock = new Lock();

  constructor(protected readonly certMngr: CertManager) {}

  /** Throws when no token is there, and what `run` throws. */
  protected async runAutomatically(
    { type, profile }: Matter,
    { keyStoreIds, getPinText, run }: AutoRun,
  ): Promise<CertOpsResult> {
    const token = getTargetToken(keyStoreIds);
    return CertOpsBase.lock.acquire(CertOpsBase.LOCK, async () => {
      const options: AutoRunOptions = { showKeychainDialog: token.keyStoreId === KeyStoreIds.MACOS };
      // A recovered certificate was issued long ago: there is nothing left to accept.
      if (profile.policy.requireAdobeTnc === true && type !== 'recover') {
        const accepted = await obtainTnc(profile, type);
        if (!accepted.success) return accepted;
        options.tncAccepted = true;
      }
      const { pinPad } = tokenHooks;
      if (!options.showKeychainDialog) pinPad.setInfoMsg(getPinText(asksEachTime(token)));
      try {
        return await run(token, options);
      } finally {
        pinPad.clearInfoMsg();
      }
    });
  }

  /** Tells the user how such a run has ended. */
  protected postNotifyAction(matter: Matter, result: CertOpsResult): void {
    postNotifyAction(matter, result, this.certMngr.get(result.certId, result.tokenId));
  }
}

function asksEachTime({ keyStoreId }: BaseToken): boolean {
  const { keystores } = ConfigManager.getInstance().getConfig();
  return keystores.find(({ id }) => id === keyStoreId)?.loginSessionValidity === 0;
}
