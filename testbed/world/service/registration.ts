/*
 * Registers computers, issues their certificates and ends registrations. A first registration
 * rests on a proof of sign-in, a reissue on the caller's existing one, and both end in
 * certifyDevice, which checks the key, has the certificate signed and updates the list of devices.
 * Ending a registration keeps its entry and only marks it invalid, which is what lets a later
 * sign-in revive it.
 */
import { createHash, randomUUID } from 'node:crypto';
import * as pkijs from 'pkijs';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import type { DeviceRegistration, SignInProof } from '../../../common/web-service';
import { extension, toDer } from '../authority/authorities';
import { parseRequest } from '../authority/certificate-request';
import { packCertificates } from '../authority/containers';
import { toName } from '../certificates';
import { type Call, type Members, Refusal } from '../http/call';
import type { Person } from '../state';
import type { World } from '../world';
import { find } from './find';
import type { Caller } from './routes';

/** Registers computers: each gets a certificate that opens the calls beyond the sign-in. */

export function registerDevice(world: World, call: Call): Promise<DeviceRegistration> {
  const body = call.json();
  // The proof comes first, so the person is known before the list of devices is searched.
  const person = world.signIns.prove(readProof(body));
  const earlier = body.texts('existingDeviceIds');
  // The computer may name several earlier ids. Only one that belongs to the person who has just
  // signed in counts.
  const known = world.state.devices.find(
    ({ id, personId }) => personId === person.id && earlier.includes(id),
  );
  // Without an id to revive, the computer gets a new entry under a new id.
  return certifyDevice(world, person, body, world.state.settings.revivesDevices ? known?.id : undefined);
}

export function reissueDevice(world: World, call: Call, { person }: Caller): Promise<DeviceRegistration> {
  // No id is passed on, so this adds a second device entry; the one the caller used stays valid
  // until it is ended.
  return certifyDevice(world, person, call.json());
}

export function syncUser(world: World, call: Call): { result: boolean } {
  const body = call.json();
  const userId = body.text('userId');
  // Tells whether the proof belongs to the user that the computer expects.
  return { result: world.signIns.prove(readProof(body)).id === userId };
}

/** Computers ask this when they were refused, and forget the registration when the answer is true. */
export function isToBeDropped({ state }: World, call: Call): boolean {
  // An id that was never registered gives true, just like one that was ended.
  return !state.devices.some(({ id, isValid }) => id === call.segments.id && isValid);
}

export function invalidateDevice(world: World, call: Call, { device }: Caller): { id: string } {
  if (call.segments.id !== device.id) throw new Refusal(403, 'A computer can only end its own registration');
  device.isValid = false;
  world.save();
  return { id: device.id };
}

function readProof(body: Members): SignInProof {
  const accessToken = body.optionalText('accessToken');
  // Without the hybrid part the access token is the whole proof. Once the part is there, all three
  // of its members are read.
  if (!body.has('oauth2HybridRequest')) return { accessToken };
  const hybrid = body.members('oauth2HybridRequest');
  const oauth2HybridRequest = {
    authorizationCode: hybrid.text('authorizationCode'),
    state: hybrid.text('state'),
    codeVerifier: hybrid.text('codeVerifier'),
  };
  return { accessToken, oauth2HybridRequest };
}

async function certifyDevice(
  world: World,
  person: Person,
  body: Members,
  revivedId?: string,
): Promise<DeviceRegistration> {
  const keyId = body.text('deviceKeyId');
  // Two hex digits make a byte, so 64 of them are 32 bytes. Capital letters are refused.
  if (!/^[0-9a-f]{64}$/.test(keyId)) throw new Refusal(400, 'deviceKeyId must be 32 bytes in lower-case hex');
  const { subjectPublicKeyInfo: publicKey } = parseRequest(body.text('csr'));
  if (publicKey.algorithm.algorithmId !== AsymmetricKeyAlgorithms.RSA.oid) {
    throw new Refusal(400, 'Device keys are RSA keys');
  }

  const { state } = world;
  // The id is also the common name of the certificate, so a revived computer keeps its name there.
  const id = revivedId ?? randomUUID();
  const subject = toName([
    ['CN', id],
    ['O', 'Example'],
  ]);
  const clientAuth = new pkijs.ExtKeyUsage({ keyPurposes: ['1.3.6.1.5.5.7.3.2'] });
  // Signing comes before any change to the devices: when it fails, no entry is added or revived.
  const issued = await world.authorities.issue('ecdsaWithSha256', {
    subject,
    publicKey,
    days: state.settings.deviceCertDays,
    extensions: [extension(pkijs.id_ExtKeyUsage, clientAuth.toSchema())],
  });
  const now = new Date().toISOString();
  // A revived entry keeps its key id, thumbprint and end date; only the mark changes.
  if (revivedId) {
    // The computer goes on with the certificate that it has.
    find('device', state.devices, revivedId).isValid = true;
  } else {
    // The thumbprint is SHA-256 over the DER in hex, the same form the server computes from the
    // certificate in a handshake, so the two can be compared.
    state.devices.push({
      id,
      keyId,
      personId: person.id,
      thumbprint: createHash('sha256').update(toDer(issued.certificate)).digest('hex'),
      notAfter: issued.certificate.notAfter.value.toISOString(),
      isValid: true,
      createdAt: now,
    });
  }
  world.save();
  const { certType, cert } = await packCertificates(world, issued);
  return { id, deviceCert: cert, certType, userId: person.id, createdAt: now, updatedAt: now };
}
