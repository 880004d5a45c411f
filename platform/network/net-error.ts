/**
 * A request failed before there was an answer. The message holds the name and nothing else: texts are chosen
 * by what stands in it, and an address could hold any of the words looked for.
 */
export class NetError extends Error {
  override readonly name = 'NetError';

  constructor(
    readonly code: `ERR_${string}`,
    options?: ErrorOptions,
  ) {
    super(`net::${code}`, options);
  }
}

const NAMES: Record<string, `ERR_${string}`> = {
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ECONNRESET: 'ERR_CONNECTION_RESET',
  EPIPE: 'ERR_CONNECTION_RESET',
  ETIMEDOUT: 'ERR_CONNECTION_TIMED_OUT',
  // A firewall on this computer.
  EACCES: 'ERR_NETWORK_ACCESS_DENIED',
  EPERM: 'ERR_NETWORK_ACCESS_DENIED',
  EHOSTUNREACH: 'ERR_ADDRESS_UNREACHABLE',
  ENETUNREACH: 'ERR_ADDRESS_UNREACHABLE',
  EPROTO: 'ERR_SSL_PROTOCOL_ERROR',
  ABORT_ERR: 'ERR_ABORTED',
  ERR_INVALID_URL: 'ERR_INVALID_URL',
};

export function toNetError(error: unknown, isOnline: () => boolean): NetError {
  if (error instanceof NetError) return error;
  const code = (error as NodeJS.ErrnoException | undefined)?.code ?? '';
  let name = NAMES[code] ?? (code.startsWith('HPE_') ? 'ERR_INVALID_HTTP_RESPONSE' : 'ERR_FAILED');
  const isLookupOrRoute = name === 'ERR_NAME_NOT_RESOLVED' || name === 'ERR_ADDRESS_UNREACHABLE';
  if (isLookupOrRoute && !isOnline()) name = 'ERR_INTERNET_DISCONNECTED';
  return new NetError(name, { cause: error });
}
