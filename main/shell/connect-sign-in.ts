/*
 * Connects sign-ins to the dashboard, which shows their progress and result, to the question put
 * to the user about a host, and to the certificate checks that follow.
 */
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { runFor } from '../core/caller';
import { connectSignInHooks } from '../server/sign-in/sign-in-hooks';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { askUser } from './question-dialog';
import { runEnrollCheck } from './run-enroll-check';

/** Gives sign-ins the dashboard, and what follows them. */
export function connectSignIn(): void {
  const context = AppContext.getInstance();
  connectSignInHooks({
    openDashboard: () => context.openWaitFocusDashboard(),
    // With no dashboard open the result is dropped without an error.
    tellResult: (result) => context.dashboard?.send('recv-sso', result),
    tellLink: (message) => IPCClient.send(message, ['dashboard']),
    setOverlay: (isBusy) => context.setOverlay(isBusy),
    // Nobody knows which page has opened the link.
    confirmHost: (origin) => askUser({ wish: 'sign-in', subject: origin, asker: '' }),
    // Nobody waits for it.
    checkCertificates: () =>
      runFor({ kind: 'schedule' }, async () => {
        // Stands outside the `try`: if it fails, neither enrolment check below runs and the
        // failure goes to the caller.
        await CertMgmtService.getInstance().recoverCheck();
        try {
          await CertMgmtService.getInstance().enrollCheck();
        } catch {
          // Reached only when the direct enrolment check has thrown.
          await runEnrollCheck();
        }
      }),
  });
}
