/*
 * Looks up records for one person, so that the other services don't each repeat who may see what.
 * Profiles are visible through groups, certificates through their owner. Both lookups by id search
 * only what is visible, and a miss ends in a 404 refusal instead of undefined.
 */
import { Refusal } from '../http/call';
import type { IssuedRecord, Person, Profile } from '../state';
import type { World } from '../world';

/** The record with this id. A record that the caller may not see is as unknown as one that isn't there. */
export function find<T extends { id: string }>(kind: string, records: T[], id: string | undefined): T {
  const record = records.find((each) => each.id === id);
  if (!record) throw new Refusal(404, `There is no ${kind} ${id}`);
  return record;
}

export function profilesOf({ state }: World, person: Person): Profile[] {
  // One shared group is enough. A profile that names no groups is visible to nobody.
  return state.profiles.filter(({ policy: { allowedUserGroups } }) =>
    Object.keys(allowedUserGroups ?? {}).some((group) => person.groups.includes(group)),
  );
}

export function findProfile(world: World, person: Person, id: string | undefined): Profile {
  return find('certificate profile', profilesOf(world, person), id);
}

export function certificatesOf({ state }: World, person: Person): IssuedRecord[] {
  return state.certificates.filter(({ record }) => record.userId === person.id);
}

export function findCertificate(world: World, person: Person, id: string | undefined): IssuedRecord {
  // The id sits inside the nested record, which is why the general find doesn't fit here.
  const issued = certificatesOf(world, person).find(({ record }) => record.id === id);
  if (!issued) throw new Refusal(404, `There is no certificate ${id}`);
  return issued;
}
