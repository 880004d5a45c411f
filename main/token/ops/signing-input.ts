/*
 * Swaps a hashing ECDSA mechanism for plain ECDSA over a digest computed here, when the token
 * lacks the first but offers the second; otherwise mechanism and data pass unchanged.
 */
import { createHash } from 'node:crypto';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import type { MechanismType } from '../../../platform/cryptoki/mechanism-record';
import type { Crypto } from '../../pkcs11/crypto';
import { Mechanism } from '../../pkcs11/mechanism';

/** The mechanism and the data that the token takes: many know ECDSA only for finished digests. */
export function toSigningInput(
  { session }: Crypto,
  mechanism: MechanismType,
  data: Uint8Array,
): [MechanismType, Uint8Array] {
  const wanted = Mechanism.create(mechanism).mechanism;
  // A name like ECDSA_SHA3_256 gives SHA3_256, which becomes SHA3-256 for node; other mechanisms
  // leave `digest` undefined.
  const [, digest] = /^ECDSA_(SHA.+)/.exec(MechanismEnum[wanted] ?? '') ?? [];
  if (!digest) return [mechanism, data];
  const offered = session.lib.C_GetMechanismList(session.slot.handle);
  if (offered.includes(wanted) || !offered.includes(MechanismEnum.ECDSA)) return [mechanism, data];
  return [MechanismEnum.ECDSA, createHash(digest.replace('_', '-')).update(data).digest()];
}
