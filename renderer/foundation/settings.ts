/** Addresses that this build leads to. */

const HELP = 'https://docs.halvern.example/keyward';

export const USER_GUIDE_LINK = `${HELP}/user-guide`;
/** How to find out why a script failed that should run after a certificate was issued. */
export const HELP_LINK = `${HELP}/post-processing-scripts`;
/** The guide of the cloud document-signing service. */
export const QRE_USER_GUIDE_LNK = `${HELP}/document-signing`;
export const ADOBE_AATL_ENDUSER_TNC_LINK = 'https://www.halvern.example/terms/aatl-end-user';
export const CERTIFICATE_TERMS = 'https://www.halvern.example/terms/certificates';

/** Where users sign in unless they or their administrator say otherwise. */
export const DEFAULT_SIGN_IN_HOST = 'https://nexus.halvern.example';
