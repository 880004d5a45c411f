/*
 * Searches the token for a certificate by its stored bytes and collects what belongs to it there.
 * The search goes through the live cryptoki session, and each hit is read back under its own
 * CKA_ID. The keys are then looked up for the first hit, or for the caller's certificate when
 * there is none.
 */
import { CKC, ObjectClass } from '../../../platform/cryptoki/constants';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Misc } from '../../core/misc';
import type { Crypto } from '../../pkcs11/crypto';
import { CryptoCertificate } from '../../pkcs11/crypto-certificate';
import type { Key } from '../../pkcs11/keys/key';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { readCertificate } from './read-certificate';

/** Asked of the card itself: other programs write there too. */

/** What a token holds of a certificate and its keys. */
export interface Holding {
  certificates: Certificate[];
  privateKey?: Key;
  publicKey?: Key;
}

export function findCertificates({ session }: Crypto, { pem }: Pick<Certificate, 'pem'>): TokenObject[] {
  const value = Misc.base64ToUint8Array(pem);
  return [...session.find({ class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: true, value })];
}

export async function findOnCard(
  token: BaseToken,
  crypto: Crypto,
  certificate: Certificate,
): Promise<Holding> {
  const certificates = findCertificates(crypto, certificate).map((object, index) =>
    readCertificate(token, crypto, CryptoCertificate.getID(object), index),
  );
  const keymap = await crypto.keyStorage.keymap();
  // Both key lookups share this map and one keymap, so the key list is fetched once per call.
  const memo = new Map<string, Uint8Array>();
  const find = (type: 'private' | 'public') =>
    token.findKeyByCertEx(type, certificates[0] ?? certificate, keymap, memo);
  return { certificates, privateKey: await find('private'), publicKey: await find('public') };
}
