/*
 * Pins the numeric masks, the PIN length limits and the default format lists of the two policy
 * classes.
 */
import { describe, expect, it } from 'vitest';
import { KeyStorePolicy, PasswordPolicy } from './policies';

describe('PasswordPolicy', () => {
  // Different names add their bits, 1 | 4 | 8 = 13, while a repeated one sets the same bit again.
  // "toString" exists on every plain object by inheritance, so it shows that inherited names count
  // nothing.
  it.each([
    { characters: ['NUMBER', 'UPPER_LETTER', 'SYMBOL'], mask: 13 },
    { characters: ['NUMBER', 'NUMBER'], mask: 1 },
    { characters: ['toString', 'LOWER_LETTER'], mask: 2 },
  ])('turns $characters into the mask $mask', ({ characters, mask }) => {
    expect(PasswordPolicy.charactersAsNumber(characters)).toBe(mask);
  });

  it('turns both complexity rules into their mask', () => {
    const rules = ['Maximum2RepeatingCharacters', 'Atleast1CharacterFromSelectedCharacterTypes'];
    expect(PasswordPolicy.complexityAsNumber(rules)).toBe(3);
    expect(PasswordPolicy.complexityAsNumber([])).toBe(0);
  });

  it('accepts a PIN of both lengths that it names and none beyond them', () => {
    const accepted = [7, 8, 256, 257].filter((length) => new PasswordPolicy().validate('1'.repeat(length)));
    expect(accepted).toEqual([8, 256]);
  });
});

describe('KeyStorePolicy', () => {
  it('allows every format at first, each policy with lists of its own', () => {
    const policy = new KeyStorePolicy();
    // Shortening one list must reach neither the other list nor the next policy, which a shared
    // array would allow.
    policy.exportFormats.pop();
    expect(policy.importFormats).toEqual(['X509', 'PKCS7', 'PKCS12', 'GLCK']);
    expect(new KeyStorePolicy().exportFormats).toHaveLength(4);
  });
});
