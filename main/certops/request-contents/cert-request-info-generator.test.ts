/*
 * Checks what a profile turns into inside a certificate request. One test signs requests with a
 * key on a test token and compares what openssl reads in them with the fixture's texts. The tables
 * run the generator alone, through `generate`, and compare either the DER of one extension in hex
 * or a part of an error's message. They share the user `tomas`, and typed text reaches a profile's
 * entry by the entry's id, so ids in the example fields and in these tables have to agree.
 */
import { spawnSync } from 'node:child_process';
import { expect, it } from 'vitest';
import type { ExtensionValue, ProfileExtension, SubjectAttribute } from '../../../common/cert-profile';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { UserInfo } from '../../../common/user-info';
import { makeToken, PIN } from '../../../testbed/harness/tokens';
import { exampleAccount } from '../../../testbed/world/example/account';
import * as field from '../../../testbed/world/example/fields';
import { exampleProfiles } from '../../../testbed/world/example/profiles';
import { CSRGenerator } from '../../token/csr/csr-generator';
import { KeyGenerator } from '../../token/ops/key-generator';
import { CertRequestInfoGenerator } from './cert-request-info-generator';
import { contentsOf, inputs } from './example-contents.fixture';

/**
 * The rows about the user's record rest on this account: `department` has to hold more than one
 * value, and `none` must not be a member of it.
 */
const tomas = UserInfo.cast(exampleAccount.people.find(({ givenName }) => givenName === 'Tomas')!);

it('asks for what each profile of the test service says', async () => {
  const token = await makeToken();
  // PKCS#11 lets only a logged-in user create private objects, so the login comes before the key
  // pair.
  await token.login(UserType.USER, PIN);
  // One key pair serves the whole loop, since the comparison covers the subject and the extensions
  // but not the key.
  const keys = await KeyGenerator.generate(token.crypto!, KeyTypeStr.ECDSA, '256', false, false);
  const profiles = exampleProfiles([]).filter(({ isForImport }) => !isForImport);
  for (const profile of profiles) {
    // One map of inputs does for these profiles together, because the generator looks up just the
    // ids that a profile's entries have.
    const certRequestInfo = CertRequestInfoGenerator.generate(profile, inputs, tomas)!;
    const name = 'ecdsaWithSHA256';
    const options = { certRequestInfo };
    const csr = await CSRGenerator.generate(token.crypto!, 'ECDSA', keys, name, '256', false, options);
    // The profile's name is the assertion's message; without it a failure in this loop wouldn't
    // tell which profile it was about.
    expect(readRequest(csr!), profile.name).toBe(contentsOf(profile.name));
  }
});

/**
 * Needs `openssl` on the path. When it can't run or can't read the request, the pattern finds
 * nothing and the result is "undefined undefined", so the comparison fails instead of the parsing.
 */
function readRequest(csr: string): string {
  const args = ['req', '-inform', 'DER', '-noout', '-text', '-nameopt', 'utf8,sep_comma_plus'];
  const { stdout } = spawnSync('openssl', args, { input: Buffer.from(csr, 'base64'), encoding: 'utf8' });
  // The `s` flag lets the dot run across lines. The lazy group ends at the first "Signature
  // Algorithm", which keeps the signature, different for each run, out of the text.
  const [, subject, extensions] =
    /Subject: ([^\n]*)\n.*Requested Extensions:(.*?)\s+Signature Algorithm/s.exec(stdout) ?? [];
  // Runs of whitespace shrink to one blank, as in `contentsOf`, so openssl's indentation and the
  // fixture's don't matter.
  return `${subject} ${extensions}`.replace(/\s+/g, ' ');
}

it('asks for nothing where the profile does', () => {
  // Builders are found by `oid` alone. This one, certificate policies, has no builder, so the
  // extension is dropped although the rest of it describes alternative names.
  const policies = { ...field.extension('SAN'), oid: '2.5.29.32' };
  expect(generate({ extensions: [policies] })).toBeUndefined();
});

const typed = { source: 'USER_INPUT' } as const;
type Values = Parameters<typeof field.extension>;

// The last column is the whole value of the extension. In "30060101ff020100", 30 06 opens a
// sequence of six bytes, 01 01 ff is true, and 02 01 00 is the limit 0, which has to be written
// although it is falsy as a number.
it.each<[name: string, extension: Values, typed: string, der: string]>([
  ['no usage', ['KU'], '', '03020000'],
  ['a usage in the second octet', ['KU', { name: '', ...typed, value: 'decipherOnly' }], 'yes', '0303000080'],
  [
    'a purpose under both of its names, without an unknown one',
    ['EKU', ...['clientAuth', 'x', 'id-kp-clientAuth'].map((value) => ({ name: '', ...field.fixed(value) }))],
    '',
    '301406082b0601050507030206082b06010505070302',
  ],
  [
    'an authority with a limit of 0',
    ['BC', { name: 'cA', source: 'FIXED_VALUE', value: true }, { name: 'pathLenConstraint', ...typed }],
    '0',
    '30060101ff020100',
  ],
  ['no authority for a fixed "false"', ['BC', { name: 'cA', ...field.fixed('false') }], '', '3000'],
  [
    'the loopback address of IPv6',
    ['SAN', { name: 'ipaddress', ...typed }],
    '::1',
    `30128710${'0'.repeat(30)}01`,
  ],
  [
    'a directory name whose types are grouped as they are spelled',
    ['SAN', { name: 'directoryName', ...typed }],
    'cn=a\\=1,CN=b,cn=c',
    '302aa4283026310c300a06035504030c03613d31310a300806035504030c0163310a300806035504030c0162',
  ],
  [
    'a number beyond 2^53 in a name with fields',
    ['SAN', { name: 'otherName', ...typed, value: custom({ id: 'x', name: '', type: 'INTEGER' }) }],
    '18446744073709551617',
    '3015a01306022a03a00d300b0209010000000000000001',
  ],
])('writes %s', (_, values, input, der) => {
  const extension = field.extension(...values);
  // The same text is given for the extension's own entries and for the custom field `x`. Entries
  // with a fixed value ignore it, and an empty text counts as no input.
  const ids = ['x', ...extension.value.map(({ id }) => id)];
  const info = generate({ extensions: [extension] }, new Map(ids.map((id) => [id, input])));
  expect(Buffer.from(info!.attributes![0]!.value, 'base64').toString('hex')).toBe(der);
});

function custom(...value: { id: string; name: string; type: string }[]) {
  // This type id is neither of the two that `createOtherNames` treats specially, so the value is
  // built from its fields. A field's `id` is also the key of its typed text.
  return { typeId: '1.2.3', name: '', value };
}

it('makes an attribute of each line, also of an empty one', () => {
  const lines = field.subject('OU', { ...typed, multiValue: true });
  // Splitting at "\r\n" and "\n" leaves an empty piece behind the last break, hence three
  // attributes from two visible lines.
  const { subject } = generate({ subject: [lines] }, new Map([[lines.id, 'a\r\nb\n']]))!;
  expect(subject!.map(({ value }) => value)).toEqual(['a', 'b', '']);
});

/**
 * Makes the entry mandatory, so that a lacking value throws instead of leaving the extension out.
 * The spread comes last and lets a row override that.
 */
const one = (value: Pick<ExtensionValue, 'name' | 'source'> & Partial<ExtensionValue>, alias = 'SAN') => ({
  extensions: [field.extension(alias as 'SAN', { mandatory: true, ...value })],
});

// `toThrow` looks for the text within the message. Errors with a code read "code: id of the
// entry", while the others carry a text for the user, of which a row may quote just a part.
it.each<[name: string, contents: Contents, typed: string, error: string]>([
  [
    'a missing input',
    { subject: [field.subject('OU', typed)] },
    '',
    'NotFoundRequiredUserInput: organizational-unit',
  ],
  [
    'a missing member of the user',
    { subject: [field.subject('OU', field.fromUser('none'))] },
    '',
    'NotFoundRequiredUserInfo: organizational-unit',
  ],
  [
    'two values for one',
    { subject: [field.subject('OU', field.fromUser('department'))] },
    '',
    'MultipleUserInfoValues: organizational-unit',
  ],
  [
    'an empty fixed value',
    { subject: [field.subject('O', field.fixed(''))] },
    '',
    'MalformedProfile: organization',
  ],
  ['names without entries', { extensions: [field.extension('SAN')] }, '', 'MalformedProfile: subjectAltName'],
  [
    'a security identifier with an underscore',
    one({ name: '', ...typed, value: field.SID }, 'SidExt'),
    'S_1',
    'InvalidValue: sidext-1',
  ],
  [
    'a security identifier that the service would make',
    one({ name: '', source: 'GENERATED' }, 'SidExt'),
    '',
    'MalformedProfile: Unsupported source=GENERATED',
  ],
  [
    'a short LEI',
    one({ name: '', ...typed }, 'Lei'),
    '5493001KJTIIGC8Y1R1',
    'Lei - invalid length, need to be exactly 20',
  ],
  [
    'a role with an at sign',
    one({ name: '', ...typed }, 'LeiRole'),
    'a@b',
    'LeiRole - invalid printable string: "@"',
  ],
  // Cut to eight bits, "ł" would be "B", and the address another person's.
  [
    'an address beyond ASCII',
    one({ name: 'rfc822Name', ...typed }),
    'łucja@example.com',
    'InvalidValue: san-1',
  ],
  ['a short address', one({ name: 'iPAddress', ...typed }), '192.168.1', 'InvalidValue: san-1'],
  ['an octal address', one({ name: 'iPAddress', ...typed }), '010.0.0.1', 'InvalidValue: san-1'],
  ['an identifier that is none', one({ name: 'registeredID', ...typed }), 'one', 'InvalidValue: san-1'],
  [
    'a blank after a comma',
    one({ name: 'directoryName', ...typed }),
    'CN=a, O=x',
    'unsupported attribute type " O"',
  ],
  [
    'a directory name without a value',
    one({ name: 'directoryName', ...typed }),
    'CN=a,O',
    'invalid format "CN=a,O"',
  ],
  [
    'a name of an unknown kind',
    one({ name: 'x400Address', ...typed }),
    'x',
    'Unsupported SAN GeneralName type: X400ADDRESS',
  ],
  [
    'digits followed by a letter',
    one({ name: 'otherName', ...typed, value: custom({ id: 'x', name: '', type: 'INTEGER' }) }),
    '12a',
    'Invalid INTEGER value: 12a',
  ],
  [
    'a name with a field left out',
    one({ name: 'otherName', ...typed, value: custom({ id: 'none', name: '', type: 'INTEGER' }) }),
    '12',
    'NotFoundRequiredUserInput: san-1',
  ],
  [
    'bytes behind a fixed value',
    one({ name: 'otherName', source: 'FIXED_VALUE', value: { ...custom(), b64Value: 'BQAFAA==' } }),
    '',
    'MalformedProfile: san-1',
  ],
])('refuses %s', (_, contents, input, error) => {
  // The id `none` is absent on purpose: the row with a field left out relies on finding no input
  // under it.
  const ids = ['organizational-unit', 'x', 'san-1', 'sidext-1', 'lei-1', 'leirole-1'];
  expect(() => generate(contents, new Map(ids.map((id) => [id, input])))).toThrow(error);
});

interface Contents {
  subject?: SubjectAttribute[];
  extensions?: ProfileExtension[];
}

/**
 * A thin call with one user and empty defaults, so a test states just the part of the profile it
 * is about.
 */
function generate({ subject = [], extensions = [] }: Contents, typedValues = new Map<string, string>()) {
  return CertRequestInfoGenerator.generate({ x509: { subject, extensions } }, typedValues, tomas);
}
