import { pendingRenewals } from '../automation/pending-renewals';
import { CertManager } from '../certops/cert-manager';
import { connectCertOps, type PostScripts } from '../certops/certops-hooks';
import { Misc } from '../core/misc';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { TncManager } from './tnc-manager';

/** Gives the certificate operations their windows and what runs after them. */
export function connectCertificateOperations(): void {
  const context = AppContext.getInstance();
  const certificates = CertManager.getInstance();
  const terms = TncManager.getInstance();
  connectCertOps({
    terms: {
      isOpen: () => terms.dialog !== undefined,
      openDialog: (...page) => terms.openDialog(...page),
      closeDialog: () => void terms.closeDialog(),
    },
    scripts: noScripts,
    pendingRenewals,
    getPackagedVersion: (component) => context.getPackagedVersion(component),
    iconPath: context.aboutIconPath,
    showDevTools: context.showDevTools,
  });
  IPCClient.addWindow('enroll', () => certificates.dialog);
  IPCClient.addWindow('tnc', () => terms.dialog);
  context.windowsToClose.push(() => certificates.closeDialog());
}

/** The program runs no scripts yet. A profile that has some is told to have failed at them. */
const noScripts: PostScripts = {
  platform: Misc.isWin() ? 'win' : Misc.isMac() ? 'mac' : 'lin',
  async runPostActions() {
    throw new Error('Method not implemented.');
  },
  setCache: async () => {},
  getCacheBySpkiHash: async () => [],
  removeCacheByCertSpkiHash: async () => {},
};
