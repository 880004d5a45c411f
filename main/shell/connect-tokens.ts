/*
 * Supplies the token layers with callbacks into the certificate, record and window code above
 * them, so they needn't import it. News of tokens goes up through these hooks, and requests to
 * reload or drop certificates are passed on by the hash of the token. PIN windows are shared with
 * the context, which can wait for them and close them.
 */
import { IPCMessage } from '../../common/ipc-message';
import { cleanUpOnDelete } from '../automation/scripts/rerun-notices';
import { CertManager } from '../certops/cert-manager';
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { offerLost } from '../certops/service/lost-certs';
import { connectTokenFactory } from '../pkcs11/slot-token';
import { HksCertManager } from '../server/records/hks-cert-manager';
import { ProfileManager } from '../server/records/profile-manager';
import { TokenFactory } from '../token/token-factory';
import { connectTokenHooks } from '../token/token-hooks';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { PINDialog } from './pin-dialog';
import { runEnrollCheck } from './run-enroll-check';

/** Gives the token layers what stands above them. Comes before the token manager starts. */
export function connectTokens(): void {
  connectTokenFactory(TokenFactory.create);
  connectTokenHooks({
    pinPad: PINDialog,
    reloadKeyStoreOf: (token) => TokenManager.getInstance().reloadKeyStoreOf(token),
    reloadCertificates: (tokenHash) => CertManager.getInstance().loadByTokenHash(tokenHash),
    dropCertificates: (tokenHash) => CertManager.getInstance().deleteByTokenHash(tokenHash),
    // The braces drop whatever `refresh` gives, so the hook only tells when it is done.
    refreshCertificateService: async () => {
      await CertMgmtService.getInstance().refresh();
    },
    // No targets are named, so the message goes to the dashboard and to each added window that is
    // open, but not to PIN windows.
    sendToWindows: (message) => IPCClient.send(IPCMessage.create('TokenManager', message)),
    isDashboardOpen: () => AppContext.getInstance().dashboard !== undefined,
    getPackagedVersion: (component) => AppContext.getInstance().getPackagedVersion(component),
    renewPending: () => CertMgmtService.getInstance().autoRenewPending(),
    getIssuedCerts: () => HksCertManager.getInstance().getAll(false, false, false),
    getProfiles: () => ProfileManager.getInstance().getAll(false, false),
    cleanUpOnDelete,
    offerLost: async (...lost) => {
      // The enrolment check runs only if `offerLost` answers with yes; otherwise nothing follows.
      if (await offerLost(CertManager.getInstance(), ...lost)) await runEnrollCheck();
    },
  });
  AppContext.getInstance().awaitedWindows = PINDialog.windows;
  // The loop reads the windows at closing time, so those opened after this line are closed too.
  AppContext.getInstance().windowsToClose.push(() => {
    for (const window of PINDialog.windows) window.close();
  });
}
