/** Addresses that this build leads to. */

export const USER_GUIDE_LINK = 'https://docs.halvern.example/keyward/user-guide';
