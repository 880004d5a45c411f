/*
 * Builds the list of example profiles, each from a set of key rules and the few members in which
 * it differs. `keysOf` describes the key and the signature, the list pairs them with a name and a
 * format, and `complete` fills in ids, defaults and the account. The constants below the list are
 * read when `exampleProfiles` is called, so it must not run before this module has loaded.
 */
import { AsymmetricKeyAlgorithms, ECCNamedCurves, SignatureAlgorithms } from '../../../common/algorithm-oids';
import type { CertProfileRecord, ScriptInfo } from '../../../common/cert-profile';
import {
  InactiveCertStatus,
  PolicyKSType,
  ProfileStatus,
  SystemType,
  YubiKeySlot,
} from '../../../common/enums';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import type { Profile } from '../state';
import { ACCOUNT_ID, EXAMPLE_ACCOUNT } from './account';
import * as field from './fields';

type Format = CertProfileRecord['x509'];

/** Profiles for every kind of key, field and policy. Staff see the everyday ones, testers all. */
export function exampleProfiles(scripts: ScriptInfo[]): Profile[] {
  // These objects are shared by several profiles, directly or through `simple`. Changing one in
  // place would show in all of them.
  const signs = [field.keyUsage('digitalSignature'), field.purposes('clientAuth')];
  const simple = { subject: [field.commonName], extensions: signs };
  // Keys stand apart from the profile because the formats here leave out `signature` and
  // `subjectPublicKeyInfo`, which `complete` adds. Just `name` and `x509` are required; the rest
  // has defaults. "Short life" shows how they combine: its 14 days replace the default 365, while
  // the renewal window stays at 30 days, longer than the whole life, so renewal is open from the
  // start.
  const profiles: [keys: Keys, profile: Pick<Profile, 'name' | 'x509'> & Partial<Profile>][] = [
    [
      RSA,
      {
        name: 'Sign-in',
        description: 'Issued by itself once you have signed in.',
        x509: signInFormat,
        instructions: [{ externalId: 'first-steps', instructionFileName: 'first-steps.txt' }],
        instructionTexts: { 'first-steps': 'Choose this certificate when a page asks you to sign in.\n' },
        policy: { ...STAFF, autoEnroll: true },
      },
    ],
    [
      RSA,
      {
        name: 'Email encryption',
        description: 'The service keeps a copy of the key, so that a new computer can read your old mail.',
        x509: {
          subject: [field.commonName, field.email, field.organization],
          extensions: [field.keyUsage('keyEncipherment'), field.purposes('emailProtection')],
        },
        policy: {
          ...STAFF,
          keyEscrowed: true,
          allowDuplicate: true,
          allowPrivateKeyExport: true,
          hkwRecover: { enable: true, auto: false },
        },
      },
    ],
    [
      RSA_PSS,
      {
        name: 'Documents',
        description: 'Signs documents once you have accepted the terms.',
        x509: {
          subject: [field.commonName, field.subject('Title', { source: 'USER_INPUT', mandatory: false })],
          extensions: [field.keyUsage('digitalSignature', 'nonRepudiation')],
        },
        policy: { ...STAFF, requireAdobeTnc: true },
      },
    ],
    [
      EC_P384,
      {
        name: 'Visitor network',
        description: 'Somebody must approve each request.',
        x509: {
          subject: [field.commonName, field.subject('OU', { source: 'USER_INPUT' })],
          extensions: signs,
        },
        policy: { manualApproval: true, requireRequestorEmail: true },
      },
    ],
    [EC_P256, { name: 'Elliptic curve', x509: simple }],
    [
      EC_P256,
      {
        name: 'Short life',
        description: 'Its certificates can be renewed from their first day on.',
        x509: { ...simple, validity: { days: 14 } },
      },
    ],
    [ML_DSA, { name: 'ML-DSA', x509: simple }],
    [SLH_DSA, { name: 'SLH-DSA', x509: simple }],
    [
      EC_P256,
      {
        name: 'Scripts',
        description: 'Runs scripts on this computer, and removes certificates that have ended.',
        x509: simple,
        policy: {
          scriptData: scripts,
          deleteInactiveCerts: { enable: true, inactiveCertStatus: Object.values(InactiveCertStatus) },
        },
      },
    ],
    [EC_P256, { name: 'All fields', description: 'One field of each kind.', x509: allFields }],
    [
      RSA,
      {
        name: 'Hardware token',
        x509: simple,
        policy: {
          allowedKeyStores: [PolicyKSType.ANY_HARDWARE],
          yubikeySlot: YubiKeySlot.Authentication,
        },
      },
    ],
    [RSA, { name: 'Imported certificates', isForImport: true, x509: { subject: [], extensions: [] } }],
    [RSA, { name: 'For a later version', version: '99.0.0', x509: simple }],
    [RSA, { name: 'Suspended', status: ProfileStatus.SUSPENDED, x509: simple }],
  ];
  // The position in the list decides a profile's id. Add new profiles at the end, since one put in
  // the middle would shift the ids of those after it.
  return profiles.map(([keys, profile], index) => complete(keys, profile, index));
}

type Keys = Required<Pick<Format, 'signature' | 'subjectPublicKeyInfo'>>;

/** `signature` is how the authority signs, and how computers prove what they sign. */
function keysOf({ name, oid }: { name: string; oid: string }, keySize: number, signature: string): Keys {
  // Looks the signature up by its member name, with exact case. A name that isn't a member keeps
  // its text but gets the OID of RSASSA-PSS, so a misspelled name would turn into PSS without an
  // error.
  const known = Object.entries(SignatureAlgorithms).find(([member]) => member === signature)?.[1];
  return {
    // One identifier stands for RSASSA-PSS with any digest.
    signature: { name: signature, oid: (known ?? SignatureAlgorithms.RSASSAPSS).oid },
    subjectPublicKeyInfo: { algorithm: { name, oid }, keySize },
  };
}

/**
 * For RSA and the curves the size is in bits.
 */
const RSA = keysOf(AsymmetricKeyAlgorithms.RSA, 2048, 'sha256WithRsaEncryption');
/**
 * The key is the same plain RSA key as above; PSS shows in the signature alone.
 */
const RSA_PSS = keysOf(AsymmetricKeyAlgorithms.RSA, 2048, 'sha256WithRSASSAPSS');
const EC_P256 = keysOf(ECCNamedCurves.P256, 256, 'ecdsaWithSha256');
const EC_P384 = keysOf(ECCNamedCurves.P384, 384, 'ecdsaWithSha384');
// Post-quantum keys are measured in bytes.
const ML_DSA = keysOf(PQCAlgorithms.MLDSA_65, 1952, 'ecdsaWithSha256');
/**
 * 32 is the length of the public key, as 1952 is for ML-DSA-65. Both post-quantum sets name ECDSA
 * as the signature, so key and signature belong to different families here.
 */
const SLH_DSA = keysOf(PQCAlgorithms.SLHDSA_SHA2_128f, 32, 'ecdsaWithSha256');

/**
 * Takes the place of the default `testers` group instead of joining it. Seeing every profile thus
 * needs both groups, which the second example person has.
 */
const STAFF = { allowedUserGroups: { staff: 'Everybody' } };

/**
 * Merges in a fixed order: defaults, then the profile, then `x509` and `policy` again. Those two
 * must follow `...profile`, or its partial versions would overwrite the merged ones. Merging goes
 * one level deep, so a member such as `validity` or `allowedUserGroups` is replaced whole.
 */
function complete(
  keys: Keys,
  profile: Pick<Profile, 'name' | 'x509'> & Partial<Profile>,
  index: number,
): Profile {
  // Two digits complete the last group of the UUID: the first profile, index 0, gets `01`, an id
  // ending in `1001` and the external id `profile-01`. The pattern holds for up to 99 profiles.
  const number = String(index + 1).padStart(2, '0');
  return {
    id: `9a3f0f52-3c1d-4b6e-8f7a-5d2b6c4e10${number}`,
    version: '1.0.0',
    status: ProfileStatus.ACTIVE,
    systemName: 'Example',
    systemType: SystemType.HVNEXUS,
    externalId: `profile-${number}`,
    accountId: ACCOUNT_ID,
    extAcctId: EXAMPLE_ACCOUNT,
    ...profile,
    x509: {
      issuer: [{ alias: 'O', value: 'Example' }],
      validity: { days: 365 },
      ...keys,
      ...profile.x509,
    },
    policy: {
      allowedKeyStores: [PolicyKSType.HVSWKS],
      allowPrivateKeyExport: false,
      renewalWindowDays: 30,
      autoEnroll: false,
      manualApproval: false,
      allowDuplicate: false,
      keyEscrowed: false,
      allowedUserGroups: { testers: 'Testers' },
      ...profile.policy,
    },
  };
}

/**
 * Both alternative names are mandatory, against the default of `extension`. In `otherName` the
 * `value` describes the type, and the content comes from the user's `upn`; with `fixed`, `value`
 * would be the content itself. Both example people have a `upn` in their attribute map.
 */
const signInFormat: Format = {
  subject: [field.commonName, field.email, field.organization],
  extensions: [
    field.keyUsage('digitalSignature', 'keyEncipherment'),
    field.purposes('clientAuth', 'emailProtection'),
    field.extension(
      'SAN',
      { name: 'rfc822Name', mandatory: true, ...field.fromUser('email') },
      { name: 'otherName', mandatory: true, ...field.fromUser('upn'), value: field.UPN },
    ),
  ],
};

/**
 * Spread into the rules below that the user fills in. What they leave open follows the helpers:
 * subject fields become mandatory, extension values optional. The OU rule reads `department`
 * instead, which among the example people just the second has, with two values to match
 * `multiValue`.
 */
const input = { source: 'USER_INPUT' } as const;

/** Each source of a value, each kind of extension and each kind of alternative name. */
const allFields: Format = {
  subject: [
    field.commonName,
    field.organization,
    field.subject('OU', { ...field.fromUser('department'), multiValue: true }),
    field.subject('Description', { ...input, multiValue: true, mandatory: false }),
    field.subject('EmailAddress', { ...input, type: 'IA5String' }),
    field.subject('SerialNumber', { source: 'GENERATED', type: 'PrintableString' }),
    field.subject('Uid', { source: 'FROM_OIDC', sourceField: 'userName' }),
    field.subject('GivenName', { source: 'FROM_CSR', mandatory: false }),
  ],
  extensions: [
    field.keyUsage('digitalSignature', 'keyAgreement'),
    field.purposes('clientAuth', 'codeSigning'),
    field.extension('BC', { name: 'cA', source: 'FIXED_VALUE', value: false }),
    field.extension(
      'SAN',
      { name: 'rfc822Name', ...input },
      { name: 'dNSName', ...input, multiValue: true },
      { name: 'iPAddress', ...field.fixed('192.0.2.10') },
      { name: 'uniformResourceIdentifier', ...field.fixed('https://www.example.com/') },
      { name: 'directoryName', ...field.fixed('CN=Example,O=Example\\, Inc.') },
      { name: 'registeredID', ...field.fixed('1.3.6.1.4.1.99999.7') },
      { name: 'otherName', ...field.fromUser('upn'), value: field.UPN },
      {
        name: 'otherName',
        ...input,
        value: {
          typeId: '1.3.6.1.4.1.99999.8',
          name: 'Badge',
          value: [
            { id: 'badge-number', name: 'Badge number', type: 'INTEGER' },
            { id: 'badge-color', name: 'Badge color', type: 'UTF8String' },
          ],
        },
      },
    ),
    field.extension('IAN', { name: 'dNSName', ...field.fixed('ca.example.com') }),
    field.extension('SidExt', { name: 'securityIdentifier', ...input, value: field.SID }),
    field.extension('Lei', { name: 'lei', ...input }),
    field.extension('LeiRole', { name: 'leiRole', ...input }),
  ],
};
