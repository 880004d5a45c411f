/** Tests of network addresses, ports and URLs as a person types them. None of them ever throws. */

const DECIMAL_BYTE = '(?:25[0-5]|2[0-4]\\d|1\\d\\d|[1-9]?\\d)';
const IPV4 = new RegExp(`^${DECIMAL_BYTE}(?:\\.${DECIMAL_BYTE}){3}$`);
const IPV6_GROUP = /^[0-9a-f]{1,4}$/i;
const LABEL = '(?!-)[A-Za-z0-9-]{1,63}(?<!-)';
const HOST_NAME = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`);
const LOOKS_LIKE_IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/;

export function isValidIP(text: unknown): boolean {
  return typeof text === 'string' && IPV4.test(text);
}

/** Full or compressed with one "::"; no embedded IPv4 part, zone or brackets. */
export function isValidIPv6(text: unknown): boolean {
  if (typeof text !== 'string') return false;
  const parts = text.split('::');
  const groups = parts.flatMap((part) => (part === '' ? [] : part.split(':')));
  if (!groups.every((group) => IPV6_GROUP.test(group))) return false;
  return parts.length === 1 ? groups.length === 8 : parts.length === 2 && groups.length <= 7;
}

export function isValidServerName(text: unknown): boolean {
  return typeof text === 'string' && HOST_NAME.test(text) && !LOOKS_LIKE_IPV4.test(text);
}

export function isValidServer(text: unknown): boolean {
  return isValidIP(text) || isValidIPv6(text) || isValidServerName(text);
}

export function isValidPort(port: unknown): boolean {
  if (typeof port !== 'string' && typeof port !== 'number') return false;
  const value = /^\d+$/.test(String(port)) ? Number(port) : 0;
  return value >= 1 && value <= 65535;
}

/** An absolute URL of any scheme. */
export function isValidURL(text: unknown): boolean {
  return typeof text === 'string' && URL.canParse(text);
}
