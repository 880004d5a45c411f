import type { CertOpsResult } from '../../../common/cert-ops-result';
import { Lock } from '../../core/lock';

/** One certificate is in work at a time, whoever wants it: their windows would cover one another. */

const lock = new Lock();

/** What the user has seen to himself since the latest check began, by the unique ids of the notices about it. */
const settled = new Set<string>();

/** What the program does by itself for one certificate. */
export interface AutomaticRun {
  /** Of the notice about it. */
  uniqueId: string;
  /** Those of notices that ask for the same certificate. */
  others: readonly string[];
  /** Gets the certificate. */
  tokenId: string;
  /** The certificate was issued before. */
  isIssued: boolean;
  /** Once it has ended. */
  result?: CertOpsResult;
}

let underWay: AutomaticRun | undefined;

/**
 * For a step of the user's. It waits for the certificate in work, not for all that a check still has to do. `work` gets
 * the automatic run that was under way when the user asked, if one was.
 */
export function takeTurn<T>(work: (before?: AutomaticRun) => Promise<T>): Promise<T> {
  const before = underWay;
  return lock.acquire('CertInWork', () => work(before));
}

/** For what the program does by itself. Throws when the user was faster. */
export function takeAutomaticTurn(
  run: AutomaticRun,
  work: () => Promise<CertOpsResult>,
): Promise<CertOpsResult> {
  return lock.acquire('AutoCertOpsLock', () =>
    takeTurn(async () => {
      if (settled.has(run.uniqueId)) throw new Error('The user has seen to it himself');
      underWay = run;
      try {
        run.result = await work();
        return run.result;
      } finally {
        underWay = undefined;
      }
    }),
  );
}

export function settle(uniqueId: string): void {
  settled.add(uniqueId);
}

/** From here on the check knows what the user has done before. */
export function beginCheck(): void {
  settled.clear();
}
