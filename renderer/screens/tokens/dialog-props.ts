import type { CertDto } from '../../foundation/records/cert-dto';
import type { TokenDto } from '../../foundation/records/token-dto';

/**
 * What every dialog of the token page gets. It is drawn only while it is open. From its first request to the main
 * process until it has closed, the page stays as it is, so that no result is lost; then it loads anew.
 */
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
