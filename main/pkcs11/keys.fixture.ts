/*
 * Creates lasting RSA and EC pairs through the container's session, which must be open, and logged
 * in for the private halves. Both halves of a pair carry the same CKA_ID and label, so class and
 * handle tell them apart.
 */
import { KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../platform/cryptoki/template';
import type { Crypto } from './crypto';

/** Key pairs on a token, made by the library alone. */

const P256 = Buffer.from('06082a8648ce3d030107', 'hex');

/**
 * `template` comes last and reaches the private half alone: `{ sign: false }` takes signing from
 * it, while the public half still verifies.
 */
export function generateRsa({ session }: Crypto, id: string, template: AttributeTemplate = {}) {
  const common = { id: Buffer.from(id, 'hex'), token: true, label: `RSA ${id}`, keyType: KeyType.RSA };
  return session.generateKeyPair(
    'RSA_PKCS_KEY_PAIR_GEN',
    {
      ...common,
      class: ObjectClass.PUBLIC_KEY,
      modulusBits: 2048,
      publicExponent: Buffer.from([1, 0, 1]),
      verify: true,
      encrypt: true,
    },
    {
      ...common,
      class: ObjectClass.PRIVATE_KEY,
      private: true,
      sensitive: true,
      sign: true,
      decrypt: true,
      ...template,
    },
  );
}

export function generateEc({ session }: Crypto, id: string) {
  const common = { id: Buffer.from(id, 'hex'), token: true, label: `EC ${id}`, keyType: KeyType.EC };
  return session.generateKeyPair(
    'EC_KEY_PAIR_GEN',
    { ...common, class: ObjectClass.PUBLIC_KEY, paramsEC: P256, verify: true },
    { ...common, class: ObjectClass.PRIVATE_KEY, private: true, sensitive: true, sign: true },
  );
}
