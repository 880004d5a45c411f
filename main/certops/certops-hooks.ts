import type { PostActionOutcome, PostActionParameter, PostActionRun } from '../../common/post-action';
import type { Certificate } from '../pki/certificate';

/** What the certificate operations need of those who stand on them. */
export interface CertOpsHooks {
  terms: TermsWindow;
  scripts: PostScripts;
  pendingRenewals: PendingRenewals;
  /** Brings the open PIN windows to the front. */
  showPinWindows(): void;
  /** Of a component that ships with the program. Empty when it isn't there. */
  getPackagedVersion(component: 'hvlprovider' | 'hvltoken'): Promise<string>;
  /** The path of the image in information boxes. */
  readonly iconPath: string;
  readonly showDevTools: boolean;
}

/** Shows the terms and conditions of a profile. There is one such window at a time. */
export interface TermsWindow {
  /** While it is open. */
  readonly dialog: unknown;
  /**
   * `onClosed` hears once whether the user has accepted. Throws when there is no such profile, or when it has no
   * terms.
   */
  openDialog(profileId: string, type?: string, onClosed?: (accepted: boolean) => void): Promise<boolean>;
  closeDialog(): unknown;
}

/** Runs what a profile wants done once a certificate is there, and keeps what failed so that the user can repeat it. */
export interface PostScripts {
  readonly platform: 'win' | 'mac' | 'lin';
  /** Sorts `actions` by their order. The outcomes stand in that order too. */
  runPostActions(
    tokenId: string,
    certificate: Certificate,
    actions: PostActionParameter[],
  ): Promise<PostActionOutcome[]>;
  setCache(run: PostActionRun): Promise<void>;
  getCacheBySpkiHash(spkiHash: string): Promise<PostActionRun[]>;
  removeCacheByCertSpkiHash(spkiHash: string): Promise<void>;
}

/** Certificates that are due for renewal and lie on a token that isn't plugged in. The list survives restarts. */
export interface PendingRenewals {
  /** Ids of the web service's records. */
  getIds(): Promise<readonly string[]>;
  add(hksCertId: string): void;
  remove(hksCertId: string): void;
}

export let certOpsHooks: CertOpsHooks;

/** Called once at start. */
export function connectCertOps(hooks: CertOpsHooks): void {
  certOpsHooks = hooks;
}
