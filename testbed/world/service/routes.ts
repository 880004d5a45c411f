/*
 * Binds the paths of the web service to their handlers. An open route hands the call straight on,
 * while a closed one first looks up the device and person behind the certificate's thumbprint and
 * passes them as a third argument. Both kinds end as the same plain Route, since closed wraps its
 * handler and then goes through open. The lookup reads the shared state during each call, so a
 * device that is invalidated loses access from its next call on.
 */
import { type Call, Reply } from '../http/call';
import type { Route } from '../http/route';
import type { Device, Person } from '../state';
import type { World } from '../world';
import { enroll, issue } from './enrollment';
import * as records from './records';
import { recover, resumed } from './recovery';
import { invalidateDevice, isToBeDropped, registerDevice, reissueDevice, syncUser } from './registration';
import { enrollForRenewal, renew } from './renewal';

/** Who calls with a device certificate. */
export interface Caller {
  device: Device;
  person: Person;
}

/** The calls of the platform's web service. */
export const serviceRoutes: Route[] = [
  open('GET', '/health', () => ({ status: 'UP', version: '1.4.0' })),
  open('GET', '/auth-config', records.listAuthConfigs),
  open('GET', '/auth-config/:id', records.getAuthConfig),
  open('POST', '/device', registerDevice),
  open('POST', '/device/sync-user', syncUser),
  open('GET', '/device/valid/:id', isToBeDropped),
  closed('POST', '/device/reissue', reissueDevice),
  closed('POST', '/device/:id/invalidate', invalidateDevice),
  closed('GET', '/user', records.getUser),
  closed('GET', '/account', (world) => world.state.accounts),
  closed('GET', '/account/:id', records.getAccount),
  closed('GET', '/client-policy', (world) => world.state.clientPolicies),
  closed('GET', '/client-policy/:id', records.getClientPolicy),
  closed('GET', '/cert-profile', records.listProfiles),
  closed('GET', '/cert-profile/:id', records.getProfile),
  closed('GET', '/cert-profile/:id/instructions', records.listInstructions),
  closed('GET', '/cert', records.listCertificates),
  closed('GET', '/cert/enrollment', records.listEnrollments),
  closed('GET', '/cert/:id', records.getCertificate),
  closed('PUT', '/cert/:id/resumed', resumed),
  closed('POST', '/cert/enrollment', enroll),
  closed('POST', '/cert/issuance', issue),
  closed('POST', '/cert/renewal-enrollment', enrollForRenewal),
  closed('POST', '/cert/renewal', renew),
  closed('POST', '/cert/recovery', recover),
];

/**
 * Has to stay a function declaration, like the one below: the table above calls both while the
 * module loads, before a const down here would have a value.
 */
function open(method: Route['method'], path: string, handle: Route['handle']): Route {
  return { method, path: `/api/v1${path}`, handle };
}

/** Needs the certificate of a registration that is in force; anybody else gets 401 without a word. */
function closed(
  method: Route['method'],
  path: string,
  handle: (world: World, call: Call, caller: Caller) => unknown,
): Route {
  return open(method, path, (world, call) => {
    const caller = findCaller(world, call.thumbprint);
    return caller ? handle(world, call, caller) : new Reply(401);
  });
}

function findCaller({ state }: World, thumbprint: string | undefined): Caller | undefined {
  // A call without a thumbprint matches no device, because each record holds a string there.
  const device = state.devices.find((each) => each.thumbprint === thumbprint);
  // The optional chaining lets one test cover an unknown device and an invalidated one.
  if (!device?.isValid || new Date(device.notAfter) < new Date()) return undefined;
  const person = state.people.find(({ id }) => id === device.personId);
  // A device whose person is gone from the state counts as no caller, so handlers can rely on
  // having both.
  return person && { device, person };
}
