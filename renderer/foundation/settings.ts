/** Addresses that this build leads to. */

export const USER_GUIDE_LINK = 'https://docs.halvern.example/keyward/user-guide';
export const SIGNING_GUIDE_LINK = 'https://docs.halvern.example/desktop-signer/user-guide';

/** What to do about scripts that fail after a certificate was issued. */
export const SCRIPTS_HELP_LINK = 'https://docs.halvern.example/keyward/post-processing-scripts';

/** What people accept who get certificates that document readers trust worldwide. */
export const ADOBE_AATL_ENDUSER_TNC_LINK = 'https://www.halvern.example/legal/document-signing-end-users';

export const CERTIFICATE_TERMS = 'https://www.halvern.example/legal/certificate-terms-of-use';
