/*
 * Hands a person one of their own certificates again, with its kept key, and clears the mark on a
 * certificate that still had to be resumed. Recovering leaves the stored state as it is, while
 * resuming saves it.
 */
import type { HksCertRecord } from '../../../common/cert-profile';
import type { IssuedCertificate } from '../../../common/web-service';
import { type Call, Refusal } from '../http/call';
import type { World } from '../world';
import { findCertificate, findProfile } from './find';
import { deliver } from './issuing';
import { describeCertificate } from './records';
import type { Caller } from './routes';

/** Brings back what a computer has lost: a key that the service keeps, or the certificate of its own key. */

export function recover(world: World, call: Call, { person }: Caller): Promise<IssuedCertificate> {
  const issued = findCertificate(world, person, call.json().text('certId'));
  // The profile must still be visible to the person: someone who has left its groups gets a 404
  // here, even for their own certificate.
  const { policy, name } = findProfile(world, person, issued.record.certProfileId);
  // Both are needed: the profile must allow recovery now, and a key must have been kept when the
  // certificate was issued.
  if (!policy.hkwRecover?.enable || !issued.escrowedKey) throw new Refusal(409, `${name} allows no recovery`);
  return deliver(world, issued);
}

export function resumed(world: World, call: Call, { person }: Caller): HksCertRecord {
  const issued = findCertificate(world, person, call.segments.id);
  issued.record.needResume = false;
  // Saved before the answer, which already shows the cleared mark.
  world.save();
  return describeCertificate(issued);
}
