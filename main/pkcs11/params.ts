/*
 * Carries mechanism parameters from the providers to the Cryptoki layer. Each class holds the
 * values under readable names together with a type tag that tells the parameter structures apart,
 * and toCKI gives the object under the field names of that layer, such as hashAlg for
 * hashAlgorithm. Tag and fields belong together, so a change to one needs a look at the other.
 */
import {
  CKH,
  CKZ_DATA_SPECIFIED,
  type EcKdf,
  MechanismEnum,
  RsaMgf,
} from '../../platform/cryptoki/constants';
import type { MechanismParams } from '../../platform/cryptoki/mechanism-record';
import { MechParams } from '../../platform/cryptoki/types';

export { MechParams };

/** FIPS 204 and FIPS 205 allow a context of at most 255 bytes. */
export const MAX_PQC_CONTEXT_LEN = 255;
/**
 * Tests the alphabet and at most two closing equals signs, not the length: 'QUJD' and 'QUI' both
 * match, and so does empty text. The URL-safe characters '-' and '_' don't.
 */
export const BASE64_RE = /^[A-Za-z0-9+/]*={0,2}$/;

/** For libraries before Cryptoki 2.40. */
export class AesGcmParams implements MechanismParams {
  /**
   * The union type is what lets the subclass replace the tag; with the single literal its override
   * would not compile.
   */
  readonly type: MechParams.AesGCM | MechParams.AesGCMv240 = MechParams.AesGCM;

  constructor(
    readonly iv: Uint8Array,
    readonly aad: Uint8Array = new Uint8Array(),
    readonly tagBits = 128,
  ) {}

  toCKI() {
    // The IV is measured in bits, so 12 bytes give 96. The tag length arrives in bits already.
    return { iv: this.iv, ivBits: this.iv.length * 8, aad: this.aad, tagBits: this.tagBits, type: this.type };
  }
}

export class AesGcm240Params extends AesGcmParams {
  /**
   * toCKI reads the tag through this, so the inherited method reports the newer structure without
   * being overridden.
   */
  override readonly type = MechParams.AesGCMv240;
}

export class EcdhParams implements MechanismParams {
  readonly type = MechParams.EcDH;
  /**
   * Declared only, so no property exists until the constructor assigns one. This matters because
   * toCKI hands out the instance itself.
   */
  declare readonly sharedData?: Uint8Array;
  /** The other party's point. */
  declare readonly publicData?: Uint8Array;

  constructor(
    readonly kdf: EcKdf,
    sharedData?: Uint8Array,
    publicData?: Uint8Array,
  ) {
    if (sharedData) this.sharedData = sharedData;
    if (publicData) this.publicData = publicData;
  }

  toCKI() {
    return this;
  }
}

export class RsaOaepParams implements MechanismParams {
  readonly source = CKZ_DATA_SPECIFIED;
  readonly type = MechParams.RsaOAEP;

  constructor(
    readonly hashAlgorithm = MechanismEnum.SHA1,
    readonly mgf = RsaMgf.MGF1_SHA1,
    /** The label. */
    readonly sourceData?: Uint8Array,
  ) {}

  toCKI() {
    const { hashAlgorithm: hashAlg, mgf, source, sourceData, type } = this;
    return { hashAlg, mgf, source, sourceData, type } as const;
  }
}

export class RsaPssParams implements MechanismParams {
  readonly type = MechParams.RsaPSS;

  /**
   * The defaults belong together: 20 bytes of salt are the length of a SHA-1 digest. A caller who
   * picks another hash has to pass the matching mask function and salt length too.
   */
  constructor(
    readonly hashAlgorithm = MechanismEnum.SHA1,
    readonly mgf = RsaMgf.MGF1_SHA1,
    readonly saltLength = 20,
  ) {}

  toCKI() {
    const { hashAlgorithm: hashAlg, mgf, saltLength: saltLen, type } = this;
    return { hashAlg, mgf, saltLen, type } as const;
  }
}

/** For ML-DSA and SLH-DSA, pure or with the hash in the mechanism's name. */
export class SignAdditionalContextParams implements MechanismParams {
  readonly type = MechParams.SignAdditionalContext;

  constructor(
    readonly hedgeVariant = CKH.HEDGE_REQUIRED,
    readonly pContext?: Uint8Array,
  ) {}

  toCKI() {
    const { type, hedgeVariant, pContext } = this;
    return { type, hedgeVariant, pContext } as const;
  }
}

/** For the generic pre-hash mechanisms, HASH_ML_DSA and HASH_SLH_DSA. */
export class HashSignAdditionalContextParams implements MechanismParams {
  readonly type = MechParams.HashSignAdditionalContext;

  /**
   * The hash has no default, because the generic mechanism's name doesn't tell which one was used.
   */
  constructor(
    readonly hash: MechanismEnum,
    readonly hedgeVariant = CKH.HEDGE_REQUIRED,
    readonly pContext?: Uint8Array,
  ) {}

  toCKI() {
    const { type, hedgeVariant, pContext, hash } = this;
    return { type, hedgeVariant, pContext, hash } as const;
  }
}
