import { KeyTypeStr } from '../../../../common/enums';
import type { TokenDto } from '../../../foundation/records/token-dto';
import type { DropdownSelectItem } from '../../../foundation/widgets';

interface KeySize {
  value: string;
  /** The same unless said otherwise. */
  label?: string;
  /** As the token counts it: bits, or the bytes of a post-quantum public key. */
  size: number;
}

const SLH_DSA_LEVELS = [
  { level: 128, size: 32 },
  { level: 192, size: 48 },
  { level: 256, size: 64 },
];

/** What is offered for each kind of key. */
const KEY_SIZES: Record<KeyTypeStr, KeySize[]> = {
  [KeyTypeStr.RSA]: [2048, 3072, 4096].map((size) => ({ value: String(size), size })),
  [KeyTypeStr.ECDSA]: [256, 384, 521].map((size) => ({ value: String(size), label: `P-${size}`, size })),
  [KeyTypeStr.ML_DSA]: [
    { value: 'ML-DSA-44', size: 1312 },
    { value: 'ML-DSA-65', size: 1952 },
    { value: 'ML-DSA-87', size: 2592 },
  ],
  [KeyTypeStr.SLH_DSA]: ['SHA2', 'SHAKE'].flatMap((hash) =>
    SLH_DSA_LEVELS.flatMap(({ level, size }) =>
      ['s', 'f'].map((speed) => ({ value: `SLH-DSA-${hash}-${level}${speed}`, size })),
    ),
  ),
  [KeyTypeStr.DSA]: [],
  [KeyTypeStr.UNKNOWN]: [],
};

/** The kinds of key pair that the token can generate. */
export function keyTypesOf(token: TokenDto): DropdownSelectItem<KeyTypeStr>[] {
  return Object.values(KeyTypeStr)
    .filter((type) => token.getAvailableKeyTypeInfo(type))
    .map((type) => ({ id: type, label: type, value: type }));
}

/** The sizes, curves or parameter sets that the token can generate for this kind of key. */
export function keySizesOf(token: TokenDto, keyType: KeyTypeStr): DropdownSelectItem<string>[] {
  const limits = token.getAvailableKeyTypeInfo(keyType);
  if (!limits) return [];
  // The smallest RSA and EC keys of a token lie below all that are offered.
  const min = keyType === KeyTypeStr.RSA || keyType === KeyTypeStr.ECDSA ? 0 : limits.minKeySize;
  return KEY_SIZES[keyType]
    .filter(({ size }) => min <= size && size <= limits.maxKeySize)
    .map(({ value, label = value }) => ({ id: value, label, value }));
}
