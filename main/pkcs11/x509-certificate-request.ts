import * as pkijs from 'pkijs';
import { nameToPairs, pairsToLine } from '../pki/names';
import { CryptoCertificate, ParserError } from './crypto-certificate';

/** By this label requests are told from other data objects. */
export const REQUEST_LABEL = 'X509 Request';

/** A PKCS#10 request that a token keeps as a data object. */
export class X509CertificateRequest extends CryptoCertificate<pkijs.CertificationRequest> {
  readonly type = 'request';

  get subjectName(): string | undefined {
    return pairsToLine(nameToPairs(this.getData().subject)) || undefined;
  }

  parse(der: Uint8Array<ArrayBuffer>): pkijs.CertificationRequest {
    try {
      return pkijs.CertificationRequest.fromBER(der);
    } catch (cause) {
      throw new ParserError('Cannot parse PKCS10 certificate request', { cause });
    }
  }

  protected defaultLabel(): string {
    return REQUEST_LABEL;
  }

  protected describe() {
    return {};
  }

  toJSON() {
    const { publicKey, subjectName, type, value } = this;
    return { publicKey, subjectName, type, value: Buffer.from(value).toString('base64url') };
  }
}
