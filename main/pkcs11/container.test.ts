import { createPublicKey, verify } from 'node:crypto';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import { CKC, CKF, ObjectClass } from '../../platform/cryptoki/constants';
import type { Handle } from '../../platform/cryptoki/types';
import {
  initializeToken,
  loadToken,
  openModule,
  PIN,
  softHsm,
  softwareLibrary,
} from '../../testbed/harness/tokens';
import { issue, toDer } from '../../testbed/world/certificates';
import type { Crypto } from './crypto';
import { generateEc, generateRsa } from './keys.fixture';
import { REQUEST_LABEL } from './x509-certificate-request';

/** Libraries choose the handles. */
const withoutHandle = (id: string) => id.replace(/-.*-/, ' ');

const DATA = Buffer.from('to be signed');

describe.each([
  { name: 'the software key store', load: softwareLibrary },
  { name: 'SoftHSM', load: softHsm },
])('a container on $name', ({ name, load }) => {
  let container: Crypto;

  beforeAll(async () => {
    const module = openModule(load());
    container = (await loadToken(module, initializeToken(module, 'Keys'))).crypto!;
    await container.login(PIN);
    generateRsa(container, '0a');
    generateEc(container, '0b');
  });

  it('tells the token what it offers', () => {
    expect(container.token.info).toBe(container.info);
    expect(container.info).toMatchObject({ slot: 0, name: 'Keys', isRemovable: false });
    expect(container.info?.algorithms).toEqual(expect.arrayContaining(['RSASSA-PKCS1-v1_5', 'ECDSA']));
    expect(container.session.slot.getToken()).toBe(container.token);
  });

  it('refuses a wrong PIN, and shows private keys only while the user is logged in', async () => {
    const kinds = async () => (await container.keyStorage.keys()).map(withoutHandle).sort();

    container.logout();
    container.logout();
    expect(container.isLoggedIn).toBe(false);
    expect(await kinds()).toEqual(['public 0a', 'public 0b']);
    await expect(container.login('wrong-pin')).rejects.toThrow('CKR_PIN_INCORRECT raised by C_Login');
    expect(container.isLoggedIn).toBe(false);

    await container.login(PIN);
    await container.login(PIN);
    expect(container.isLoggedIn).toBe(true);
    expect(await kinds()).toEqual(['private 0a', 'private 0b', 'public 0a', 'public 0b']);
  });

  it('shows each key with what it is for', async () => {
    const keys = [...(await container.keyStorage.keymap()).entries()];
    const shown = keys.map(([id, { algorithm, extractable }]) => [withoutHandle(id), algorithm, extractable]);
    const common = { token: true, sensitive: true };
    const rsa = { ...common, name: 'RSASSA-PKCS1-v1_5', label: 'RSA 0a', modulusLength: 2048 };
    const ec = { ...common, name: 'ECDSA', label: 'EC 0b', namedCurve: 'P-256' };
    expect(Object.fromEntries(shown.map(([id, ...rest]) => [id, rest]))).toMatchObject({
      'private 0a': [rsa, false],
      'private 0b': [ec, false],
      'public 0a': [{ ...rsa, sensitive: false }, true],
      'public 0b': [{ ...ec, sensitive: false }, true],
    });
  });

  it('signs in one part, in several and with a callback', async () => {
    const { privateKey, publicKey } = generateRsa(container, '0c');
    const { modulus, publicExponent } = publicKey.getAttributes(['modulus', 'publicExponent']);
    const [n, e] = [modulus, publicExponent].map((number) => number.toString('base64url'));
    const key = createPublicKey({ key: { kty: 'RSA', n, e }, format: 'jwk' });
    const start = () => container.session.createSign('SHA256_RSA_PKCS', privateKey);

    const parts = start();
    parts.update(DATA.subarray(0, 5));
    parts.update(DATA.subarray(5));
    const signatures = [
      parts.final(),
      start().once(DATA),
      await new Promise<Buffer>((resolve, reject) =>
        start().once(DATA, (error, signature) => (signature ? resolve(signature) : reject(error))),
      ),
    ];
    for (const signature of signatures) expect(verify('sha256', DATA, key, signature)).toBe(true);
  });

  it('lists certificates and requests, and reads each by its id', async () => {
    const { session, certStorage } = container;
    const id = Buffer.from('0a', 'hex');
    const certificates = await Promise.all(
      ['First', 'Second'].map((name) => issue({ subject: [['CN', name]] })),
    );
    const ders = certificates.map(({ certificate }) => toDer(certificate));
    for (const [index, value] of ders.entries()) {
      const subject = new Uint8Array(certificates[index]!.certificate.subject.toSchema().toBER());
      session.create({
        class: ObjectClass.CERTIFICATE,
        certType: CKC.X_509,
        token: true,
        id,
        subject,
        value,
      });
    }
    for (const label of [REQUEST_LABEL, 'Something else']) {
      session.create({ class: ObjectClass.DATA, token: true, label, objectId: id, value: DATA });
    }

    const ids = await certStorage.keys();
    expect(ids.map(withoutHandle)).toEqual(['x509 0a', 'x509 0a', 'request 0a']);
    const values = await Promise.all(ids.map((each) => certStorage.getValue(each)));
    expect(new Set(values)).toEqual(new Set([...ders, new Uint8Array(DATA)]));

    await certStorage.removeItem(ids[0]!);
    await certStorage.removeItem(ids[0]!);
    expect(await certStorage.getValue(ids[0]!)).toBeUndefined();
    expect(await certStorage.keys()).toEqual(ids.slice(1));
  });

  it.runIf(name === 'SoftHSM')('shows the keys behind one that the program cannot use', async () => {
    const { keyStorage, session } = container;
    const common = { token: true, id: Buffer.from('ed', 'hex') };
    const ed25519 = Buffer.from('130c656477617264733235353139', 'hex');
    const foreign = session.generateKeyPair(
      'EC_EDWARDS_KEY_PAIR_GEN',
      { ...common, paramsEC: ed25519, verify: true },
      { ...common, private: true, sign: true },
    );
    // SoftHSM lists in no fixed order.
    const isForeign = (handle: Handle) =>
      Number(Object.values(foreign).some((key) => key.handle.equals(handle)));
    const findObjects = session.lib.C_FindObjects.bind(session.lib);
    vi.spyOn(session.lib, 'C_FindObjects').mockImplementation((...args) =>
      findObjects(...args).sort((a, b) => isForeign(b) - isForeign(a)),
    );

    const ids = (await keyStorage.keys()).map(withoutHandle);
    const usable = [...(await keyStorage.keymap()).keys()].map(withoutHandle);
    expect(ids[0]).toBe('private ed');
    expect(usable).toEqual(ids.filter((id) => !id.endsWith('ed')));
    expect(usable).toEqual(expect.arrayContaining(['private 0a', 'private 0b', 'public 0a', 'public 0b']));
  });

  it('reopens a session of the same kind, logged out', async () => {
    await container.login(PIN);
    container.reset();
    expect(container.isLoggedIn).toBe(false);
    expect(container.session.getInfo().flags & CKF.RW_SESSION).toBe(CKF.RW_SESSION);
  });

  it('closes session and library though nobody is logged in', () => {
    container.logout();
    container.close();
    container.close();
    expect(() => container.session).toThrow(new TypeError('PKCS#11 session is not initialized'));
    expect(() => container.module.getSlots()).toThrow('CKR_CRYPTOKI_NOT_INITIALIZED');
    expect(() => load().C_Initialize()).not.toThrow();
  });
});
