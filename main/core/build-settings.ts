/**
 * Values chosen once for every build. Stored files, tokens and peers depend on them: a changed value makes
 * what an earlier version wrote unreadable, or its partner's messages invalid.
 */

/** The application's identity towards Windows. */
export const APP_ID = 'com.halvern.keyward';

/** Where the updates lie, unless the settings name another address. */
export const UPDATE_SERVER = 'https://updates.halvern.example/keyward';

/** Part of the key of stored and exported proxy passwords. */
export const PROXY_PASSWORD_PHRASE = 'halvern keyward seals proxy passwords with this';

/** Stands before the path of a cache file in its key material. */
export const CACHE_KEY_PREFIX = 'ZrxLodge:';

/** The PINs of the device token are derived with these. */
export const DEVICE_TOKEN_PHRASE = 'keyward device token:';
export const DEVICE_TOKEN_SO_LABEL = 'keyward-so-pin-key';
export const DEVICE_TOKEN_USER_LABEL = 'keyward-user-pin-key';

/** Signed with the old key when a certificate is renewed; the web service expects exactly this text. */
export const RENEWAL_PROOF_TEXT = 'keyward-pop';

/** Proves that an address which opens a notice was made by this program. */
export const NOTICE_VERIFIER_TEXT = 'Halvern Keyward notice action verifier ';

/** The local API shares the following with its clients and its dispatcher. */
export const API_CLIENT_HANDSHAKE_LABEL = 'hkw-client';
export const API_SERVER_HANDSHAKE_LABEL = 'hkw-server';
export const API_SERVER_ENCRYPTION_LABEL = 'hkw-server-enc';
export const API_CLIENT_ENCRYPTION_LABEL = 'hkw-client-enc';
export const API_KEY_PHRASE = 'Halvern Keyward local API proxy key 1';
export const DISPATCHER_IDENTITY = 'keyward-dispatcher';
export const DISPATCHER_DIGEST_TEXT = 'keyward dispatch digest:';
export const DISPATCHER_EMPTY_BODY = 'keyward:no-body';
