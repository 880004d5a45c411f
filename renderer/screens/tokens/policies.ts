/*
 * Turns the key store policy and the PIN policy of a token into maps from a row's label to its
 * value. A Map keeps the order of insertion, so the rows come out as they are written here.
 */
import type { TokenDto } from '../../foundation/records/token-dto';

type Details = Map<string, unknown>;

export function getKeyStorePolicy({ keyStorePolicy: policy }: TokenDto): Details {
  return new Map<string, unknown>([
    ['Id', policy.id],
    ['Created at', policy.createdAt],
    ['Updated at', policy.updatedAt],
    ['Import formats', policy.importFormats],
    ['Export formats', policy.exportFormats],
    ['FIPS', policy.fips],
    ['Allow backup', policy.allowBackup],
  ]);
}

/**
 * A name that isn't listed here is dropped from the Complexity row: get() gives undefined, ??
 * makes that [], and flatMap adds nothing.
 */
const COMPLEXITIES: ReadonlyMap<string, string> = new Map([
  ['Maximum2RepeatingCharacters', 'Maximum 2 repeating characters'],
  ['Atleast1CharacterFromSelectedCharacterTypes', 'At least 1 character from the designated characters'],
]);

export function getPinPolicy({ pinPolicy: policy }: TokenDto): Details {
  // Without a PIN policy there are no rows at all. With one that lacks a passwordPolicy the rows
  // stay, and those that depend on it hold empty lists.
  if (!policy) return new Map();
  const { passwordPolicy: rules } = policy;
  // A list of one line or none, ready to be spread, so an unset date adds no line.
  const whenSet = (label: string, value: unknown) => (value ? [`${label}: ${value}`] : []);
  return new Map([
    ['Id', [`PINPolicy.Id: ${policy.id}`, ...(rules ? [`PasswordPolicy.Id: ${rules.id}`] : [])]],
    ['Length', rules ? [`Min: ${rules.minLength}`, `Max: ${rules.maxLength}`] : []],
    ['Characters', rules?.characters ?? []],
    ['Complexity', rules?.complexity.flatMap((name) => COMPLEXITIES.get(name) ?? []) ?? []],
    [
      'Advanced',
      rules
        ? [
            `History: ${rules.history}`,
            `Lockout: ${rules.lockout}`,
            `Expiration: ${rules.expiration}`,
            `Force Change: ${rules.forceChange}`,
          ]
        : [],
    ],
    [
      'Options',
      [
        `Applied Period: ${policy.applyPeriod}`,
        ...whenSet('Applied Date', policy.appliedDate),
        ...whenSet('Created Date', rules?.createdAt),
        `Last Changed: ${policy.pinLastChanged}`,
        `Need to change: ${policy.needToApply}`,
      ],
    ],
  ]);
}
