/*
 * Drives automatic enrollment and renewal on a simulated YubiKey where two profiles, and the
 * user's own imports, compete for one place. Each test starts with a fresh device that is logged
 * in, bends the web service's answers through `world.overrides`, and runs the program's checks
 * under a temporary policy. The outcome is judged by the titles posted for a profile and by a real
 * signature with the certificate's key, as a certificate in the registry alone doesn't show that
 * its key survived. The device and the token are shared variables that some tests replace midway,
 * so the helpers read them only when called.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { EnrollStatus, KeyStoreIds, UserType, YubiKeySlot } from '../../../common/enums';
import { createCryptoki } from '../../../companions/hvswkeystore';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { loadToken, openModule, typePins } from '../../../testbed/harness/tokens';
import { decide } from '../../../testbed/world/control';
import type { Override } from '../../../testbed/world/world';
import { type PluggedYubiKey, plugInYubiKey } from '../../../testbed/yubikey/plug-in';
import { DEFAULT_PIN } from '../../../testbed/yubikey/ykman';
import { BaseCache } from '../../core/cache';
import { runFor } from '../../core/caller';
import type { BaseToken } from '../../token/base-token';
import { generateSPKI } from '../../token/csr/spki';
import { certify } from '../../token/ops/certificates.fixture';
import { makeKeyFiles, PASSWORD, writePkcs12 } from '../../token/ops/import.fixture';
import { reopen } from '../../token/ops/login';
import { tokenHooks } from '../../token/token-hooks';
import { CertMgmtService } from '../cert-mgmt-service';
import {
  enroll,
  LOST_ANSWER,
  plugIn,
  posted,
  registry,
  signInOnce,
  withPolicy,
  world,
} from './computer.fixture';
import { KeyPlace } from './key-place';

vi.setConfig({ testTimeout: 180_000 });

signInOnce('tomas');

const HARDWARE = 'Elliptic curve';
const OTHER = 'Short life';
const AUTOMATIC = { autoEnroll: true, allowedKeyStores: ['ANY_HARDWARE'] };
let device: PluggedYubiKey;
let yubiKey: BaseToken;

/** With a library of its own, as each program has one. */
const load = (lib: Cryptoki) => loadToken(openModule(lib, { id: KeyStoreIds.YUBIKEY, removable: true }), 0);

// The order matters: the library is opened on the device that has just been plugged in, and the
// PIN has to be set before the login asks for it. The library is wrapped by `device.ways`, through
// which tests change how it behaves. Libraries that tests open later with a bare `createCryptoki`
// go without that wrapper.
beforeEach(async () => {
  device = plugInYubiKey();
  yubiKey = await plugIn(await load(device.ways.cover(createCryptoki(device.library))));
  typePins(DEFAULT_PIN);
  await yubiKey.loginByPinPad('test');
  await registry.load();
});
// The spies sit on prototypes and shared objects such as `KeyPlace.prototype` and
// `tokenHooks.pinPad`, and a moved clock is global, so either would leak into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Finds keys and certificates alike, as it filters by the id alone. Id 1 is where the tests look
 * for what is in the Authentication slot. It needs an open session on the current `yubiKey`.
 */
const inPlace = () => [...yubiKey.crypto!.session.find({ id: Buffer.of(1) })];
const checkEnrollments = async () => void (await CertMgmtService.getInstance().enrollCheck());
/**
 * Keeps the order of posting, so `at(-1)` is the latest title, while `toEqual` on the whole list
 * also proves that nothing else was posted for the profile.
 */
const titlesFor = (name: string) =>
  posted.filter(({ messageParm }) => messageParm?.profname === name).map(({ titleId }) => titleId);

/** The error, when the certificate's key doesn't sign. */
async function sign(thumbprintSha256: string): Promise<string> {
  // A certificate that the registry doesn't know makes this throw, so a test fails here too and
  // not only on a returned error. An empty string means that the key has signed.
  const { id } = registry.getCertByThumbPrintSha256(thumbprintSha256)!;
  const request = { certId: id, sigAlgo: 'ecdsaWithSha256', format: 'ECDSA', datab64: 'SGVsbG8=' };
  return (await yubiKey.sign(request)).error;
}

/** What the user does in the dashboard, or in another program. */
const importOwn = (token = yubiKey) =>
  runFor({ kind: 'user' }, async () => {
    // The key goes to the Authentication slot, which is also where the automatic enrollment wants
    // to put its own. The default token is looked up at each call, so a test that has replaced
    // `yubiKey` imports to the new one.
    const file = writePkcs12(makeKeyFiles('P-256', 'Own'));
    const options = { slot: YubiKeySlot.Authentication };
    const imported = await token.importCert({
      format: 'PKCS12',
      datab64: file,
      passwd: PASSWORD,
      extractable: false,
      options,
    });
    expect(imported).toMatchObject({ error: '' });
  });

/**
 * Loads the registry anew, since the import may have gone through another library. The result is
 * undefined when the certificate is gone and an error text when its key doesn't sign, so only ''
 * proves that both are still there.
 */
async function signOwn(): Promise<string | undefined> {
  await registry.load();
  const own = registry.getAll().find((each) => each.getSubjectStr() === 'CN=Own');
  return own && sign(own.thumbprintSha256);
}

describe('What the program does by itself', () => {
  // The key for the other profile already fills the place. The check may only post the offer: the
  // single enrollment on the web service is still the first one, and its key still signs.
  it("leaves the user's own key where it is, and offers him the enrollment", async () => {
    expect(await enroll(OTHER, yubiKey.id)).toMatchObject({ error: '' });
    await yubiKey.logout();
    await withPolicy(HARDWARE, AUTOMATIC, checkEnrollments);
    expect(titlesFor(HARDWARE)).toEqual(['action.title.enroll-cert']);
    expect(world.state.enrollments).toHaveLength(1);
    expect(await sign(world.state.certificates[0]!.record.thumbprintSha256)).toBe('');
  });

  it('does the same for a key without a certificate', async () => {
    const slot = YubiKeySlot.Authentication;
    await yubiKey.generate({
      format: 'PKCS10',
      keyType: 'ECDSA',
      keySize: '256',
      sigAlgo: 'ecdsaWithSha256',
      extractable: false,
      options: { slot },
    });
    // A newly made key pair would have another public point, so equal lists before and after show
    // that the key wasn't replaced. Without a certificate there is nothing to sign with through
    // the registry.
    const readKeys = () => inPlace().map((key) => key.tryGetAttributes(['pointEC']).pointEC);
    const before = readKeys();
    await withPolicy(HARDWARE, AUTOMATIC, checkEnrollments);
    expect([titlesFor(HARDWARE), readKeys()]).toEqual([['action.title.enroll-cert'], before]);
  });

  // The second row wraps `replug` in a function because the table is built before `beforeEach` has
  // set `device`.
  it.each([
    { name: 'is in', replug: () => {} },
    { name: 'is in, and that is put back at once', replug: () => device.ways.replug() },
  ])('leaves the key that another program makes while the device $name', async ({ replug }) => {
    // The import runs through a second library on the same device, so the program's own token
    // object takes no part in it and the check has to find the foreign key by itself.
    await importOwn(await load(createCryptoki(device.library)));
    replug();
    await withPolicy(HARDWARE, AUTOMATIC, checkEnrollments);
    expect(titlesFor(HARDWARE)).toEqual(['action.title.enroll-cert']);
    expect(await signOwn()).toBe('');
  });

  // The key is made before the request is sent, so a refusal can leave a key without a
  // certificate. It looks like a key of the user's, yet the program has to recognize it as its own
  // leftover and may use the place again.
  describe('goes on after a refused request, whose key the library has left,', () => {
    const refuseOnce = async () => {
      world.overrides = [{ path: '/api/v1/cert/enrollment', method: 'POST', status: 403 }];
      await checkEnrollments();
      world.overrides = [];
      await reopen(yubiKey);
      // Guards the premise: were the place empty, the next check would succeed without having to
      // tell a leftover from a foreign key.
      expect(inPlace()).not.toEqual([]);
    };

    it('and enrolls at the next check', async () => {
      await withPolicy(HARDWARE, AUTOMATIC, async () => {
        await refuseOnce();
        await checkEnrollments();
      });
      expect(titlesFor(HARDWARE).at(-1)).toBe('notice.title.auto-enroll-success');
      expect(await sign(world.state.certificates[0]!.record.thumbprintSha256)).toBe('');
    });

    it('but not once somebody has got a certificate for it', async () => {
      await withPolicy(HARDWARE, AUTOMATIC, async () => {
        await refuseOnce();
        // Takes the public key that the refused request left and has a certificate made for it.
        // Importing that as X509 brings no key along, so the leftover itself is now in use and the
        // next check may only offer the enrollment.
        const [key] = yubiKey.crypto!.session.find({ class: ObjectClass.PUBLIC_KEY, id: Buffer.of(1) });
        const certificate = await certify(generateSPKI('ECDSA', key!, 'ECDSA', '256')!, {
          subject: [['CN', 'Own']],
        });
        const other = await load(createCryptoki(device.library));
        const datab64 = Buffer.from(certificate).toString('base64');
        expect(await other.importCert({ format: 'X509', datab64 })).toMatchObject({ error: '' });
        await checkEnrollments();
      });
      expect(titlesFor(HARDWARE).at(-1)).toBe('action.title.enroll-cert');
      expect(await signOwn()).toBe('');
    });
  });

  it("puts no profile's key in the place of another one's", async () => {
    // The policies are nested so that both hold during one and the same check. One profile gets
    // the place and the other is merely offered its enrollment; the titles are sorted because it
    // doesn't matter which one wins.
    await withPolicy(HARDWARE, AUTOMATIC, () => withPolicy(OTHER, AUTOMATIC, checkEnrollments));
    expect([...titlesFor(HARDWARE), ...titlesFor(OTHER)].sort()).toEqual([
      'action.title.enroll-cert',
      'notice.title.auto-enroll-success',
    ]);
    expect(await sign(world.state.certificates[0]!.record.thumbprintSha256)).toBe('');
  });

  it('brings a late certificate to its key, and leaves the place alone that the profile names by now', async () => {
    const other = { yubikeySlot: YubiKeySlot.KeyManagement };
    await withPolicy(OTHER, other, async () => {
      expect(await enroll(OTHER, yubiKey.id)).toMatchObject({ error: '' });
    });
    world.overrides = LOST_ANSWER;
    expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ success: false });
    world.overrides = [];
    // The profile now names the KeyManagement slot, which holds the other profile's key, while the
    // key of the request whose answer got lost was made in the earlier place. Following the new
    // policy would break one of the two certificates, so both have to sign.
    await withPolicy(HARDWARE, other, checkEnrollments);
    const thumbprints = world.state.certificates.map(({ record }) => record.thumbprintSha256);
    expect(thumbprints).toHaveLength(2);
    for (const thumbprint of thumbprints) expect(await sign(thumbprint)).toBe('');
  });

  it('takes no working key away for a renewal that somebody has to approve, and finishes the one that the user begins', async () => {
    await withPolicy(HARDWARE, AUTOMATIC, async () => {
      expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
    });
    const { id: hksCertId, thumbprintSha256, certProfileId: profileId } = world.state.certificates[0]!.record;
    await withPolicy(HARDWARE, { ...AUTOMATIC, manualApproval: true }, async () => {
      // Moves the clock 340 days ahead, which makes the renewal due. Only `Date` is faked, so that
      // real timers keep running and nothing that waits for one hangs.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 340 * 86_400_000 });
      await CertMgmtService.getInstance().renewCheck();
      expect(titlesFor(HARDWARE)).toEqual(['action.title.renew-cert']);
      // The old key still signs and the web service still has one enrollment, so the check has
      // neither replaced the key nor sent a request.
      expect([await sign(thumbprintSha256), world.state.enrollments.length]).toEqual(['', 1]);

      const byHand = await registry.renew({ tokenId: yubiKey.id, profileId, hksCertId });
      expect(byHand).toMatchObject({ error: '', status: 'PENDING' });
      // The newest request is looked up in each round, because the check after the rejection may
      // have sent another one. The second round approves it, and the check after that has to fetch
      // the certificate.
      for (const decision of [EnrollStatus.REJECTED, EnrollStatus.ISSUED]) {
        await decide(world, world.state.enrollments.at(-1)!.id, decision);
        await CertMgmtService.getInstance().renewCheck();
      }
    });
    expect(titlesFor(HARDWARE)).not.toContain('action.title.auto-renew-failure');
    expect(titlesFor(HARDWARE).at(-1)).toBe('notice.title.auto-renew-success');
    expect(await sign(world.state.certificates[1]!.record.thumbprintSha256)).toBe('');
  });

  it('tries again where an earlier try has left its key', async () => {
    await withPolicy(HARDWARE, AUTOMATIC, async () => {
      // Only the call for the certificate fails, so the request has been accepted and the key is
      // already in its place. After the logout the second check has to log in again and still take
      // that key for its own.
      world.overrides = [{ path: '/api/v1/cert/issuance', isDown: true }];
      await checkEnrollments();
      expect(inPlace()).not.toEqual([]);
      await yubiKey.logout();
      world.overrides = [];
      await checkEnrollments();
    });
    expect(titlesFor(HARDWARE)).toEqual([
      'action.title.auto-enroll-failure',
      'notice.title.auto-enroll-success',
    ]);
  });
});

describe('When the user has a new key made in the place of another one, and then', () => {
  beforeEach(async () => {
    expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
  });

  it('the web service refuses its certificate, he is offered the lost one anew', async () => {
    // Yubico's own library would leave nothing of it.
    yubiKey = await plugIn(await load(createCryptoki(device.library)));
    world.overrides = [{ path: '/api/v1/cert/enrollment', method: 'POST', status: 403 }];
    // The new key has pushed out the one of the first profile before its own request is refused,
    // so the user is left with neither certificate.
    expect(await enroll(OTHER, yubiKey.id)).toMatchObject({ success: false });
    world.overrides = [];
    // Empties the shared array in place, since `titlesFor` reads that same array. Only what the
    // next check posts is then counted.
    posted.length = 0;
    await checkEnrollments();
    expect(titlesFor(HARDWARE)).toEqual(['action.title.enroll-cert']);
    expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
    posted.length = 0;
    await checkEnrollments();
    expect(titlesFor(HARDWARE)).toEqual([]);
  });

  it('his renewal is cut off, the next check goes on with it long before the old certificate ends', async () => {
    const { id: hksCertId, certProfileId: profileId } = world.state.certificates[0]!.record;
    // The clock isn't moved here, so the certificate is still new and no date makes its renewal
    // due. The check can only go on because it knows of the renewal that was begun, whose new key
    // has already replaced the old one.
    world.overrides = [{ path: '/api/v1/cert/renewal-enrollment', isDown: true }];
    const renewed = await registry.renew({ tokenId: yubiKey.id, profileId, hksCertId });
    expect(renewed).toMatchObject({ success: false });
    world.overrides = [];
    await withPolicy(HARDWARE, AUTOMATIC, async () => {
      await checkEnrollments();
      await CertMgmtService.getInstance().renewCheck();
    });
    expect(titlesFor(HARDWARE)).toEqual(['notice.title.auto-renew-success']);
    expect(world.state.certificates).toHaveLength(2);
    expect(await sign(world.state.certificates[1]!.record.thumbprintSha256)).toBe('');
  });
});

it('a renewal that was approved after its key had to make room gets its certificate for another key', async () => {
  expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
  const { id: hksCertId, certProfileId: profileId } = world.state.certificates[0]!.record;
  const renew = () => registry.renew({ tokenId: yubiKey.id, profileId, hksCertId });
  await withPolicy(HARDWARE, { manualApproval: true }, () =>
    withPolicy(OTHER, { manualApproval: true }, async () => {
      // The renewal waits with its key in the place, then the other profile's enrollment takes
      // that place, and only then is the renewal approved. The approved request therefore has no
      // key any more. The other request stays pending, so the second certificate below can only be
      // the renewal's.
      const { enrollmentId } = await renew();
      expect(await enroll(OTHER, yubiKey.id)).toMatchObject({ error: '', status: 'PENDING' });
      await decide(world, enrollmentId, EnrollStatus.ISSUED);
    }),
  );
  expect(await renew()).toMatchObject({ success: true, error: '' });
  expect(await sign(world.state.certificates[1]!.record.thumbprintSha256)).toBe('');
});

it('tells the user that another device has taken the place of his while the web service was at work', async () => {
  const { fill } = KeyPlace.prototype;
  // Runs the real `fill` first and then plugs in a different device, so the key has been made on
  // the old one when the program comes to store the certificate. It is a `function` and no arrow
  // because the original needs the `KeyPlace` as its `this`.
  vi.spyOn(KeyPlace.prototype, 'fill').mockImplementationOnce(async function (this: KeyPlace, ...key) {
    const answer = await fill.apply(this, key);
    plugInYubiKey('5.4.3', '87654321');
    return answer as never;
  });
  const { error } = await enroll(HARDWARE, yubiKey.id);
  expect(error).toContain('Another token has taken its place.');
});

describe('The key that the user imports stays, with its certificate, while the program enrolls by itself and', () => {
  let importing: Promise<void> | undefined;
  /** Has him import it right after the new key is made. */
  const importAfterKey = () => {
    const { fill } = KeyPlace.prototype;
    vi.spyOn(KeyPlace.prototype, 'fill').mockImplementationOnce(async function (this: KeyPlace, ...key) {
      const answer = await fill.apply(this, key);
      await importOwn();
      return answer as never;
    });
  };

  it.each<{ name: string; begin: () => unknown; overrides?: Override[] }>([
    {
      name: 'asks for the PIN',
      // The inner call goes to the spy again, whose one-time implementation is used up by then, so
      // it reaches the real login. The import is started but not awaited, as awaiting it here
      // would block the login that it waits for.
      begin: () => {
        const { pinPad } = tokenHooks;
        vi.spyOn(pinPad, 'loginPinPad').mockImplementationOnce(async (...request) => {
          // It waits for the same login.
          importing = importOwn();
          return pinPad.loginPinPad(...request);
        });
      },
    },
    {
      name: 'asks for the PIN, though it comes from another program',
      // This other program has a login of its own, so its import can be awaited while the
      // program's login is held up. The spy stays in force, hence the real `loginPinPad` is taken
      // out beforehand: calling it through `pinPad` would recurse without end.
      begin: async () => {
        const other = await load(createCryptoki(device.library));
        await other.login(UserType.SO, DEFAULT_PIN);
        const { loginPinPad } = tokenHooks.pinPad;
        vi.spyOn(tokenHooks.pinPad, 'loginPinPad').mockImplementation(async (...request) => {
          if (request[3] === yubiKey.id) {
            // The login may be asked for more than once, but the import must happen only once.
            importing ??= importOwn(other);
            await importing;
          }
          return loginPinPad(...request);
        });
      },
    },
    {
      name: 'has its request refused',
      begin: importAfterKey,
      overrides: [{ method: 'POST', path: '/api/v1/cert/enrollment', status: 403 }],
    },
    { name: 'gets its certificate', begin: importAfterKey },
  ])('$name', async ({ begin, overrides = [] }) => {
    // Clears what an earlier row has left, or `??=` would take that finished import for this row's
    // and never start one.
    importing = undefined;
    // Without the logout the check would have no reason to ask for the PIN, and the first two rows
    // would never begin their import.
    await yubiKey.logout();
    await begin();
    await withPolicy(HARDWARE, AUTOMATIC, async () => {
      world.overrides = overrides;
      await checkEnrollments();
    });
    // Waits for an import that was only started, and fails the test if the import itself failed.
    // It does nothing in the rows that import after the key is made, as they await it there.
    await importing;
    expect(await signOwn()).toBe('');
  });
});

it('leaves alone what the user has imported since the program ended while it made a key', async () => {
  // The first check breaks off just as it is to make the key, so whatever it had noted about the
  // place is all that remains. The second check must not take the key imported in between for the
  // one it had meant to make.
  vi.spyOn(yubiKey, 'generate').mockRejectedValueOnce(new Error('The program has ended'));
  await withPolicy(HARDWARE, AUTOMATIC, async () => {
    await checkEnrollments();
    await importOwn();
    await checkEnrollments();
  });
  expect(await signOwn()).toBe('');
});

describe('A renewal, whose new key takes the place of the old one, succeeds at last', () => {
  /** Its path begins with that of the call for the certificate. */
  const request = '/api/v1/cert/renewal-enrollment';
  // As an override this would also match the path of the request. The row with the lost answer
  // therefore lists a bare entry for the request first, which lets it through, so that only the
  // call for the certificate fails.
  const issuance = '/api/v1/cert/renewal';

  /** As the next start of the program finds them. */
  const keptProofs = () => new BaseCache('renewalProofs').getIds();

  beforeEach(() => {
    device.ways.writesCertificates = true;
  });

  it.each<{ name: string; overrides: Override[]; isKeyLeft: boolean; title?: string }>([
    { name: 'the web service goes down', overrides: [{ path: request, isDown: true }], isKeyLeft: false },
    { name: 'it refuses the request', overrides: [{ path: request, status: 403 }], isKeyLeft: false },
    {
      name: 'somebody has to approve it, and the web service forgets the request',
      overrides: [{ path: request, body: { id: '1', status: 'PENDING' } }],
      isKeyLeft: true,
      title: 'action.title.renew-cert',
    },
    {
      name: 'the answer with the certificate gets lost',
      overrides: [{ path: request }, { path: issuance, isDown: true }],
      isKeyLeft: true,
    },
  ])('when $name', async ({ overrides, isKeyLeft, title = 'action.title.auto-renew-failure' }) => {
    await withPolicy(HARDWARE, AUTOMATIC, async () => {
      expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 340 * 86_400_000 });
      // Fails twice in a row, because the second try starts from a different state: the old key is
      // already gone, and the renewal must neither depend on it nor lose the proof.
      for (let day = 0; day < 2; day++) {
        world.overrides = overrides;
        await CertMgmtService.getInstance().renewCheck();
        expect(titlesFor(HARDWARE).at(-1)).toBe(title);
        const keys = yubiKey.crypto!.session.find({ class: ObjectClass.PRIVATE_KEY, id: Buffer.of(1) });
        // `Number` turns the flag into the expected count: one private key where the request was
        // accepted, none where it failed or was refused.
        expect(keys).toHaveLength(Number(isKeyLeft));
      }
      // The proof is kept under the id of the old certificate. With the old key replaced, it is
      // what lets a later check still renew, so it has to outlast each failure and goes away only
      // after the success.
      expect(keptProofs()).toContain(world.state.certificates[0]!.record.id);
      world.overrides = [];
      await CertMgmtService.getInstance().renewCheck();
    });
    expect(titlesFor(HARDWARE).at(-1)).toBe('notice.title.auto-renew-success');
    expect(await sign(world.state.certificates[1]!.record.thumbprintSha256)).toBe('');
    expect(keptProofs()).not.toContain(world.state.certificates[0]!.record.id);
  });
});

it('makes no new key in the place of the old one while the proof of that can’t be saved', async () => {
  await withPolicy(HARDWARE, AUTOMATIC, async () => {
    expect(await enroll(HARDWARE, yubiKey.id)).toMatchObject({ error: '' });
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 340 * 86_400_000 });
    // Set only after the enrollment, so that one can still save. From here on each save reports
    // failure, and the renewal has to stop before it makes a key: the old one would be lost with
    // no proof left to renew by. That it still signs shows that it wasn't touched.
    vi.spyOn(BaseCache.prototype, 'save').mockReturnValue(false);
    await CertMgmtService.getInstance().renewCheck();
  });
  expect(titlesFor(HARDWARE).at(-1)).toBe('action.title.auto-renew-failure');
  expect(await sign(world.state.certificates[0]!.record.thumbprintSha256)).toBe('');
});
