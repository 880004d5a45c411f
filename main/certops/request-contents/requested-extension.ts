import type { BaseBlock } from 'asn1js';
import type { ExtensionValue, ProfileExtension } from '../../../common/cert-profile';
import { toDer } from '../../pkcs11/keys/der';
import type { RequestedExtension } from '../../token/csr/cert-request-info';
import type { Sources } from './entry-values';

/** Makes the extension that an entry of a profile asks for; nothing when no value was there for it. */
export type ExtensionBuilder = (
  extension: ProfileExtension,
  sources: Sources,
) => RequestedExtension | undefined;

export function requestExtension(
  { oid, critical = false }: Pick<ProfileExtension, 'oid' | 'critical'>,
  content: BaseBlock,
): RequestedExtension {
  return { oid, critical, value: Buffer.from(toDer(content)).toString('base64') };
}

/** The values of an extension in which an entry without a source brings its own value. */
export function withFixedSource({ value }: ProfileExtension): ExtensionValue[] {
  return (value ?? []).map((entry) => ({ ...entry, source: entry.source ?? 'FIXED_VALUE' }));
}
