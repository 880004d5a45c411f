/*
 * Answers the reading calls, and changes nothing in the world. Each answer is a filtered or
 * trimmed copy of stored state: paths become whole addresses, instruction texts leave the
 * profiles, and owners leave the certificates. What belongs to a person goes through the lookups
 * that know the caller, while accounts, policies and sign-in configurations are found without one.
 */
import { createHash } from 'node:crypto';
import type { HksCertRecord, HksEnrollRecord, ProfileInstruction } from '../../../common/cert-profile';
import { CertStatus, SystemType } from '../../../common/enums';
import type { AccountRecord, AuthConfigRecord, ClientPolicyRecord } from '../../../common/web-service';
import type { Call } from '../http/call';
import type { Enrollment, IssuedRecord, Person, Profile } from '../state';
import type { World } from '../world';
import { certificatesOf, find, findCertificate, findProfile, profilesOf } from './find';
import { parseCertificate } from './issuing';
import type { Caller } from './routes';

/** What the service tells of accounts, people, profiles, enrollments and certificates. */

/** The older kind of service knows an account by its own id, the others by the id that people are given. */
export function listAuthConfigs(world: World, call: Call): AuthConfigRecord[] {
  const systemType = call.query('systemType') ?? SystemType.HKS;
  // The query parameter is called accountId in both cases; only the member it is compared with
  // changes.
  const member = systemType === SystemType.HKS ? 'accountId' : 'extAcctId';
  return world.state.authConfigs
    .filter((config) => config.systemType === systemType && config[member] === call.query('accountId'))
    .map((config) => withWholeAddresses(world, config));
}

export function getAuthConfig(world: World, call: Call): AuthConfigRecord {
  return withWholeAddresses(world, find('sign-in configuration', world.state.authConfigs, call.segments.id));
}

function withWholeAddresses({ address }: World, config: AuthConfigRecord): AuthConfigRecord {
  // A value such as '/token' gets the world's address in front; anything that doesn't start with a
  // slash passes unchanged. The stored configuration keeps its short form, since a new object is
  // built.
  const members = Object.entries(config.oauth2Config ?? {}).map(([name, value]) => [
    name,
    typeof value === 'string' && value.startsWith('/') ? address + value : value,
  ]);
  // A configuration without OAuth settings stays without the member, instead of gaining an empty
  // one.
  return { ...config, ...(config.oauth2Config && { oauth2Config: Object.fromEntries(members) }) };
}

export function getUser(_world: World, _call: Call, { person }: Caller): Omit<Person, 'groups'> {
  // Groups decide which profiles a person sees, and stay inside the service.
  const { groups, ...record } = person;
  return record;
}

export function getAccount({ state }: World, call: Call): AccountRecord {
  return find('account', state.accounts, call.segments.id);
}

export function getClientPolicy({ state }: World, call: Call): ClientPolicyRecord {
  return find('client policy', state.clientPolicies, call.segments.id);
}

export function listProfiles(world: World, call: Call, { person }: Caller): Profile[] {
  const status = call.query('status');
  // Without a status in the query, profiles of every status are listed.
  return profilesOf(world, person)
    .filter((profile) => !status || profile.status === status)
    .map(withoutTexts);
}

export function getProfile(world: World, call: Call, { person }: Caller): Profile {
  return withoutTexts(findProfile(world, person, call.segments.id));
}

/**
 * The texts go out only through listInstructions; the profile itself still lists its instructions.
 */
function withoutTexts({ instructionTexts, ...profile }: Profile): Profile {
  return profile;
}

export function listInstructions(world: World, call: Call, { person }: Caller): ProfileInstruction[] {
  const { instructions = [], instructionTexts = {} } = findProfile(world, person, call.segments.id);
  return instructions.map((instruction) => {
    // An instruction without a text still gets a data URI, with nothing after the comma.
    const text = Buffer.from(instructionTexts[instruction.externalId] ?? '');
    return { ...instruction, dataUri: `data:text/plain;base64,${text.toString('base64')}` };
  });
}

export function listCertificates(world: World, call: Call, { person }: Caller): HksCertRecord[] {
  const keyHash = call.query('spkiHashSha256');
  // A parameter that is absent falls back to the record's own value and so always fits. With only
  // serialNumber in the query, the other three compare equal to themselves and the serial number
  // alone decides. The record's certProfileId is renamed because the query calls it profileId.
  const fits = (issued: IssuedRecord) => {
    const { certProfileId: profileId, serialNumber, thumbprintSha256, enrollmentId } = issued.record;
    const known = { profileId, serialNumber, thumbprintSha256, enrollmentId };
    return (
      Object.entries(known).every(([name, value]) => (call.query(name) ?? value) === value) &&
      // Looked at only when asked for: to read hundreds of certificates takes longer than the rest of the answer.
      (keyHash === undefined || hashOfKey(issued) === keyHash)
    );
  };
  return certificatesOf(world, person).filter(fits).map(describeCertificate);
}

function hashOfKey(issued: IssuedRecord): string {
  // The hash covers the whole DER structure of the public key, algorithm included, not just the
  // key bits.
  const key = parseCertificate(issued).subjectPublicKeyInfo.toSchema().toBER();
  return createHash('sha256').update(new Uint8Array(key)).digest('hex');
}

export function getCertificate(world: World, call: Call, { person }: Caller): HksCertRecord {
  return describeCertificate(findCertificate(world, person, call.segments.id));
}

export function describeCertificate({ record }: IssuedRecord): HksCertRecord {
  const { userId, ...certificate } = record;
  // Expiry is worked out at the time of reading and isn't written back: a record stored as VALID
  // whose end date was yesterday is shown as EXPIRED. Other statuses stay as they are, even after
  // the end date.
  const hasExpired = record.status === CertStatus.VALID && new Date(record.notAfter) < new Date();
  return { ...certificate, status: hasExpired ? CertStatus.EXPIRED : record.status };
}

export function listEnrollments({ state }: World, call: Call, { person }: Caller): HksEnrollRecord[] {
  const profileId = call.query('profileId');
  // Only three members go out; the stored request and the owner are left behind.
  return state.enrollments
    .filter(({ userId }) => userId === person.id)
    .filter(({ certProfileId }) => !profileId || certProfileId === profileId)
    .map(({ id, certProfileId, status }: Enrollment) => ({ id, certProfileId, status }));
}
