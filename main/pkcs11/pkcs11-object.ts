import type { TokenObject } from '../../platform/cryptoki/token-object';

/** Something that a token keeps as one object. */
export class Pkcs11Object {
  constructor(public p11Object?: TokenObject) {}

  static assertStorage(object: TokenObject | undefined): asserts object is TokenObject {
    if (!object) throw new TypeError('PKCS#11 object is empty');
  }
}
