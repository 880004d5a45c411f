/*
 * Holds the starting state of the example world, apart from the profiles, which are built
 * separately. The parts refer to each other by id and by name: the sign-in configuration and the
 * people carry the account's id, and the people's groups are the keys that profiles name in
 * `allowedUserGroups`. Endpoints are given as paths without a host. Devices, enrollments and
 * certificates start empty and fill up as the service is used.
 */
import { OAuth2InitType } from '../../../common/device-setting';
import { KeyStoreIds, SystemType } from '../../../common/enums';
import type { Person, State } from '../state';

/** The id that people enter when they sign in. */
export const EXAMPLE_ACCOUNT = 'example';

/**
 * Profiles carry this id too, so a change here reaches them through the import.
 */
export const ACCOUNT_ID = 'd4a1c6de-7a55-4a38-9d6a-0f6f3c1e2b01';

/**
 * Must stand above `exampleAccount`: `person` reads it while that object is being built, as the
 * module loads. `person` itself can stand below, because function declarations are hoisted.
 */
const CREATED = { createdAt: '2026-01-05T08:00:00.000Z', createdBy: 'admin' };

/** An account, two people and what else the web service knows before anybody has called it. */
export const exampleAccount: Omit<State, 'profiles'> = {
  settings: { certType: 'PKCS7', deviceCertDays: 365, revivesDevices: false },
  accounts: [{ id: ACCOUNT_ID }],
  authConfigs: [
    {
      id: '0b8de9a3-52c7-4c0c-8a2c-7f5f3d8f9a10',
      authType: 'OAUTH2',
      accountId: ACCOUNT_ID,
      extAcctId: EXAMPLE_ACCOUNT,
      systemType: SystemType.HVNEXUS,
      clientAuthHost: 'localhost',
      oauth2Config: {
        id: '5c0c5d1e-0d8e-4f55-9a37-1f1d2c6f7a11',
        name: 'Example sign-in',
        clientId: 'keyward',
        scope: 'openid,profile',
        grantType: 'authorization_code',
        initType: OAuth2InitType.CLIENT,
        withPkce: true,
        useDiscovery: false,
        issuer: '/idp',
        authorizationEndpoint: '/idp/authorize',
        initiateUri: '/idp/authorize',
        tokenEndpoint: '/idp/token',
        jwksUri: '/idp/jwks',
        userinfoEndpoint: '/idp/userinfo',
        redirectUri: 'hvkeyward:/oauth2/callback',
      },
    },
  ],
  people: [
    person(1, 'Mara', 'Lindqvist', { groups: ['staff'] }),
    person(2, 'Tomas', 'Okafor', {
      title: 'Engineer',
      attributeMap: { upn: 'tomas@corp.example.com', department: ['Engineering', 'Quality'] },
      groups: ['staff', 'testers'],
    }),
  ],
  clientPolicies: [
    {
      id: '3d1b2b6e-9f0e-4a0e-8f59-2c3c0c1f4e31',
      keyStores: [
        {
          id: '3d1b2b6e-9f0e-4a0e-8f59-2c3c0c1f4e32',
          name: KeyStoreIds.HVSWKS,
          importFormats: ['PKCS12'],
          exportFormats: ['PKCS12'],
          fips: false,
          allowBackup: true,
          passwordPolicy: {
            id: '3d1b2b6e-9f0e-4a0e-8f59-2c3c0c1f4e33',
            minLength: 8,
            maxLength: 64,
            expiration: 0,
            characters: ['LOWER_LETTER', 'NUMBER'],
            complexity: [],
            history: 0,
            lockout: 10,
            forceChange: false,
          },
          ...CREATED,
          updatedAt: CREATED.createdAt,
          updatedBy: CREATED.createdBy,
        },
      ],
    },
  ],
  // Older than the program: nobody is asked to update until somebody offers a newer one.
  update: {
    version: '1.0.0',
    file: 'keyward-update.sh',
    content: Buffer.from('#!/bin/sh\necho "Updated"\n').toString('base64'),
  },
  devices: [],
  enrollments: [],
  certificates: [],
  authorities: {},
};

/**
 * Derives user name, full name, email and UPN from the two names. `groups` has no default, so the
 * type makes the caller give it.
 */
function person(
  number: number,
  givenName: string,
  surname: string,
  more: Pick<Person, 'groups'> & Partial<Person>,
): Person {
  // The lower-case given name is also the local part of both addresses, so two people with the
  // same given name would collide.
  const userName = givenName.toLowerCase();
  // The fixed part of the id lacks exactly one digit of a UUID, so `number` must be a single digit
  // and unique: 2 gives an id that ends in `5a22`. `more` comes last and replaces whole members.
  // An `attributeMap` given there drops the default one, which is why the second person's map
  // states `upn` again beside `department`.
  return {
    id: `7e2f7c0a-6f0e-4a57-8a0e-3b1d9f0c5a2${number}`,
    hksVersion: '1.4.0',
    userName,
    name: `${givenName} ${surname}`,
    givenName,
    surname,
    email: `${userName}@example.com`,
    createdAccountId: ACCOUNT_ID,
    systemType: SystemType.HVNEXUS,
    attributeMap: { upn: `${userName}@corp.example.com` },
    ...CREATED,
    ...more,
  };
}
