/*
 * Tests `Sign` against a fake library: how much room it leaves for a signature, and that it closes
 * an operation whose data was refused.
 */
import { expect, it } from 'vitest';
import { MechanismEnum } from '../../platform/cryptoki/constants';
import { toHandle } from '../../platform/cryptoki/handle';
import { HandleObject } from '../../platform/cryptoki/handle-object';
import { Session } from '../../platform/cryptoki/session';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { Sign } from './sign';

/** A library that refuses the second part of the data. */
function makeLibrary() {
  // Holds the order of the calls, so a test can see that the operation was ended and not just that
  // an error came out.
  const calls: string[] = [];
  const lib = {
    C_SignInit: () => calls.push('init'),
    C_SignUpdate: () => {
      throw new Error('refused');
    },
    C_SignFinal: () => {
      calls.push('final');
      // Ending fails as well, so the last test also shows that this second error doesn't hide
      // 'refused'.
      throw new Error('nothing to finish');
    },
    // Returns as many bytes as it was offered, which makes the room visible as the length of the
    // signature.
    C_Sign: (_session, _data, room) => Buffer.alloc(room!),
  } as Partial<Cryptoki> as Cryptoki;
  return {
    calls,
    lib,
    session: new Session(toHandle(1), undefined, lib),
    key: new HandleObject(toHandle(2), lib),
  };
}

// Mechanisms come as a name, a number or an object, here also in lower case. A number outside the
// known mechanisms gets the general 1024 bytes.
it.each([
  { mechanism: 'HASH_ML_DSA_SHA3_384', size: 4627 },
  { mechanism: MechanismEnum.ML_DSA, size: 4627 },
  { mechanism: { name: 'ml_dsa' }, size: 4627 },
  { mechanism: 'HASH_SLH_DSA_SHAKE256', size: 49856 },
  { mechanism: 'SHA256_RSA_PKCS', size: 1024 },
  { mechanism: 0x80000001, size: 1024 },
])('leaves $size bytes for a signature by $mechanism', ({ mechanism, size }) => {
  const { session, key } = makeLibrary();
  expect(new Sign(session, mechanism, key).once(Buffer.alloc(1))).toHaveLength(size);
});

it('ends an operation whose data is refused', () => {
  const { calls, session, key } = makeLibrary();
  const sign = new Sign(session, 'SHA256_RSA_PKCS', key);
  expect(() => sign.update(Buffer.alloc(1))).toThrow('refused');
  expect(calls).toEqual(['init', 'final']);
});
