/** What a token allows. The web service sends the same shapes. */

const CHARACTER_CLASSES: Readonly<Record<string, number>> = {
  NUMBER: 1,
  LOWER_LETTER: 2,
  UPPER_LETTER: 4,
  SYMBOL: 8,
};
const COMPLEXITY_RULES: Readonly<Record<string, number>> = {
  Maximum2RepeatingCharacters: 1,
  Atleast1CharacterFromSelectedCharacterTypes: 2,
};
const FILE_FORMATS = ['X509', 'PKCS7', 'PKCS12', 'GLCK'];

/** The rules of a PIN. `validate` tests its length alone, the key store applies the others. */
export class PasswordPolicy {
  id = '';
  minLength = 8;
  maxLength = 256;
  expiration = 0;
  characters: string[] = [];
  complexity: string[] = [];
  history = 0;
  /** Failed attempts until the PIN is locked. */
  lockout = 0;
  forceChange = false;

  /** The bit mask of the software key store's PIN-quality record; unknown names count nothing. */
  static charactersAsNumber(characters: readonly string[]): number {
    return toMask(characters, CHARACTER_CLASSES);
  }

  static complexityAsNumber(complexity: readonly string[]): number {
    return toMask(complexity, COMPLEXITY_RULES);
  }

  validate(pin: string): boolean {
    const length = [...pin].length;
    return length >= this.minLength && length <= this.maxLength;
  }
}

function toMask(names: readonly string[], bits: Readonly<Record<string, number>>): number {
  return names.reduce((mask, name) => mask | (Object.hasOwn(bits, name) ? bits[name]! : 0), 0);
}

export class KeyStorePolicy {
  id = '0';
  /** In a client policy the key store that it applies to. */
  name = 'default';
  importFormats = [...FILE_FORMATS];
  exportFormats = [...FILE_FORMATS];
  fips = false;
  allowBackup = true;
  passwordPolicy = new PasswordPolicy();
  createdAt = new Date();
  createdBy = 'HKW';
  updatedAt = new Date();
  updatedBy = 'HKW';
}
