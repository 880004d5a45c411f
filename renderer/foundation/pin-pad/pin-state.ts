export type PinState = 'ready' | 'wrong' | 'uninitialized' | 'lastTry' | 'locked';

const LOCKED = ['pinLocked', '5244429', '853517', '5768717'];
const LAST_TRY = ['pinFinalTry', '131072', '722445', '1574413'];
const WRONG = ['pinWrong', '65536'];

/** Token flags of PKCS#11 about the user's PIN. */
const CKF_USER_PIN_COUNT_LOW = 0x10000;
const CKF_USER_PIN_FINAL_TRY = 0x20000;
const CKF_USER_PIN_LOCKED = 0x40000;

/** `tokenState` is the name of a state or the decimal number of the token's flags. */
export function stateOfToken(tokenState: string): PinState {
  if (LOCKED.includes(tokenState)) return 'locked';
  if (LAST_TRY.includes(tokenState)) return 'lastTry';
  if (WRONG.includes(tokenState)) return 'wrong';
  // The lists are sums of whole tokens; others have other flags beside these.
  const flags = Number(tokenState);
  if (flags & CKF_USER_PIN_LOCKED) return 'locked';
  if (flags & CKF_USER_PIN_FINAL_TRY) return 'lastTry';
  if (flags & CKF_USER_PIN_COUNT_LOW) return 'wrong';
  return 'ready';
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

export function stateAfterRefusal(message: string): PinState {
  return refusals.find(([code]) => message.includes(code))?.[1] ?? 'ready';
}
