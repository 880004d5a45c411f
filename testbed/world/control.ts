/*
 * Handles the requests that steer the test world from outside. Overrides are put on the world
 * object itself and not saved here; the other changes go into `world.state` and are followed by
 * `world.save()`. Approving a request can issue a certificate on the spot, and changing a
 * certificate's status also sets or clears its revocation. Input that can't be used ends in a
 * `Refusal` with an HTTP status.
 */
import { CertStatus, EnrollStatus } from '../../common/enums';
import { isRecord } from '../../common/is-record';
import { controlPage } from './control-page';
import { type Call, Members, parseJson, Refusal } from './http/call';
import type { Route } from './http/route';
import { find } from './service/find';
import { issueFor } from './service/issuing';
import type { Revocation } from './state';
import type { Override, World } from './world';

/**
 * Lets people and tests decide what happens outside. Only PUT changes anything: browsers let no strange page
 * send it.
 */
export const controlRoutes: Route[] = [
  { method: 'GET', path: '/', handle: controlPage },
  {
    method: 'PUT',
    path: '/control/overrides',
    handle: (world, call) => {
      // The new list replaces the old one as a whole. Parsing comes first, so a refused body
      // leaves the present overrides in force.
      world.overrides = parseOverrides(parseJson(call.body.toString('utf8')));
      return world.overrides;
    },
  },
  {
    method: 'PUT',
    path: '/control/enrollment/:id',
    handle: (world, call) => decide(world, idOf(call), call.json().text('status')),
  },
  {
    method: 'PUT',
    path: '/control/cert/:id',
    handle: (world, call) => setCertificateStatus(world, idOf(call), call.json().text('status')),
  },
  {
    method: 'PUT',
    path: '/control/device/:id',
    handle: (world, call) => {
      const device = find('device', world.state.devices, idOf(call));
      // A body without the flag counts as false and revokes the computer.
      device.isValid = call.json().optionalFlag('isValid') ?? false;
      world.save();
      return { id: device.id, isValid: device.isValid };
    },
  },
  {
    method: 'PUT',
    path: '/control/update',
    handle: (world, call) => {
      world.state.update.version = call.json().text('version');
      world.save();
      return { version: world.state.update.version };
    },
  },
];

function idOf({ segments }: Call): string {
  return segments.id ?? '';
}

/** Approves ("ISSUED") or rejects ("REJECTED") what waits. The computer then fetches the certificate. */
export async function decide(
  world: World,
  id: string,
  status: string,
): Promise<{ id: string; status: string }> {
  const enrollment = find('enrollment', world.state.enrollments, id);
  // A request is decided once: a second "Approve" gets 409 and can't issue a second certificate.
  if (enrollment.status !== EnrollStatus.PENDING) throw new Refusal(409, `Enrollment ${id} doesn't wait`);
  // The old key has yet to prove itself.
  if (status === EnrollStatus.ISSUED && enrollment.renews) enrollment.status = EnrollStatus.READY;
  else if (status === EnrollStatus.ISSUED) (await issueFor(world, enrollment)).record.needResume = true;
  else if (status === EnrollStatus.REJECTED) enrollment.status = status;
  else throw new Refusal(400, 'status must be ISSUED or REJECTED');
  // Reached after a valid decision only, and after `needResume` is set, so the flag is saved along
  // with the certificate.
  world.save();
  // Echoes the decision, not the enrollment's state: an approved renewal answers ISSUED while the
  // enrollment is READY.
  return { id, status };
}

/** CRLReason "certificateHold" of RFC 5280, section 5.3.1. */
const ON_HOLD = 6;

export function setCertificateStatus(
  world: World,
  id: string,
  status: string,
): { id: string; status: string } {
  const issued = world.state.certificates.find(({ record }) => record.id === id);
  if (!issued) throw new Refusal(404, `There is no certificate ${id}`);
  const at = new Date().toISOString();
  // VALID is listed with undefined on purpose: `has` tells it from an unknown status, which `get`
  // alone couldn't.
  const revocations = new Map<string, Revocation | undefined>([
    [CertStatus.VALID, undefined],
    [CertStatus.SUSPENDED, { at, reason: ON_HOLD }],
    [CertStatus.REVOKED, { at }],
  ]);
  if (!revocations.has(status)) throw new Refusal(400, 'status must be VALID, SUSPENDED or REVOKED');
  // Revocation and status change together and must keep agreeing. VALID clears the revocation,
  // also after REVOKED.
  issued.revocation = revocations.get(status);
  issued.record.status = status as CertStatus;
  world.save();
  return { id, status };
}

function parseOverrides(value: unknown): Override[] {
  // An empty list passes, since `every` holds for no elements, and so clears the overrides.
  if (!Array.isArray(value) || !value.every(isRecord))
    throw new Refusal(400, 'A list of overrides is needed');
  // `path` must be a text; the other members are carried over as they came.
  return value.map((record) => ({ ...record, path: new Members(record).text('path') }));
}
