import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { describeCryptoki } from './conformance';
import { CKC, CKF, ObjectClass } from './constants';
import { loadCryptoki } from './load';
import { Session } from './session';

const SOFTHSM = '/usr/lib/softhsm/libsofthsm2.so';

function isolateSoftHsm(): void {
  const tokens = join(homedir(), 'softhsm');
  mkdirSync(tokens);
  const configuration = join(homedir(), 'softhsm2.conf');
  writeFileSync(configuration, `directories.tokendir = ${tokens}\nlog.level = ERROR\n`);
  process.env.SOFTHSM2_CONF = configuration;
}

isolateSoftHsm();
describeCryptoki('SoftHSM', () => loadCryptoki(SOFTHSM));

it('reads 500 certificates well under a second', () => {
  const library = loadCryptoki(SOFTHSM);
  library.C_Initialize();
  try {
    const slot = library.C_GetSlotList(true).at(-1)!;
    library.C_InitToken(slot, '1234', 'certificates');
    const handle = library.C_OpenSession(slot, CKF.SERIAL_SESSION | CKF.RW_SESSION);
    const session = new Session(handle, undefined, library);
    const value = Buffer.alloc(1500, 'certificate');
    for (let index = 0; index < 500; index++) {
      const id = Buffer.from([index >> 8, index & 0xff]);
      const type = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: false, private: false };
      session.create({ ...type, id, subject: Buffer.alloc(100), value });
    }

    const start = performance.now();
    const found = [...session.find({ class: ObjectClass.CERTIFICATE })].map((certificate) =>
      certificate.getAttributes(['id', 'certType', 'label', 'subject', 'value']),
    );
    const elapsedMs = performance.now() - start;

    expect(found).toHaveLength(500);
    expect(found.every((certificate) => certificate.value.equals(value))).toBe(true);
    expect(elapsedMs).toBeLessThan(1000);
  } finally {
    library.C_Finalize();
    library.close();
  }
});
