import type { AttributeName } from '../../../platform/cryptoki/template';
import type { Key, KeyStorageEntry } from '../../pkcs11/keys/key';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';

/** One entry of the container's key storage. */
export interface KeyItem extends KeyStorageEntry {
  id: string;
}

/** Key object id to key, in the order of the token's listing. */
export type KeyMap = Map<string, KeyItem>;

/** Attribute values read so far in one pass, by the id of their key. */
export type AttributeMemo = Map<string, Uint8Array>;

export async function loadCertificates(_token: BaseToken): Promise<Map<string, Certificate>> {
  throw new Error('not built yet');
}

export async function loadKey(
  _token: BaseToken,
  _cert: Certificate,
  _logon: boolean,
  _keymap: KeyMap,
  _memo: AttributeMemo,
): Promise<void> {
  throw new Error('not built yet');
}

export async function findKeyByCert(
  _token: BaseToken,
  _type: 'private' | 'public',
  _cert: Certificate,
): Promise<Key | undefined> {
  throw new Error('not built yet');
}

export async function findKeyByCertEx(
  _token: BaseToken,
  _type: 'private' | 'public',
  _cert: Certificate,
  _keymap: KeyMap,
  _memo: AttributeMemo,
): Promise<Key | undefined> {
  throw new Error('not built yet');
}

export async function getAttributeFromItem(
  _item: KeyItem,
  _name: AttributeName,
  _memo: AttributeMemo,
): Promise<Uint8Array | undefined> {
  throw new Error('not built yet');
}

export async function findCertBySerial(_token: BaseToken, _serial: string): Promise<Certificate | undefined> {
  throw new Error('not built yet');
}

export async function findCertByThumbprint(
  _token: BaseToken,
  _thumbprintSha256: string,
): Promise<Certificate | undefined> {
  throw new Error('not built yet');
}

export async function getCertAttributes(
  _token: BaseToken,
  _cert: Certificate,
): Promise<Record<string, string> | undefined> {
  throw new Error('not built yet');
}
