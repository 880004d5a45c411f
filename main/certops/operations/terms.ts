import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { waitForEnd } from '../../core/program';
import { waitUntil } from '../../core/wait-until';
import { t } from '../../locales';
import { certOpsHooks } from '../certops-hooks';
import { type AutoOperationType, startResult } from '../types';

const LIMIT_SEC = 300;
/** A window that stays open holds up all other certificates. */
const PATIENCE = { limitMs: LIMIT_SEC * 1000, pollMs: 1_000 };

export const TERMS_NOT_ACCEPTED = "Adobe's Terms and conditions need to be accepted.";

export function isWithoutTerms({ policy }: CertProfileRecord, tncAccepted: boolean | undefined): boolean {
  return policy.requireAdobeTnc === true && tncAccepted !== true;
}

/** Has the user accept the profile's terms and conditions, where it has any. The result says why it can't go on. */
export async function obtainTnc(profile: CertProfileRecord, type: AutoOperationType): Promise<CertOpsResult> {
  const result: CertOpsResult = { ...startResult(type, ''), success: true };
  if (profile.policy.requireAdobeTnc !== true) return result;
  const { terms } = certOpsHooks;
  const timedOut = { ...result, success: false, error: t('error.tnc-timeout', { sec: LIMIT_SEC }) };
  // A window that the user has opened would tell its own opener alone, and isn't ours to close.
  if (!(await waitUntil(() => !terms.dialog, PATIENCE))) return timedOut;
  let isAccepted: boolean | undefined;
  await terms.openDialog(profile.id, `auto-${type}`, (accepted) => {
    isAccepted = accepted;
  });
  if (!(await waitUntil(() => isAccepted !== undefined, PATIENCE))) {
    terms.closeDialog();
    return timedOut;
  }
  if (isAccepted) return result;
  await waitForEnd();
  return { ...result, success: false, error: t('error.tnc-declined') };
}
