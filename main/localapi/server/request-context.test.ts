/*
 * Compares the result of `requestContextOf` for sets of request headers with the expected
 * requestor and language.
 */
import { expect, it } from 'vitest';
import { requestContextOf } from './request-context';

const local = 'http://localhost:3000';

// In the last row `pt` isn't spoken, `ja` has weight 0, and `de` with 0.9 beats `fr` with 0.8.
it.each([
  { headers: {}, requestor: 'browser', language: 'en' },
  {
    headers: { origin: 'https://localhost.example', 'user-agent': 'VexilTokenExtension' },
    requestor: 'browser',
    language: 'en',
  },
  { headers: { origin: local, 'user-agent': 'VexilTokenExtension' }, requestor: 'system', language: 'en' },
  {
    headers: { origin: local, 'accept-language': 'pt-BR, fr-CA;q=0.8, de;q=0.9, ja;q=0' },
    requestor: 'renderer',
    language: 'de',
  },
])('takes $headers for a $requestor that speaks $language', ({ headers, ...context }) => {
  expect(requestContextOf(headers)).toEqual(context);
});
