import type { IPCMessage } from '../../../common/ipc-message';
import type { SignInResult } from '../../../common/window-message';

/** What signing in needs of the layers above it. */
export interface SignInHooks {
  /** Opens the dashboard if needed, and brings it to the front once it has loaded. */
  openDashboard(): Promise<void>;
  /** These three reach a dashboard that is open, and nobody else. */
  tellResult(result: SignInResult): void;
  tellLink(message: IPCMessage<'AuthManager'>): Promise<void>;
  setOverlay(isBusy: boolean): void;
  /** Asks the user whether to sign in at a host that some page or program has named. */
  confirmHost(origin: string): Promise<boolean>;
  /** Fetches the certificates that a user of this computer is to have once he has registered. */
  checkCertificates(): Promise<void>;
}

export let signInHooks: SignInHooks;

/** Called once at start. */
export function connectSignInHooks(hooks: SignInHooks): void {
  signInHooks = hooks;
}
