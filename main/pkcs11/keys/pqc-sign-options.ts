/*
 * Checks the untyped options of a request before they reach the post-quantum mechanisms. The
 * parser settles the hedge variant, hands the context to its helper for decoding, and throws at
 * the first value that doesn't fit.
 */
import { isRecord } from '../../../common/is-record';
import { CKH } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { BASE64_RE, MAX_PQC_CONTEXT_LEN } from '../params';

const logger = Logger.getLogger('PqcSignOptions');

export interface PqcSignOptions {
  hashAlgo?: string;
  hedgeVariant: CKH;
  context?: Uint8Array;
}

/** Reads `hedgeVariant`, `contextb64` and `hashAlgo` of a sign or verify request. */
export function parsePqcSignOptions(options: unknown): PqcSignOptions {
  const given = isRecord(options) ? options : {};
  // `??` replaces null and undefined alone, so a hedge variant of 0 is kept.
  const hedgeVariant = given.hedgeVariant ?? CKH.HEDGE_REQUIRED;
  // The names of an enum are keys of it too, so `in` alone would let the text "HEDGE_REQUIRED"
  // through.
  if (typeof hedgeVariant !== 'number' || !(hedgeVariant in CKH)) {
    throw new Error(`Invalid hedgeVariant=${hedgeVariant}`);
  }
  const context = parseContext(given.contextb64);
  logger.silly(`parsePqcSignOptions():hedgeVariant=${hedgeVariant} contextLength=${context?.length ?? 0}`);
  const hashAlgo = given.hashAlgo ?? undefined;
  if (hashAlgo !== undefined && typeof hashAlgo !== 'string') throw new Error(`Invalid hashAlgo=${hashAlgo}`);
  return { hashAlgo, hedgeVariant, ...(context && { context }) };
}

function parseContext(base64: unknown): Uint8Array | undefined {
  if (base64 === undefined || base64 === '') return undefined;
  // Buffer.from drops characters outside the alphabet without an error, so the text must be
  // checked before decoding.
  if (typeof base64 !== 'string' || base64.length % 4 !== 0 || !BASE64_RE.test(base64)) {
    throw new Error('Invalid contextb64: not a base64 string');
  }
  const context = new Uint8Array(Buffer.from(base64, 'base64'));
  if (context.length > MAX_PQC_CONTEXT_LEN) {
    throw new Error(`Context string too long: ${context.length} > ${MAX_PQC_CONTEXT_LEN} bytes`);
  }
  return context;
}
