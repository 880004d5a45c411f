import { Misc } from './misc';

const ARMOUR =
  /-----(BEGIN|END) (CERTIFICATE|CERTIFICATE REQUEST|PRIVATE KEY|ENCRYPTED PRIVATE KEY|PUBLIC KEY)-----/g;

/** PEM text, as the screens show and read it. */
export class PKIUtils {
  /** Breaks a text into lines of 64 characters. */
  static fmt2pem(text: string): string {
    return text.match(/.{1,64}/gs)?.join('\r\n') ?? '';
  }

  static appendHeader(header: string, base64: string): string {
    return base64 && `-----BEGIN ${header}-----\r\n${base64}\r\n-----END ${header}-----\r\n`;
  }

  /** Takes out the armour lines and empty lines. */
  static removeHeader(text: string): string {
    const lines = text.replace(ARMOUR, '').split(/\r?\n/);
    return lines.filter((line) => line.trim() !== '').join('\n');
  }

  static b642ary(text: string): Uint8Array<ArrayBuffer> {
    return new Uint8Array(Misc.base64ToArrayBuffer(text));
  }
}
