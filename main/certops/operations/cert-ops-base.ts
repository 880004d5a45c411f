import type { CertOpsResult } from '../../../common/cert-ops-result';
import { CertStatus, KeyStoreIds } from '../../../common/enums';
import { goOn } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../../token/base-token';
import { tokenHooks } from '../../token/token-hooks';
import type { CertManager } from '../cert-manager';
import { KeyPlace } from './key-place';
import { getUniqueId, type Matter, postOffer } from './offers';
import { postNotifyAction } from './result-notices';
import { obtainTnc } from './terms';
import { takeAutomaticTurn } from './turns';

/** How an operation is to treat the user when the program has started it by itself. */
export interface AutoRunOptions {
  /** The keychain asks for its password itself, so the user is told before why. */
  showKeychainDialog: boolean;
  /** Absent when nobody was asked. */
  tncAccepted?: boolean;
}

interface AutoRun {
  /** Gets the certificate. */
  token: BaseToken;
  /** The certificate was issued before: there are no terms left to accept. */
  isIssued?: boolean;
  /** Its key is on the token, and needs no place. */
  hasKey?: boolean;
  /** Their keys may make room for the new one. */
  replaced?: readonly Certificate[];
  /** The line in the PIN window. A token that asks each time is to say what for. */
  getPinText(asksEachTime: boolean): string;
  run(options: AutoRunOptions): Promise<CertOpsResult>;
}

/** What enrollment, renewal, recovery and resumption have in common. One object serves one call. */
export abstract class CertOpsBase {
  constructor(protected readonly certMngr: CertManager) {}

  /** Throws when the user has seen to it meanwhile, or has to, and what `run` throws. */
  protected runAutomatically(matter: Matter, run: AutoRun): Promise<CertOpsResult> {
    const { profile, existingCert } = matter;
    const { token, isIssued = false, hasKey, replaced } = run;
    const isInUse = existingCert?.status === CertStatus.VALID && !existingCert.isRenewed;
    // Who asks for a certificate of the profile gets the one that was issued before.
    const others = isIssued && isInUse ? [getUniqueId({ type: 'enroll', profile })] : [];
    const turn = { uniqueId: getUniqueId(matter), others, tokenId: token.id, isIssued };
    return takeAutomaticTurn(turn, async () => {
      const place = hasKey ? undefined : KeyPlace.find(token, profile);
      if (place && !(await place.isFree(existingCert?.id ?? profile.id, replaced))) {
        postOffer(matter);
        throw new Error(`Another key lies in the place "${place.slot}" of ${token.label}`);
      }
      return goOn({ replaceable: place?.readKey() }, () => runWithUser(matter, run));
    });
  }

  /** Tells the user how such a run has ended. */
  protected postNotifyAction(matter: Matter, result: CertOpsResult): void {
    postNotifyAction(matter, result, this.findCertificate(result));
  }

  /** The one that has come, also when its card was pulled out since. */
  protected findCertificate({ certId, tokenId, cert }: CertOpsResult): Certificate | undefined {
    return this.certMngr.get(certId, tokenId) ?? (cert instanceof Certificate ? cert : undefined);
  }
}

/** Has him accept the terms, and says in the PIN window what for. */
async function runWithUser(
  { type, profile }: Matter,
  { token, isIssued, getPinText, run }: AutoRun,
): Promise<CertOpsResult> {
  const options: AutoRunOptions = { showKeychainDialog: token.keyStoreId === KeyStoreIds.MACOS };
  if (profile.policy.requireAdobeTnc === true && !isIssued) {
    const accepted = await obtainTnc(profile, type);
    if (!accepted.success) return accepted;
    options.tncAccepted = true;
  }
  const { pinPad } = tokenHooks;
  if (!options.showKeychainDialog) pinPad.setInfoMsg(getPinText(asksEachTime(token)));
  try {
    return await run(options);
  } finally {
    pinPad.clearInfoMsg();
  }
}

function asksEachTime({ keyStoreId }: BaseToken): boolean {
  const { keystores } = ConfigManager.getInstance().getConfig();
  return keystores.find(({ id }) => id === keyStoreId)?.loginSessionValidity === 0;
}
