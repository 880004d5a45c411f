import { Integer, Sequence } from 'asn1js';
import { ECPoint } from './ec-point';

export class ECSignature {
  /** Tokens give r and s side by side; everybody else expects the ECDSA-Sig-Value of RFC 3279. */
  static toASN1(signature: Uint8Array): Uint8Array {
    const half = signature.length / 2;
    const numbers = [signature.subarray(0, half), signature.subarray(half)].map((number) => {
      const valueHex = new Uint8Array(ECPoint.deleteLeadingZeros(ECPoint.normalize(number)));
      return new Integer({ valueHex });
    });
    return new Uint8Array(new Sequence({ value: numbers }).toBER());
  }
}
