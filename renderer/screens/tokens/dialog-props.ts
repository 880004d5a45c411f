import type { ReactNode } from 'react';
import type { CertDto } from '../../foundation/records/cert-dto';
import type { TokenDto } from '../../foundation/records/token-dto';

/** What the page of a token gives to a dialog, which is open for as long as it is drawn. */
export interface TokenDialogProps {
  token: TokenDto;
  onClose(): void;
  /** Has the page load its data anew. */
  reload(): void;
}

export interface CertDialogProps extends TokenDialogProps {
  cert: CertDto;
}

export type DrawDialog = (frame: TokenDialogProps) => ReactNode;

/**
 * Opens a dialog of the token page. Whatever becomes of the token, only the user closes it: what it shows, such as a new
 * management key, may exist nowhere else.
 */
export type ShowDialog = (draw: DrawDialog) => void;
