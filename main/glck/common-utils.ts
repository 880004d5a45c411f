import { randomInt } from 'node:crypto';

const PASSWORD_ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_+';

/** Every ordering of the list: n! of them. */
export function getPerms<T>(list: readonly T[]): T[][] {
  if (list.length === 0) return [[]];
  return list.flatMap((first, i) => getPerms(list.toSpliced(i, 1)).map((others) => [first, ...others]));
}

/** In place, each order equally likely. */
export function shuffle<T>(list: T[]): T[] {
  for (let i = list.length - 1; i > 0; i--) {
    const j = randomInt(i + 1);
    [list[i], list[j]] = [list[j]!, list[i]!];
  }
  return list;
}

export function randomPassword(length: number): string {
  return Array.from({ length }, () => PASSWORD_ALPHABET[randomInt(PASSWORD_ALPHABET.length)]).join('');
}

/** One of the upper half: the lower one only costs a searcher time. */
export function drawFromUpperHalf<T>(list: readonly T[]): T {
  return list[randomInt(list.length / 2, list.length)]!;
}
