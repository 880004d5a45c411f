import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import type { BaseToken } from '../base-token';
import { PINQuality } from './pin-quality';

const log = Logger.getLogger('HVLToken');

/** CKA_OBJECT_ID of the data object through which the key store tells its PIN rules and takes new ones. */
const CKOID_PINQUALITY = Buffer.from('0000000000008001', 'hex');

const CKA_PINQ_STATE = 0x80005352;
const UPDATING = 3;
const IN_FORCE = 1;
const CKA_PINQ_VERSION = 0x80005353;

/** In the order in which the key store takes them. */
const RULES = [
  [0x80005354, 'minimumLength'],
  [0x80005355, 'maximumLength'],
  [0x80005356, 'validity'],
  [0x80005357, 'format'],
  [0x80005358, 'option'],
  [0x80005359, 'history'],
  [0x8000535a, 'maximumAttempts'],
] as const;

const LAST_VERSION = 101;

/** Never throws; a token that tells nothing gets an empty record. */
export async function getPINQuality(token: BaseToken): Promise<PINQuality> {
  let quality = new PINQuality();
  try {
    await token.withLock(async () => {
      for (const object of findObjects(token)) {
        quality = PINQuality.create(JSON.parse(object.getAttribute('value').toString('utf8')));
      }
    });
  } catch (error) {
    log.error(`getPINQuality():Caught Exception = ${error}`);
  }
  return quality;
}

/** Leaves as they are the rules that the record has as 0. Never throws; false when the key store refused. */
export async function setPINQuality(token: BaseToken, quality: PINQuality): Promise<boolean> {
  try {
    await token.withLock(async () => {
      const [object] = findObjects(token);
      if (object) writeRules(object, quality);
    });
    return true;
  } catch (error) {
    log.error(`setPINQuality():Caught Exception = ${error}`);
    return false;
  }
}

/** Makes the token enforce its password policy. False without one, or when the key store refused the rules. */
export async function applyPINPolicy(token: BaseToken): Promise<boolean> {
  const { version } = await getPINQuality(token);
  const policy = token.pinPolicy?.passwordPolicy;
  if (!policy) return false;
  const quality = PINQuality.fromPolicy(policy);
  const current = Number.parseInt(String(version), 10) || 0;
  quality.version = (current < LAST_VERSION ? current + 1 : 1).toString(16);
  log.debug(`applyPINPolicy():${JSON.stringify(quality)}`);
  return setPINQuality(token, quality);
}

/** The kinds of characters with their bits in `format`. They are shown alike in all languages. */
const KINDS = [
  { bit: 1, characters: '0-9' },
  { bit: 2, characters: 'a-z' },
  { bit: 4, characters: 'A-Z' },
  { bit: 8, characters: '!#?' },
];
const NO_REPETITION = 1;
const EACH_KIND = 2;

/** The rules in force, for whoever chooses a PIN. */
export function describeRules({ minimumLength, maximumLength, format, option, history }: PINQuality): string {
  const kinds = KINDS.filter(({ bit }) => format & bit)
    .map(({ characters }) => characters)
    .join(' ');
  const rules = [t('error.pin-rules.length', { min: minimumLength, max: maximumLength })];
  if (kinds && option & EACH_KIND) rules.push(t('error.pin-rules.each-kind', { kinds }));
  else if (kinds) rules.push(t('error.pin-rules.any-kind', { kinds }));
  if (option & NO_REPETITION) rules.push(t('error.pin-rules.repetition'));
  if (history) rules.push(t('error.pin-rules.history', { number: history }));
  return rules.join(' ');
}

function findObjects({ crypto }: BaseToken): Iterable<TokenObject> {
  return crypto?.session.find({ objectId: CKOID_PINQUALITY, class: ObjectClass.DATA }) ?? [];
}

function writeRules(object: TokenObject, quality: PINQuality): void {
  const version = Number.parseInt(String(quality.version), 16);
  object.setAttribute(CKA_PINQ_STATE, UPDATING);
  try {
    if (version) object.setAttribute(CKA_PINQ_VERSION, version);
    for (const [type, name] of RULES) {
      if (quality[name]) object.setAttribute(type, quality[name]);
    }
  } finally {
    // Until then the key store enforces no rules at all, so this happens after a refusal too.
    object.setAttribute(CKA_PINQ_STATE, IN_FORCE);
  }
}
