export type PinState = 'ready' | 'wrong' | 'uninitialized' | 'lastTry' | 'locked';

const LOCKED = ['pinLocked', '5244429', '853517', '5768717'];
const LAST_TRY = ['pinFinalTry', '131072', '722445', '1574413'];

/** Token flags of PKCS#11 about the user's PIN. */
const CKF_USER_PIN_FINAL_TRY = 0x20000;
const CKF_USER_PIN_LOCKED = 0x40000;

/**
 * `tokenState` is the name of a state or the decimal number of the token's flags. An earlier wrong PIN is no news in a
 * window that has just opened.
 */
export function stateOfToken(tokenState: string): PinState {
  if (LOCKED.includes(tokenState)) return 'locked';
  if (LAST_TRY.includes(tokenState)) return 'lastTry';
  // The lists are sums of whole tokens; others have other flags beside these.
  return stateOfFlags(Number(tokenState));
}

function stateOfFlags(flags: number): PinState {
  if (flags & CKF_USER_PIN_LOCKED) return 'locked';
  return flags & CKF_USER_PIN_FINAL_TRY ? 'lastTry' : 'ready';
}

const refusals: [code: string, state: PinState][] = [
  ['CKR_PIN_INCORRECT', 'wrong'],
  ['CKR_PIN_INVALID', 'wrong'],
  ['CKR_PIN_LEN_RANGE', 'wrong'],
  ['CKR_DEVICE_ERROR', 'wrong'],
  ['CKR_USER_PIN_NOT_INITIALIZED', 'uninitialized'],
  ['CKR_USER_PIN_FINAL_TRY', 'lastTry'],
  ['CKR_PIN_LOCKED', 'locked'],
];

/** A token answers "wrong PIN" to the last try too. Only its flags tell then what comes next. */
export function stateAfterRefusal(message: string, flags: number): PinState {
  const state = refusals.find(([code]) => message.includes(code))?.[1] ?? 'ready';
  const warning = state === 'wrong' ? stateOfFlags(flags) : 'ready';
  return warning === 'ready' ? state : warning;
}
