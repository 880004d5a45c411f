/*
 * Hands the certificate operations one object holding the terms, pending renewals, scripts, PIN
 * windows and program facts they use. Their own dialogs are then made known to the message traffic
 * and to the context's list of windows to close.
 */
import { pendingRenewals } from '../automation/pending-renewals';
import { PostActionManager } from '../automation/scripts/post-action-manager';
import { CertManager } from '../certops/cert-manager';
import { connectCertOps } from '../certops/certops-hooks';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { PINDialog } from './pin-dialog';
import { TncManager } from './tnc-manager';

/** Gives the certificate operations their windows and what runs after them. */
export function connectCertificateOperations(): void {
  const context = AppContext.getInstance();
  const certificates = CertManager.getInstance();
  const terms = TncManager.getInstance();
  connectCertOps({
    terms,
    pendingRenewals,
    scripts: PostActionManager.getInstance(),
    showPinWindows() {
      for (const window of PINDialog.windows) window.focus();
    },
    getPackagedVersion: (component) => context.getPackagedVersion(component),
    iconPath: context.aboutIconPath,
    showDevTools: context.showDevTools,
  });
  // A function, not the dialog itself: `IPCClient.send` calls it per message, so a dialog opened
  // later is found and an absent one is passed over.
  IPCClient.addWindow('enroll', () => certificates.dialog);
  IPCClient.addWindow('tnc', () => terms.dialog);
  context.windowsToClose.push(() => certificates.closeDialog());
}
