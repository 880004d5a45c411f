/** Object identifiers of PKCS#12 files (RFC 7292). */

export const KEY_BAG = '1.2.840.113549.1.12.10.1.1';
export const SHROUDED_KEY_BAG = '1.2.840.113549.1.12.10.1.2';
export const CERTIFICATE_BAG = '1.2.840.113549.1.12.10.1.3';

/**
 * The writer gives a key and its own certificate the same value of this attribute.
 */
export const LOCAL_KEY_ID = '1.2.840.113549.1.9.21';
export const FRIENDLY_NAME = '1.2.840.113549.1.9.20';
