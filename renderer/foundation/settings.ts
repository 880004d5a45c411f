/** Addresses that this build leads to. */

export const USER_GUIDE_LINK = 'https://docs.halvern.example/keyward/user-guide';
export const SIGNING_GUIDE_LINK = 'https://docs.halvern.example/desktop-signer/user-guide';

/** What to do about scripts that fail after a certificate was issued. */
export const SCRIPTS_HELP_LINK = 'https://docs.halvern.example/keyward/post-processing-scripts';
