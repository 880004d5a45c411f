/** What others may have only when the user allows it. Each has a text in the windows' catalogues. */
export type Wish =
  | 'export-key'
  | 'delete-cert'
  | 'replace-key'
  | 'reset-token'
  | 'init-token'
  | 'restore-token'
  | 'sign-out'
  | 'sign-in'
  | 'run-script'
  | 'run-action'
  | 'register-token'
  | 'read-proxy-password'
  | 'trust-authority';

/** As the window gets it in its address. */
export interface Question {
  wish: Wish;
  /** The certificate, token, address or notice that it is about; may be empty. */
  subject: string;
  /** The origin of the web page that asks; empty when nobody knows who it is. */
  asker: string;
}
