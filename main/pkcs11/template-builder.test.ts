/*
 * Pins down the exact attribute templates for keys, data objects and copies, and the errors that
 * the argument checks throw. The template cases compare whole objects, so an attribute too many
 * fails as surely as a missing one. That matters because a token may refuse a whole template for
 * one attribute.
 */
import { expect, it } from 'vitest';
import { ObjectClass } from '../../platform/cryptoki/constants';
import { Assert } from './assert';
import { TemplateBuilder, type TemplateRequest } from './template-builder';

const id = Buffer.from('0a0b', 'hex');

// The cases also show what is left out. The copy drops label, id and `sensitive` although they are
// given, and the empty label of the secret key produces no `label` at all. For the request the
// same bytes appear as `objectId` instead of `id`. Flags that weren't asked for are expected as
// false, not as absent.
it.each<{ name: string; request: TemplateRequest; template: object }>([
  {
    name: 'a copy, which keeps all else',
    request: {
      action: 'copy',
      type: 'private',
      attributes: { token: true, label: 'a', id, sensitive: true },
    },
    template: { token: true },
  },
  {
    name: 'a private key',
    request: {
      action: 'generate',
      type: 'private',
      attributes: { token: true, label: 'RSA', id, sensitive: true, usages: ['sign', 'deriveBits'] },
    },
    template: {
      token: true,
      label: 'RSA',
      id,
      class: ObjectClass.PRIVATE_KEY,
      sensitive: true,
      extractable: false,
      private: true,
      derive: true,
      sign: true,
      decrypt: false,
      unwrap: false,
    },
  },
  {
    name: 'a secret key that wraps',
    request: { action: 'import', type: 'secret', attributes: { label: '', usages: ['wrapKey'] } },
    template: {
      token: false,
      class: ObjectClass.SECRET_KEY,
      sensitive: false,
      extractable: false,
      derive: false,
      sign: false,
      verify: false,
      decrypt: true,
      encrypt: false,
      unwrap: false,
      wrap: true,
    },
  },
  {
    name: 'a certificate request, a data object',
    request: { action: 'import', type: 'request', attributes: { token: true, label: 'X509 Request', id } },
    template: {
      token: true,
      label: 'X509 Request',
      objectId: id,
      class: ObjectClass.DATA,
      application: 'keyward-p11',
      private: false,
    },
  },
])('builds the template of $name', ({ request, template }) => {
  expect(new TemplateBuilder().build(request)).toEqual(template);
});

// With false the attribute must be missing altogether, so a check for a false value wouldn't do
// here.
it('asks for authentication at each use only where that is wanted', () => {
  const build = (alwaysAuthenticate: boolean) =>
    new TemplateBuilder().build({ action: 'generate', type: 'private', attributes: { alwaysAuthenticate } });
  expect(build(true)).toHaveProperty('alwaysAuth', true);
  expect(build(false)).not.toHaveProperty('alwaysAuth');
});

// Each case wraps its call in a function, so the error arises inside `expect` and not while the
// table is built. An empty string counts as an absent parameter.
it.each([
  { act: () => Assert.isSession({}), error: new TypeError('PKCS#11 session is not initialized') },
  { act: () => Assert.isModule(undefined), error: new TypeError('PKCS#11 module is not initialized') },
  {
    act: () => Assert.isCryptoKey({ p11Object: {} }),
    error: new TypeError('Object is not an instance of PKCS#11 CryptoKey'),
  },
  {
    act: () => Assert.requiredParameter('', 'label'),
    error: new Error('Absent mandatory parameter "label"'),
  },
])('refuses a wrong argument: $error.message', ({ act, error }) => {
  expect(act).toThrow(error);
});
