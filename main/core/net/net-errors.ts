/*
 * Holds two tables that turn the text of a network error into a message for the user.
 * `ERR_KEY_MAP` leads from a piece of the error's text to a code and a retry hint, and
 * `NET_ERROR_TEXTS` leads from that code to a text key. A text with `ERR_NETWORK_ACCESS_DENIED`,
 * for example, gives `conn-refused` with `isConnErr` true, and then
 * `error.net-error.conn-refused`. A `Map` is walked in insertion order, so the order of its
 * entries is part of the behaviour: "404" can also occur in an address, and it stands behind the
 * `ERR_` names so that these win.
 */
import type { TextKey } from '../../../common/text-key';

/**
 * `satisfies` checks that each value is a known text key, yet keeps the exact property names,
 * which a plain `Record<string, TextKey>` annotation would widen to string. `NetErrorCode` depends
 * on those names.
 */
export const NET_ERROR_TEXTS = {
  'wrong-answer': 'error.net-error.wrong-answer',
  'name-not-resolved': 'error.net-error.name-not-resolved',
  'internet-disconnected': 'error.net-error.internet-disconnected',
  'network-changed': 'error.net-error.network-changed',
  'address-unreachable': 'error.net-error.address-unreachable',
  'conn-refused': 'error.net-error.conn-refused',
  'conn-reset': 'error.net-error.conn-reset',
  'conn-timed-out': 'error.net-error.conn-timed-out',
  'proxy-conn-failed': 'error.net-error.proxy-conn-failed',
  'tunnel-conn-failed': 'error.net-error.tunnel-conn-failed',
  'proxy-not-in-settings': 'error.net-error.proxy-not-in-settings',
  aborted: 'error.net-error.aborted',
  'network-io-suspended': 'error.net-error.network-io-suspended',
  'proxy-configuration-failed': 'error.net-error.proxy-configuration-failed',
  'cert-authority-invalid': 'error.net-error.cert-authority-invalid',
  'proxy-cert-invalid': 'error.net-error.proxy-cert-invalid',
  'cert-date-invalid': 'error.net-error.cert-date-invalid',
  'invalid-address': 'error.net-error.invalid-address',
  'file-not-found': 'error.net-error.file-not-found',
  'installer-not-signed': 'error.net-error.installer-not-signed',
} as const satisfies Record<string, TextKey>;

/**
 * Derived from the table, so an entry with a code that has no text doesn't compile. A new code
 * therefore goes into `NET_ERROR_TEXTS` first.
 */
export type NetErrorCode = keyof typeof NET_ERROR_TEXTS;

export interface NetErrorEntry {
  code: NetErrorCode;
  /** The connection failed, so that a retry may help. */
  isConnErr: boolean;
}

/**
 * Several map entries share this one object, so a change to it applies to all of them. It counts
 * as a connection error even for `ERR_CERT_COMMON_NAME_INVALID`, unlike the other certificate
 * errors, since the answer may come from a log-in page and a later try may reach the real server.
 */
const WRONG_ANSWER: NetErrorEntry = { code: 'wrong-answer', isConnErr: true };

/** What to look for in an error's text. The first one found counts. */
export const ERR_KEY_MAP: ReadonlyMap<string, NetErrorEntry> = new Map<string, NetErrorEntry>([
  ['ERR_NAME_NOT_RESOLVED', { code: 'name-not-resolved', isConnErr: true }],
  ['ERR_INTERNET_DISCONNECTED', { code: 'internet-disconnected', isConnErr: true }],
  ['ERR_NETWORK_CHANGED', { code: 'network-changed', isConnErr: true }],
  ['ERR_ADDRESS_UNREACHABLE', { code: 'address-unreachable', isConnErr: true }],
  ['ERR_CONNECTION_REFUSED', { code: 'conn-refused', isConnErr: true }],
  ['ERR_NETWORK_ACCESS_DENIED', { code: 'conn-refused', isConnErr: true }],
  ['ERR_CONNECTION_RESET', { code: 'conn-reset', isConnErr: true }],
  ['ERR_CONNECTION_TIMED_OUT', { code: 'conn-timed-out', isConnErr: true }],
  ['ERR_TIMED_OUT', { code: 'conn-timed-out', isConnErr: true }],
  ['ERR_PROXY_CONNECTION_FAILED', { code: 'proxy-conn-failed', isConnErr: true }],
  ['ERR_TUNNEL_CONNECTION_FAILED', { code: 'tunnel-conn-failed', isConnErr: true }],
  ['ERR_PROXY_AUTH_REQUESTED', { code: 'proxy-not-in-settings', isConnErr: true }],
  ['ERR_ABORTED', { code: 'aborted', isConnErr: true }],
  ['ERR_NETWORK_IO_SUSPENDED', { code: 'network-io-suspended', isConnErr: true }],
  ['ERR_MANDATORY_PROXY_CONFIGURATION_FAILED', { code: 'proxy-configuration-failed', isConnErr: true }],
  ['ERR_CERT_AUTHORITY_INVALID', { code: 'cert-authority-invalid', isConnErr: false }],
  ['ERR_PROXY_CERTIFICATE_INVALID', { code: 'proxy-cert-invalid', isConnErr: false }],
  ['ERR_CERT_INVALID', { code: 'cert-authority-invalid', isConnErr: false }],
  ['ERR_CERT_REVOKED', { code: 'cert-authority-invalid', isConnErr: false }],
  ['ERR_CERT_DATE_INVALID', { code: 'cert-date-invalid', isConnErr: false }],
  ['ERR_INVALID_URL', { code: 'invalid-address', isConnErr: false }],
  ['ERR_UNKNOWN_URL_SCHEME', { code: 'invalid-address', isConnErr: false }],
  // Who isn't on the network yet meets these: its log-in page speaks for every server.
  ['ERR_CERT_COMMON_NAME_INVALID', WRONG_ANSWER],
  ['ERR_FAILED', WRONG_ANSWER],
  ['ERR_FILE_TOO_BIG', WRONG_ANSWER],
  ['ERR_INVALID_HTTP_RESPONSE', WRONG_ANSWER],
  ['ERR_INVALID_RESPONSE', WRONG_ANSWER],
  ['ERR_SSL_PROTOCOL_ERROR', WRONG_ANSWER],
  ['ERR_TOO_MANY_REDIRECTS', WRONG_ANSWER],
  ['ERR_UNSAFE_REDIRECT', WRONG_ANSWER],
  ['404', { code: 'file-not-found', isConnErr: false }],
  ['is not signed', { code: 'installer-not-signed', isConnErr: false }],
]);
