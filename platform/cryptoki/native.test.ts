/*
 * Runs the shared conformance tests against SoftHSM through the native binding, and guards the
 * speed of searching and reading many objects.
 */
import { expect, it } from 'vitest';
import { startCpuClock } from '../../testbed/harness/cpu-clock';
import { softHsm } from '../../testbed/harness/soft-hsm';
import { describeCryptoki } from './conformance.fixture';
import { CKC, CKF, ObjectClass } from './constants';
import { Session } from './session';

describeCryptoki('SoftHSM', softHsm);

it('reads 500 certificates well under a second', () => {
  const library = softHsm();
  library.C_Initialize();
  try {
    const slot = library.C_GetSlotList(true).at(-1)!;
    library.C_InitToken(slot, '1234', 'certificates');
    const handle = library.C_OpenSession(slot, CKF.SERIAL_SESSION | CKF.RW_SESSION);
    const session = new Session(handle, undefined, library);
    const value = Buffer.alloc(1500, 'certificate');
    for (let index = 0; index < 500; index++) {
      // Two bytes keep the ids distinct beyond 255: 499 becomes 1 and 243.
      const id = Buffer.from([index >> 8, index & 0xff]);
      // Session objects that are not private can be created without a login, and they go when the
      // session ends.
      const type = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: false, private: false };
      session.create({ ...type, id, subject: Buffer.alloc(100), value });
    }

    // Started after the objects exist, so that only the search and the reading count.
    const usedMs = startCpuClock();
    const found = [...session.find({ class: ObjectClass.CERTIFICATE })].map((certificate) =>
      certificate.getAttributes(['id', 'certType', 'label', 'subject', 'value']),
    );

    expect(usedMs()).toBeLessThan(1000);
    expect(found).toHaveLength(500);
    expect(found.every((certificate) => certificate.value.equals(value))).toBe(true);
  } finally {
    // Finalizing needs the functions of the library, so it comes before closing.
    library.C_Finalize();
    library.close();
  }
});
