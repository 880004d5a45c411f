/*
 * Derives a requestor and a language from a request's headers, each on its own. The `origin`
 * decides first: `user-agent` counts only beside one on localhost.
 */
import type { IncomingHttpHeaders } from 'node:http';
import type { RequestOptions } from '../../../common/commands/command';

const LANGUAGES = ['de', 'en', 'es', 'fr', 'it', 'ja', 'nl'];
const SYSTEM_CLIENT = 'VexilTokenExtension';

/** Who asks, and in which language. */
export function requestContextOf(
  headers: IncomingHttpHeaders,
): NonNullable<RequestOptions['requestContext']> {
  const { origin = '' } = headers;
  // `new URL` throws for an empty or broken origin, so `canParse` has to come first. The port
  // plays no part.
  const isLocal = URL.canParse(origin) && new URL(origin).hostname === 'localhost';
  const localRequestor = headers['user-agent'] === SYSTEM_CLIENT ? 'system' : 'renderer';
  return {
    requestor: isLocal ? localRequestor : 'browser',
    language: preferredLanguage(headers['accept-language'] ?? ''),
  };
}

/** The most wanted one that the program speaks, by the weights of RFC 9110, section 12.5.4. */
function preferredLanguage(acceptLanguage: string): string {
  const wishes = acceptLanguage.split(',').map((wish) => {
    const [tag = '', ...parameters] = wish.split(';').map((part) => part.trim().toLowerCase());
    const weight = parameters.find((parameter) => parameter.startsWith('q='))?.slice(2) ?? '1';
    return { language: tag.split('-', 1)[0]!, weight: Number(weight) };
  });
  // A weight that is no number becomes NaN, fails `> 0` and drops out.
  const known = wishes.filter(({ language, weight }) => LANGUAGES.includes(language) && weight > 0);
  // The sort is stable, so equal weights keep the header's order.
  return known.sort((a, b) => b.weight - a.weight)[0]?.language ?? 'en';
}
