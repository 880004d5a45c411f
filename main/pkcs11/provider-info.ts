/*
 * Builds the record that presents a slot and its token: identity, position, names, algorithm
 * families and hardware flags. The values are read from the slot and its token at each call. For
 * the algorithms, the name of each mechanism is looked up in a map that is turned round once, at
 * load, from the table of families.
 */
import type { ProviderInfoRecord } from '../../common/token';
import type { MechanismEnum } from '../../platform/cryptoki/constants';
import { digest, ID_DIGEST } from './digest';
import { type Slot, SlotFlag } from './slot';

/** What a slot and its token offer. The windows get it as it is. */
export type ProviderInfo = ProviderInfoRecord;

/** The names of `MechanismEnum` that show each family. What a token can do with SHAKE alone is not offered. */
const FAMILIES: Record<string, (keyof typeof MechanismEnum)[]> = {
  'SHA-1': ['SHA_1'],
  'SHA-256': ['SHA256'],
  'SHA-384': ['SHA384'],
  'SHA-512': ['SHA512'],
  'RSASSA-PKCS1-v1_5': ['RSA_PKCS', 'SHA1_RSA_PKCS', 'SHA256_RSA_PKCS', 'SHA384_RSA_PKCS', 'SHA512_RSA_PKCS'],
  'RSA-PSS': ['SHA1_RSA_PKCS_PSS', 'SHA256_RSA_PKCS_PSS', 'SHA384_RSA_PKCS_PSS', 'SHA512_RSA_PKCS_PSS'],
  'RSA-OAEP': ['RSA_PKCS_OAEP'],
  ECDSA: ['ECDSA', 'ECDSA_SHA1', 'ECDSA_SHA256', 'ECDSA_SHA384', 'ECDSA_SHA512'],
  ECDH: ['ECDH1_DERIVE'],
  'AES-CBC': ['AES_CBC_PAD'],
  'AES-ECB': ['AES_ECB'],
  'AES-GCM': ['AES_GCM'],
  'AES-KW': ['AES_KEY_WRAP_PAD'],
  'ML-DSA': ['ML_DSA', 'ML_DSA_KEY_PAIR_GEN'],
  'HASH-ML-DSA': [
    'HASH_ML_DSA',
    'HASH_ML_DSA_SHA224',
    'HASH_ML_DSA_SHA256',
    'HASH_ML_DSA_SHA384',
    'HASH_ML_DSA_SHA512',
    'HASH_ML_DSA_SHA3_224',
    'HASH_ML_DSA_SHA3_256',
    'HASH_ML_DSA_SHA3_384',
    'HASH_ML_DSA_SHA3_512',
  ],
  'SLH-DSA': ['SLH_DSA', 'SLH_DSA_KEY_PAIR_GEN'],
  'HASH-SLH-DSA': [
    'HASH_SLH_DSA',
    'HASH_SLH_DSA_SHA224',
    'HASH_SLH_DSA_SHA256',
    'HASH_SLH_DSA_SHA384',
    'HASH_SLH_DSA_SHA512',
    'HASH_SLH_DSA_SHA3_224',
    'HASH_SLH_DSA_SHA3_256',
    'HASH_SLH_DSA_SHA3_384',
    'HASH_SLH_DSA_SHA3_512',
  ],
};

/**
 * Maps a mechanism name to its family, SHA256_RSA_PKCS to RSASSA-PKCS1-v1_5 for example. A name
 * may stand under one family only, since a later entry would replace the earlier.
 */
const familyOf = new Map<string, string>(
  Object.entries(FAMILIES).flatMap(([family, names]) => names.map((name) => [name, family] as const)),
);

/**
 * The list of slots is fetched again for each record, so the position follows the tokens present
 * at that moment and may change while the id stays.
 */
export function getProviderInfo(slot: Slot): ProviderInfo {
  return {
    id: calculateProviderID(slot),
    // The position among the slots with a token, or -1.
    slot: slot.module.getSlots(true).indexOf(slot),
    name: slot.getToken().label,
    reader: slot.slotDescription,
    serialNumber: slot.getToken().tokenInfo.serialNumber,
    algorithms: algorithmsOf(slot),
    isRemovable: (slot.flags & SlotFlag.REMOVABLE_DEVICE) !== 0,
    isHardware: (slot.flags & SlotFlag.HW_SLOT) !== 0,
  };
}

function calculateProviderID(slot: Slot): string {
  const { serialNumber } = slot.getToken().tokenInfo;
  // The handle separates readers with the same maker and description. The parts, their order and
  // the hex spelling all shape the id, so changing one of them gives every token a new id.
  const identity = [slot.manufacturerID, slot.slotDescription, serialNumber, slot.handle.toString('hex')];
  return digest(ID_DIGEST, Buffer.from(identity.join(''))).toString('hex');
}

/** Each family once, in the order of the slot's mechanism list. */
function algorithmsOf(slot: Slot): string[] {
  const mechanisms = slot.getMechanisms();
  // A set keeps the order of first insertion: SHA256_RSA_PKCS, ECDSA, RSA_PKCS give
  // RSASSA-PKCS1-v1_5, then ECDSA.
  const algorithms = new Set<string>();
  for (let index = 0; index < mechanisms.length; index++) {
    // A mechanism that the library can't describe is passed over like one outside the families, so
    // it doesn't cost the slot its whole list.
    const family = familyOf.get(mechanisms.tryGetItem(index)?.name ?? '');
    if (family) algorithms.add(family);
  }
  return [...algorithms];
}
