import { CKA, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import { type Attributes, bool, matches, numberOf, ulong } from './attributes';
import { Refusal } from './refusal';

export const MIN_PIN_LENGTH = 4;
export const MAX_PIN_LENGTH = 255;

/** The rules for the PINs of a token, under the names by which programs read them. */
export const defaultRules = {
  idvers: 0,
  minLen: MIN_PIN_LENGTH,
  maxLen: MAX_PIN_LENGTH,
  /** How long a PIN should be in use. Only kept: the program decides what follows. */
  expire: 0,
  /** Bits for the kinds of characters: digits, lower case, upper case, symbols. */
  format: 0,
  /** Bits: no character three times in a row; something of each kind in `format`. */
  option: 0,
  /** So many earlier PINs can't come back. */
  histry: 0,
  maxtry: 10,
};

export type PinRules = typeof defaultRules;

/** Rules as a file gives them, which may be damaged: one that makes no sense could lock the token at once. */
export function completeRules(stored: unknown): PinRules {
  const sound = Object.entries(stored ?? {}).filter(([name, value]) => isSoundRule(name, value));
  return { ...defaultRules, ...Object.fromEntries(sound) };
}

function isSoundRule(name: string, value: unknown): boolean {
  return (
    Object.hasOwn(defaultRules, name) &&
    Number.isInteger(value) &&
    Number(value) >= (name === 'maxtry' ? 1 : 0)
  );
}

const NO_REPETITION = 1;
const EACH_KIND = 2;
/** The kinds of characters with their bits in `format`. */
const KINDS = [
  { bit: 1, characters: /[0-9]/ },
  { bit: 2, characters: /\p{Ll}/u },
  { bit: 4, characters: /\p{Lu}/u },
  { bit: 8, characters: /[^\p{L}\p{N}]/u },
];

export function assertPinAllowed(pin: string, rules: PinRules): void {
  const length = [...pin].length;
  if (length < Math.max(rules.minLen, MIN_PIN_LENGTH) || length > Math.min(rules.maxLen, MAX_PIN_LENGTH)) {
    throw new Refusal(CKR.PIN_LEN_RANGE);
  }
  const wanted = KINDS.filter(({ bit }) => rules.format & bit);
  const has = ({ characters }: (typeof KINDS)[number]) => characters.test(pin);
  const isMixed = rules.option & EACH_KIND ? wanted.every(has) : wanted.length === 0 || wanted.some(has);
  const repeats = rules.option & NO_REPETITION && /(.)\1\1/su.test(pin);
  if (!isMixed || repeats) throw new Refusal(CKR.PIN_INVALID);
}

const STATE = 0x80005352;
const UPDATING = 3;
const IN_FORCE = 1;

/** The attributes through which other programs read and set the rules. */
const RULE_ATTRIBUTES: Record<keyof PinRules, number> = {
  idvers: 0x80005353,
  minLen: 0x80005354,
  maxLen: 0x80005355,
  expire: 0x80005356,
  format: 0x80005357,
  option: 0x80005358,
  histry: 0x80005359,
  maxtry: 0x8000535a,
};
const ruleNames = Object.keys(RULE_ATTRIBUTES) as (keyof PinRules)[];

/** What stays the same on every token. */
const FIXED: Attributes = new Map([
  [CKA.CLASS, ulong(ObjectClass.DATA)],
  [CKA.TOKEN, bool(true)],
  [CKA.PRIVATE, bool(false)],
  [CKA.MODIFIABLE, bool(true)],
  [CKA.LABEL, Buffer.from('PIN rules')],
  [CKA.APPLICATION, Buffer.alloc(0)],
  [CKA.OBJECT_ID, Buffer.from('0000000000008001', 'hex')],
]);

/** The data object through which programs read the PIN rules and set new ones. */
export class PinRulesObject {
  private draft: PinRules | undefined;

  constructor(
    private readonly read: () => PinRules,
    private readonly write: (rules: PinRules) => void,
    private readonly describePins: () => object,
  ) {}

  get attributes(): Attributes {
    const rules = this.draft ?? this.read();
    return new Map([
      ...FIXED,
      [CKA.VALUE, Buffer.from(JSON.stringify({ ...this.read(), ...this.describePins() }))],
      [STATE, ulong(this.draft ? UPDATING : IN_FORCE)],
      ...ruleNames.map((name) => [RULE_ATTRIBUTES[name], ulong(rules[name])] as const),
    ]);
  }

  /** Looks at the files only when the fixed part doesn't settle it: searches are many. */
  matches(wanted: Attributes): boolean {
    const settled = [...wanted].filter(([type]) => FIXED.has(type));
    return matches(FIXED, new Map(settled)) && matches(this.attributes, wanted);
  }

  /** New values count from the moment the state goes back to 1, all together. */
  change(changes: Attributes): void {
    for (const type of changes.keys()) {
      const value = numberOf(changes, type)!;
      const rule = ruleNames.find((name) => RULE_ATTRIBUTES[name] === type);
      if (type === STATE && value === UPDATING) this.draft = { ...this.read() };
      else if (type === STATE && value === IN_FORCE) this.finish();
      else if (!rule) throw new Refusal(CKR.ATTRIBUTE_READ_ONLY);
      else if (!this.draft) throw new Refusal(CKR.ACTION_PROHIBITED);
      else this.draft[rule] = value;
    }
  }

  private finish(): void {
    const { draft } = this;
    this.draft = undefined;
    if (!draft) return;
    // Such rules would leave no PIN that could ever be set, or lock the token at once.
    if (draft.minLen > Math.min(draft.maxLen, MAX_PIN_LENGTH) || draft.maxtry < 1) {
      throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    }
    this.write(draft);
  }
}
