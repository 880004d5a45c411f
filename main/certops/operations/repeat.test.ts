/*
 * Brings back keys that the web service keeps, and fetches certificates that were approved after
 * their request. The recovery cases enroll a certificate, take it off the token and run the checks
 * of `CertMgmtService`, then compare the records in `world` with what `holdings` shows. Many of
 * them break the process off halfway, by a failing web service, an absent token or a key store
 * that isn't initialized, and expect a later check to finish it or to leave it alone.
 * `token.deleteCert` stands for a loss, while deleting through the service stands for the user's
 * wish, which has to last. The token, `posted` and `world` are shared through the fixture.
 */
import { constants, publicEncrypt, X509Certificate } from 'node:crypto';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { CertStatus } from '../../../common/enums';
import { PIN, typePins } from '../../../testbed/harness/tokens';
import { decide, setCertificateStatus } from '../../../testbed/world/control';
import type { Override } from '../../../testbed/world/world';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { deletedCerts } from '../../server/records/deleted-certs';
import { ProfileManager } from '../../server/records/profile-manager';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { CertMgmtService } from '../cert-mgmt-service';
import { certOpsHooks } from '../certops-hooks';
import { beginRecovery } from './begun-recoveries';
import {
  enroll,
  holdings,
  logIn,
  posted,
  profileNamed,
  registry,
  signInOnce,
  token,
  withPolicy,
  world,
} from './computer.fixture';

signInOnce('tomas');
afterEach(() => {
  // The token is the fixture's shared one, so a case that made it removable must not leave it so
  // for the next.
  token.removable = false;
  vi.restoreAllMocks();
});

const check = () => CertMgmtService.getInstance().recoverCheck();

describe('A key that the web service keeps', () => {
  const MAIL = 'Email encryption';
  // With `auto` the check brings the key back by itself. Without it, as in the profile's own
  // policy here, the check only offers the recovery.
  const AUTOMATIC = { hkwRecover: { enable: true, auto: true } };

  it('comes back to a computer without it, and decrypts what was encrypted for it', async () => {
    await logIn();
    const { certId, error } = await enroll(MAIL);
    expect(error).toBe('');
    const { id, cert, thumbprintSha256 } = world.state.certificates[0]!.record;
    const padding = constants.RSA_PKCS1_PADDING;
    // Encrypted with the public key before the loss. Only the private key that belongs to it can
    // read this, so decrypting it later shows that the same key has come back and not a new one.
    const secret = publicEncrypt({ key: new X509Certificate(cert!).publicKey, padding }, Buffer.from('Hi'));
    await token.deleteCert(certId);
    await check();
    expect(posted.map(({ titleId, uniqueId }) => [titleId, uniqueId])).toEqual([
      ['action.title.recover-key', `RecoverKeyAction-${id}`],
    ]);

    await withPolicy(MAIL, AUTOMATIC, check);
    expect(posted.at(-1)?.titleId).toBe('notice.title.auto-recover-success');
    const back = registry.getCertByThumbPrintSha256(thumbprintSha256)!;
    // The padding has to be the one used for encrypting: RSAES-PKCS1-v1_5 here is
    // `RSA_PKCS1_PADDING` above.
    const { datab64 } = await token.decrypt({
      certId: back.id,
      paddingType: 'RSAES-PKCS1-v1_5',
      hashAlgo: '',
      datab64: secret.toString('base64'),
    });
    expect(Buffer.from(datab64, 'base64').toString()).toBe('Hi');
    // Emptied to see the next check alone: with the key back, it has nothing left to do or to say.
    posted.length = 0;
    await withPolicy(MAIL, AUTOMATIC, check);
    expect(posted).toEqual([]);
  });

  it('is no longer offered once the user has brought it back', async () => {
    await logIn();
    const { certId } = await enroll(MAIL);
    await token.deleteCert(certId);
    await check();
    expect(posted).toHaveLength(1);
    const hksCertId = world.state.certificates[0]!.record.id;
    const choice = { tokenId: token.id, profileId: profileNamed(MAIL).id, hksCertId };
    const { error } = await CertMgmtService.getInstance().recover({ operation: 'recover', ...choice });
    // Nothing here empties `posted`, so the offer from the check above has to be withdrawn by the
    // recovery itself, and no other notice may take its place.
    expect([error, posted]).toEqual(['', []]);
  });

  describe('whose recovery the end of the program has cut off', () => {
    const enrollCheck = () => CertMgmtService.getInstance().enrollCheck();

    /** As the program leaves it. */
    async function cutOff(): Promise<string> {
      await logIn();
      const { certId } = await enroll(MAIL);
      await token.deleteCert(certId);
      const { id, thumbprintSha256 } = world.state.certificates[0]!.record;
      // Notes the recovery as begun and does nothing more, which leaves the state of a program
      // that ended in the middle of it.
      beginRecovery(token, id);
      return thumbprintSha256;
    }

    it('comes once its token is there again', async () => {
      const thumbprint = await cutOff();
      const { tokens } = TokenManager.getInstance();
      token.removable = true;
      tokens.delete(token.id);
      // This check runs while the token is absent. It must not drop the begun recovery, or nothing
      // would be left to finish when the token returns.
      await enrollCheck();
      tokens.set(token.id, token);
      expect(holdings().has(thumbprint)).toBe(false);
      // The profile leaves recovery to the user here. The key comes without a question all the
      // same, because its recovery had already begun.
      await CertMgmtService.getInstance().autoRenewPending();
      expect(holdings().get(thumbprint)).toBe(true);
      expect(posted.map(({ titleId }) => titleId)).toContain('notice.title.auto-recover-success');
    });

    it.each([
      { name: 'has deleted it since', end: (thumbprint: string) => deletedCerts.add(thumbprint) },
      {
        name: 'has tried again and was refused',
        // A clear refusal ends the begun recovery, unlike an answer that gets lost. The override
        // is removed afterwards, so that the next check could succeed if it still tried.
        async end() {
          world.overrides = [{ path: '/api/v1/cert/recovery', status: 403 }];
          const hksCertId = world.state.certificates[0]!.record.id;
          const choice = { tokenId: token.id, profileId: profileNamed(MAIL).id, hksCertId };
          expect(await registry.recover(choice)).toMatchObject({ success: false });
          world.overrides = [];
        },
      },
    ])('stays away when the user $name', async ({ end }) => {
      const thumbprint = await cutOff();
      await end(thumbprint);
      await enrollCheck();
      expect(holdings().has(thumbprint)).toBe(false);
    });
  });

  it.each<{ name: string; failure: Override; left: string }>([
    {
      name: 'the web service fails',
      failure: { path: '/api/v1', status: 500 },
      left: 'notice.title.recover-check-failure',
    },
    {
      name: 'the answer with it gets lost',
      failure: { path: '/api/v1/cert/recovery', isCut: true },
      left: 'action.title.auto-recover-failure',
    },
  ])('comes back with a later check when $name, but for what the user has deleted since', async (row) => {
    await logIn();
    const { certId } = await enroll(MAIL);
    const { thumbprintSha256 } = world.state.certificates[0]!.record;
    await token.deleteCert(certId);
    // With the first certificate revoked, a second one is enrolled for the same profile. The first
    // is missing and has to come back; the second is still here and will be deleted by the user.
    setCertificateStatus(world, world.state.certificates[0]!.record.id, CertStatus.REVOKED);
    const deleted = await enroll(MAIL);
    await withPolicy(MAIL, AUTOMATIC, async () => {
      world.overrides = [row.failure];
      await check();
      // Just one notice: the certificate that is still on the token gives no reason for a
      // recovery.
      expect(posted.map(({ titleId }) => titleId)).toEqual([row.left]);
      world.overrides = [];
      const service = CertMgmtService.getInstance();
      // Deleting through the service marks the certificate as unwanted, so that the checks below
      // don't bring it back like the lost one.
      expect(await service.delete(deleted.certId)).toMatchObject({ success: true });
      await service.enrollCheck();
      await service.enrollCheck();
    });
    const here = [thumbprintSha256, deleted.cert!.thumbprintSha256].map((each) => holdings().has(each));
    expect(here).toEqual([true, false]);
    // A later notice takes the place of an earlier one with the same id, as in a Map built from
    // these pairs. So the failure may have been posted, but it must not be the last word under its
    // id.
    const left = new Map(posted.map(({ uniqueId, titleId }) => [uniqueId, titleId]));
    expect([...left.values()]).not.toContain(row.left);
  });

  describe('that this computer lacks', () => {
    const service = CertMgmtService.getInstance();
    // One entry for each of the web service's records, in their order. A certificate that isn't
    // held gives false instead of undefined, so that the lists compare plainly.
    const arrivals = () =>
      world.state.certificates.map(({ record }) => holdings().get(record.thumbprintSha256) ?? false);

    // Takes the certificate off the token past the service, so it counts as lost and not as
    // deleted by the user.
    async function lose(): Promise<void> {
      await logIn();
      const { certId } = await enroll(MAIL);
      await token.deleteCert(certId);
    }

    it('comes with the next check once the key store is initialized', async () => {
      await lose();
      await withPolicy(MAIL, AUTOMATIC, async () => {
        // The recovery falls due while the key store can't take a key. The checks have to remember
        // it and ask for attention instead of dropping it.
        token.status = 'UNINITIALIZED';
        await check();
        await service.enrollCheck();
        token.status = 'ACTIVE';
        expect(posted.map(({ titleId }) => titleId)).toContain('action.title.attention-required');
        await service.enrollCheck();
      });
      // What else is automatic comes after it.
      expect(arrivals()[0]).toBe(true);
    });

    it.each([
      { name: 'leaves it to the user by then', change: { policy: { hkwRecover: { enable: true } } } },
      { name: 'needs a newer program', change: { version: '99.0.0' } },
    ])('stays away from a key store that is initialized late when the profile $name', async ({ change }) => {
      await lose();
      const profile = profileNamed(MAIL);
      const { version } = profile;
      await withPolicy(MAIL, AUTOMATIC, async () => {
        token.status = 'UNINITIALIZED';
        await check();
        token.status = 'ACTIVE';
        // A row changes either the policy or the version. Spreading a missing `change.policy` adds
        // nothing, so the version row keeps the automatic policy and is held back by its version
        // alone.
        Object.assign(profile, { ...change, policy: { ...profile.policy, ...change.policy } });
        // Reads the profiles again, so that the check decides by the changed profile and not by
        // the one from before.
        await ProfileManager.getInstance().getAll(true);
        // The version is put back even if the check throws; otherwise the later cases would find a
        // profile that this program can't use.
        await service.enrollCheck().finally(() => {
          profile.version = version;
        });
      });
      expect(arrivals()[0]).toBe(false);
    });

    it('asks for no PIN whenever a card is plugged in while the web service gives no answer', async () => {
      await lose();
      await withPolicy(MAIL, AUTOMATIC, async () => {
        world.overrides = [{ path: '/api/v1/cert/recovery', isCut: true }];
        await check();
        // Logged out, with a PIN ready to be typed: had the plugged card started another try, the
        // login would show in `userTypes`.
        await token.logout();
        const asked = typePins(PIN);
        await service.autoRenewPending();
        expect(asked.userTypes).toEqual([]);
      });
    });

    it('comes once its card is back that was pulled out before its turn', async () => {
      await lose();
      // The first certificate is revoked before the second is enrolled and lost, so two keys are
      // missing and one of the certificates is out of use.
      setCertificateStatus(world, world.state.certificates[0]!.record.id, CertStatus.REVOKED);
      await lose();
      await token.logout();
      token.removable = true;
      const { tokens } = TokenManager.getInstance();
      // Takes the token away in the middle of the login and still reports success, as when the
      // card is pulled out just after the PIN. What was to be recovered on it then has to wait.
      tokenHooks.pinPad.loginPinPad = async () => {
        tokens.delete(token.id);
        return true;
      };
      await withPolicy(MAIL, AUTOMATIC, async () => {
        await check();
        tokens.set(token.id, token);
        typePins(PIN);
        await service.autoRenewPending();
      });
      // Once the card is back, the certificate in use arrives. The revoked one does not come with
      // it.
      expect(arrivals()).toEqual([false, true]);
    });
  });

  it('comes back for each certificate, and the scripts run for the one that is still in use', async () => {
    await logIn();
    const first = await enroll(MAIL);
    setCertificateStatus(world, world.state.certificates[0]!.record.id, CertStatus.REVOKED);
    // The first certificate is both revoked and at its end, which leaves the second as the one in
    // use. Both are then removed, so both keys have to come back.
    world.state.certificates[0]!.record.notAfter = new Date().toISOString();
    const second = await enroll(MAIL);
    for (const { certId } of [first, second]) await token.deleteCert(certId);
    const runPostActions = vi
      .spyOn(certOpsHooks.scripts, 'runPostActions')
      .mockResolvedValue([{ success: true, error: '' } as never]);
    const [script] = world.state.profiles.flatMap(({ policy }) => policy.scriptData ?? []);
    // Takes a script from the existing profiles as a pattern, then enables it for the platform of
    // this run, so that neither setting keeps it from running.
    const scriptData = [{ ...script!, enabled: true, platform: certOpsHooks.scripts.platform }];
    await withPolicy(MAIL, { ...AUTOMATIC, scriptData }, check);
    expect(posted.map(({ titleId }) => titleId)).toEqual([
      'notice.title.auto-recover-success-pp-skip',
      'notice.title.auto-recover-success-w-pp',
    ]);
    // The mock has been called once, for the second certificate. The first got its key back too,
    // but its notice says that the scripts were skipped.
    expect(runPostActions.mock.calls.map(([, { thumbprintSha256 }]) => thumbprintSha256)).toEqual([
      second.cert!.thumbprintSha256,
    ]);
  });
});

describe('A certificate that was approved later', () => {
  const NAME = 'Elliptic curve';

  async function approve(): Promise<string> {
    const { enrollmentId, status } = await enroll(NAME);
    expect(status).toBe('PENDING');
    await decide(world, enrollmentId, 'ISSUED');
    // Fetches the profiles anew after the approval. The id returned is that of the newest record,
    // the certificate just issued.
    await CertMgmtService.getInstance().getAllCertProfiles(true);
    return world.state.certificates.at(-1)!.record.id;
  }

  const resume = (hksCertId: string) =>
    registry.resume({ tokenId: token.id, profileId: profileNamed(NAME).id, hksCertId });

  it('comes to its key, and the web service hears of it', async () => {
    await logIn();
    await withPolicy(NAME, { manualApproval: true }, async () => {
      const result = await resume(await approve());
      expect(result).toMatchObject({ success: true, error: '', hkwWebStatus: 'VALID' });
      // The web service's own record has to change as well: with `needResume` still true it would
      // go on treating the certificate as one that has not arrived.
      const { needResume, thumbprintSha256 } = world.state.certificates[0]!.record;
      expect([needResume, holdings().get(thumbprintSha256)]).toEqual([false, true]);
    });
  });

  it('does not come to a token without its key', async () => {
    await logIn();
    await withPolicy(NAME, { manualApproval: true }, async () => {
      const id = await approve();
      const { record } = world.state.certificates[0]!;
      const certificate = Certificate.parsePEM(record.cert!);
      // Removes both halves of the key pair. The certificate itself isn't on the token yet, so the
      // keys are looked up by the one in the web service's record.
      for (const type of ['private', 'public'] as const) {
        const key = await token.findKeyByCert(type, certificate);
        await token.crypto!.keyStorage.removeItem(key!.id);
      }
      const before = holdings();
      const { success, error } = await resume(id);
      expect([success, error]).toEqual([false, t('error.resume-private-key-not-found')]);
      // Loaded again, so that a certificate stored without its key would show. `needResume` has to
      // stay true, since the certificate has not arrived.
      await registry.load();
      expect([holdings(), record.needResume]).toEqual([before, true]);
    });
  });
});
