import type { ReactNode } from 'react';
import type { CertDto } from '../../foundation/records/cert-dto';
import type { TokenDto } from '../../foundation/records/token-dto';

/** What every dialog of the token page gets. */
export interface TokenDialogProps {
  token: TokenDto;
  show: boolean;
  onClose(): void;
}

export interface CertDialogProps extends TokenDialogProps {
  cert: CertDto;
  /** The certificates of all tokens. */
  certs: CertDto[];
}

/** What the page gives to a dialog that it opens. */
export interface DialogFrame extends TokenDialogProps {
  /** Has the page load its data anew, once the dialog has closed. */
  reload(): void;
}

export type DrawDialog = (frame: DialogFrame) => ReactNode;

/**
 * Opens a dialog of the token page. From its first request to the main process until it has closed, the page stays
 * as it is: what the dialog shows by then, such as a new management key, may exist nowhere else.
 */
export type ShowDialog = (draw: DrawDialog) => void;
