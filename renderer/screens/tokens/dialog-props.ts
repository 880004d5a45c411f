import type { ReactNode } from 'react';
import type { CertDto } from '../../foundation/records/cert-dto';
import type { TokenDto } from '../../foundation/records/token-dto';

/** What the page of a token gives to a dialog, which is open for as long as it is drawn. */
export interface TokenDialogProps {
  token: TokenDto;
  onClose(): void;
  /** Has the page load its data anew, once the dialog has closed. */
  reload(): void;
}

export interface CertDialogProps extends TokenDialogProps {
  cert: CertDto;
}

export type DrawDialog = (frame: TokenDialogProps) => ReactNode;

/**
 * Opens a dialog of the token page. From its first request to the main process until it has closed, the page stays
 * as it is: what the dialog shows by then, such as a new management key, may exist nowhere else.
 */
export type ShowDialog = (draw: DrawDialog) => void;
