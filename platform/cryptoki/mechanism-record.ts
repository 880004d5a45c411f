import { MechanismEnum } from './constants';
import type { MechanismParameter, MechanismRecord } from './types';

/** A parameter object that knows the structure it stands for. */
export interface MechanismParams {
  toCKI(): MechanismParameter;
}

/** A mechanism by number or by name in any letter case, alone or with its parameter. */
export type MechanismType =
  string | number | { name: string | number; params?: MechanismParams | Uint8Array | null };

export function toMechanismRecord(algorithm: MechanismType): MechanismRecord {
  const { name, params } = typeof algorithm === 'object' ? algorithm : { name: algorithm, params: undefined };
  const mechanism = typeof name === 'number' ? name : mechanismNumber(name);
  const parameter = params && 'toCKI' in params ? params.toCKI() : (params ?? undefined);
  return { mechanism, parameter };
}

function mechanismNumber(name: string): number {
  const number = MechanismEnum[name.toUpperCase() as keyof typeof MechanismEnum];
  // The enumeration also answers numbers, as "1", with names.
  if (typeof number !== 'number') throw new TypeError(`Unknown mechanism name '${name}'`);
  return number;
}
