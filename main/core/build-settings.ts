/**
 * Values chosen once for every build. Stored files and tokens depend on them: a changed value makes what an
 * earlier version wrote unreadable.
 */

/** Heads the tray and the notifications, and names the program's entries in the system. */
export const APP_NAME = 'Halvern Keyward';

/** The application's identity towards Windows. */
export const APP_ID = 'com.halvern.keyward';

/** Of the addresses by which web pages, the browser's sign-in and Windows' notifications reach the program. */
export const URI_SCHEME = 'hvkeyward';

/** Where the updates lie, unless the settings name another address. */
export const UPDATE_SERVER = 'https://updates.halvern.example/keyward';

/** Part of the key of stored and exported proxy passwords. */
export const PROXY_PASSWORD_PHRASE = 'halvern keyward seals proxy passwords with this';

/** Shared with the clients of the local API, which open the proxy's password with it. */
export const API_KEY_PHRASE = 'halvern keyward and its local clients';

/** Stands before the path of a cache file in its key material. */
export const CACHE_KEY_PREFIX = 'ZrxLodge:';

/** The PINs of the device token are derived with these. */
export const DEVICE_TOKEN_PHRASE = 'keyward device token:';
export const DEVICE_TOKEN_SO_LABEL = 'keyward-so-pin-key';
export const DEVICE_TOKEN_USER_LABEL = 'keyward-user-pin-key';

/** Clients of the local API derive the keys of a session with these too. */
export const CLIENT_HANDSHAKE_LABEL = 'KEYWARD-CH';
export const SERVER_HANDSHAKE_LABEL = 'KEYWARD-SH';
export const SERVER_ENCRYPTION_LABEL = 'KEYWARD-SERVER';
export const CLIENT_ENCRYPTION_LABEL = 'KEYWARD-CLIENT';

/** By these a user's local API knows what comes through the shared port, also when another version holds it. */
export const DISPATCHER_IDENTITY = 'keyward-dispatcher';
export const FORWARDING_DIGEST_TEXT = 'keyward-forwards-request';
export const FORWARDING_NO_BODY = 'keyward-no-body';
