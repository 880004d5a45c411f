import { expect, it } from 'vitest';
import { exampleTokens } from '../../../../testbed/harness/example-state';
import { TokenDto } from '../../../foundation/records/token-dto';
import { isValidPIN } from './pin-length';

it.each([
  { pin: '', error: 'input.required' },
  { pin: '123', error: 'input.too-short 4' },
  { pin: '1234', error: '' },
  { pin: '12345678', error: '' },
  { pin: '123456789', error: 'input.too-long 8' },
])('a PIN of $pin.length characters: "$error"', ({ pin, error }) => {
  const [record] = exampleTokens;
  const token = new TokenDto({
    ...record!,
    tokenInfo: { ...record!.tokenInfo, minPinLen: 4, maxPinLen: 8 },
  });
  const t = (key: string, values: object = {}) => [key, ...Object.values(values)].join(' ');
  expect(isValidPIN(token, pin, t as never)).toEqual({ valid: error === '', error });
});
