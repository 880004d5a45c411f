import type { GlckItems } from '../pki/glck-containers';

/** All that a container can carry, as base64. Our own files have certificates and key alone. */
export interface GLCKItems extends GlckItems {
  label?: string;
  profileOid?: string;
  policyRef?: string;
  policy?: string;
  clientPolicy?: string;
  exportFormats?: string;
}

export const LABEL_IDENTIFIER = 2300772679;
export const CERTIFICATE_CHAIN_IDENTIFIER = 284801832;
export const PROFILE_OID_IDENTIFIER = 152035440;
export const POLICY_REF_IDENTIFIER = 152035696;
export const POLICY_DATA_IDENTIFIER = 152037488;
export const EXPORT_FORMAT_IDENTIFIER = 529504685;
export const CLIENT_POLICY_DATA_IDENTIFIER = 152037493;
export const CERTIFICATE_IDENTIFIER = 101821990;
export const PRIVATE_KEY_IDENTIFIER = 336250858;
export const PRIVATE_KEY_PROTECTION_IDENTIFIER = 953292588;

/** Stands in the sealed part of the private key. */
export const PROTECTED_PKCS12_IDENTIFIER = 731275188;
