import type { TextKeyEnd } from '../../../common/text-key';

export interface NetErrorEntry {
  /** The end of the text's key. */
  code: TextKeyEnd<typeof ERR_PREFIX>;
  /** The connection failed, so that a retry may help. */
  isConnErr: boolean;
}

export const ERR_PREFIX = 'error.net-error.';

/** What to look for in an error's text. The first one found counts. */
export const ERR_KEY_MAP: ReadonlyMap<string, NetErrorEntry> = new Map([
  ['ERR_NAME_NOT_RESOLVED', { code: 'name-not-resolved', isConnErr: true }],
  ['ERR_INTERNET_DISCONNECTED', { code: 'internet-disconnected', isConnErr: true }],
  ['ERR_NETWORK_CHANGED', { code: 'network-changed', isConnErr: true }],
  ['ERR_ADDRESS_UNREACHABLE', { code: 'address-unreachable', isConnErr: true }],
  ['ERR_CONNECTION_REFUSED', { code: 'conn-refused', isConnErr: true }],
  ['ERR_CONNECTION_RESET', { code: 'conn-reset', isConnErr: true }],
  ['ERR_CONNECTION_TIMED_OUT', { code: 'conn-timed-out', isConnErr: true }],
  ['ERR_TIMED_OUT', { code: 'conn-timed-out', isConnErr: true }],
  ['ERR_PROXY_CONNECTION_FAILED', { code: 'proxy-conn-failed', isConnErr: true }],
  ['ERR_TUNNEL_CONNECTION_FAILED', { code: 'tunnel-conn-failed', isConnErr: true }],
  ['ERR_ABORTED', { code: 'aborted', isConnErr: true }],
  ['ERR_NETWORK_IO_SUSPENDED', { code: 'network-io-suspended', isConnErr: true }],
  ['ERR_MANDATORY_PROXY_CONFIGURATION_FAILED', { code: 'proxy-configuration-failed', isConnErr: true }],
  ['ERR_CERT_AUTHORITY_INVALID', { code: 'cert-authority-invalid', isConnErr: false }],
  ['ERR_PROXY_CERTIFICATE_INVALID', { code: 'proxy-cert-invalid', isConnErr: false }],
  ['404', { code: 'file-not-found', isConnErr: false }],
  ['is not signed', { code: 'installer-not-signed', isConnErr: false }],
]);
