import { PKIUtils } from './pki-utils';

/** Offers what an address holds as a file. */
export function downloadFrom(address: string, filename: string): void {
  const link = document.createElement('a');
  link.href = address;
  link.download = filename;
  document.body.append(link);
  link.click();
  link.remove();
}

export function download(filename: string, content: BlobPart, type = 'application/octet-stream'): void {
  const address = URL.createObjectURL(new Blob([content], { type }));
  downloadFrom(address, filename);
  // The browser reads the content after this function has returned.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}

/** Containers of keys and certificates arrive from the main process as base64. */
export class PKCS12 {
  static download(filename: string, base64: string): void {
    download(filename, PKIUtils.b642ary(base64), 'application/x-pkcs12');
  }
}

export class GLCK {
  static download(filename: string, base64: string): void {
    download(filename, PKIUtils.b642ary(base64));
  }
}

export class X509 {
  /** Offers the text as it is. */
  static download(filename: string, text: string): void {
    download(filename, text, 'application/x-pem-file');
  }
}
