import { expect, it, vi } from 'vitest';
import { ApiCommon } from '../../server/client/api-common';
import { CertMgmtService } from '../cert-mgmt-service';
import { enroll, logIn, noticesAbout, profileNamed, signInOnce, token, world } from './computer.fixture';

signInOnce('tomas');

const ODD = [undefined, null, 5, 'x', [], [null], ['x'], {}];

/** What may come in place of a record: it with each of its members, at any depth, as it shouldn't be. */
function damage(record: unknown): unknown[] {
  if (typeof record !== 'object' || record === null) return ODD;
  const damaged = Object.entries(record).flatMap(([name, member]) =>
    damage(member).map((odd) =>
      Array.isArray(record) ? record.with(Number(name), odd) : { ...record, [name]: odd },
    ),
  );
  return [...ODD, ...damaged];
}

/** Each list of the web service begins with all that can become of one of its records. */
function damageLists(): void {
  const { callApi } = ApiCommon.prototype;
  vi.spyOn(ApiCommon.prototype, 'callApi').mockImplementation(async function (this: ApiCommon, ...call) {
    const answer = await callApi.apply(this, call);
    if (!Array.isArray(answer) || answer.length === 0) return answer;
    const model = answer.find(({ name }) => name === 'Documents') ?? answer[0];
    const isModel = (record: unknown) => (record as typeof model)?.id === model.id;
    return [
      ...damage(model).map((odd, position) =>
        isModel(odd) ? { ...model, ...(odd as object), id: `odd-${position}` } : odd,
      ),
      ...answer,
    ];
  });
}

it('gets, offers, renews and lists what is sound beside damaged records of every kind', async () => {
  const service = CertMgmtService.getInstance();
  const issued = () =>
    world.state.certificates.filter(({ record }) => record.certProfileId === profileNamed('Sign-in').id);
  await logIn();
  const elsewhere = await enroll('Documents');
  await token.deleteCert(elsewhere.certId);
  damageLists();
  await service.enrollCheck();
  expect(noticesAbout('Sign-in').map(({ titleId }) => titleId)).toEqual(['notice.title.auto-enroll-success']);
  expect(noticesAbout('Elliptic curve').map(({ titleId }) => titleId)).toEqual(['action.title.enroll-cert']);

  const { certProfiles } = await service.getAllCertProfiles(true);
  const sound = certProfiles.find(({ id }) => id === profileNamed('Sign-in').id);
  expect(sound?.hksCerts?.map(({ id }) => id)).toContain(issued()[0]!.record.id);

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 340 * 86_400_000 });
  await service.renewCheck();
  expect(issued().map(({ record }) => record.isRenewed)).toEqual([true, false]);
});
