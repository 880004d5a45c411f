import { download } from '../../../foundation/download';

export class X509 {
  /** Offers the text as it is. */
  static download(filename: string, text: string): void {
    download(filename, text, 'application/x-pem-file');
  }
}
