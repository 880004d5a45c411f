/*
 * Holds the example records against ones that the program's own code has just made. Only member
 * names and types of values count, so an example may differ in content but not in structure.
 */
import { expect, it } from 'vitest';
import { KeyTypeStr } from '../../common/enums';
import { ConfigManager } from '../../main/core/config/config-manager';
import { certify, makeKeys, store } from '../../main/token/ops/certificates.fixture';
import { exampleCertificates, exampleConfiguration, exampleTokens } from './example-state';
import { makeToken } from './tokens';

/** The members of a record at every depth, with the types of their values. Lists stand for their first entry. */
function shapeOf(value: unknown): unknown {
  // `{ a: [1, 2] }` becomes `{ a: ['number'] }`. An empty list stays empty and so does not match a
  // filled one.
  if (Array.isArray(value)) return value.length > 0 ? [shapeOf(value[0])] : [];
  // For null this gives 'object', so null and a record with members differ.
  if (typeof value !== 'object' || value === null) return typeof value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, shapeOf(member)]));
}

/**
 * The way through JSON drops undefined members and turns dates into strings.
 */
const asSent = (record: unknown) => shapeOf(JSON.parse(JSON.stringify(record)));

it('has the records that the program makes now', async () => {
  const config = ConfigManager.getInstance();
  const token = await makeToken(
    undefined,
    config.getConfig().keystores.find(({ id }) => id === 'HVSWKS'),
  );
  const { spki, keyId } = await makeKeys(token, KeyTypeStr.RSA, '2048');
  store(token, await certify(spki), keyId);
  const [certificate] = (await token.loadCertificates()).values();
  expect(shapeOf(exampleTokens[0])).toEqual(asSent(token));
  expect(shapeOf(exampleCertificates[0])).toEqual(asSent(certificate));
  expect(shapeOf(exampleConfiguration)).toEqual(asSent(config.getPartial()));
});
