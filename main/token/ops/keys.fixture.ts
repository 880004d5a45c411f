import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { KeyTypeStr } from '../../../common/enums';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { loadToken, openModule, PIN, SO_PIN, softwareLibrary } from '../../../testbed/harness/tokens';
import { toDer } from '../../pkcs11/keys/der';
import type { BaseToken } from '../base-token';
import { tokenHooks } from '../token-hooks';
import { makeCertified } from './certificates.fixture';

export interface CertifiedKey {
  /** As `sign` and the others take it. */
  certId: string;
  /** Path of a PEM file. */
  publicKey: string;
  /** The DER of the SubjectPublicKeyInfo. */
  spki: Uint8Array<ArrayBuffer>;
  objects: { publicKey: TokenObject; privateKey: TokenObject };
}

/** A new key pair with its certificate on the token, which has listed it. The user is logged out again. */
export async function makeCertifiedKey(
  token: BaseToken,
  keyType: KeyTypeStr,
  keySize: string,
  keyId = 'c0ffee',
): Promise<CertifiedKey> {
  const { spki, ...objects } = await makeCertified(token, keyType, keySize, keyId);
  await token.logout();
  const certificates = await token.loadCertificates();
  const [certId] = [...certificates.keys()].filter((id) => id.endsWith(`-${keyId}`));
  const der = toDer(spki.toSchema());
  const base64 = Buffer.from(der).toString('base64');
  const publicKey = writeFile(`-----BEGIN PUBLIC KEY-----\n${base64}\n-----END PUBLIC KEY-----\n`);
  return { certId: certId!, publicKey, spki: der, objects };
}

export const SIGNATURE_SLOT_MESSAGE = 'Slot "Digital Signature" requires re-verification of the PIN.';

/** A PIV card that asks for the PIN before each use of the key with the CKA_ID 02. */
export async function makeYubiKey(description = 'Yubico YubiKey CCID'): Promise<BaseToken> {
  const token = { label: 'YubiKey PIV', serial: '12345678', soPin: SO_PIN, pin: PIN };
  const slots = [{ description, manufacturer: 'Yubico', token }];
  return loadToken(openModule(softwareLibrary({ slots, isPivCard: true, alwaysAuthenticate: ['02'] })), 0);
}

/** The line that each PIN window shows from now on, and the one that waits for the next. */
export function watchPinWindow(): { shown: string[]; next: string } {
  const window = { shown: [] as string[], next: '' };
  const { loginPinPad } = tokenHooks.pinPad;
  tokenHooks.pinPad = {
    loginPinPad(...request) {
      window.shown.push(window.next);
      return loginPinPad(...request);
    },
    setInfoMsg: (text) => {
      window.next = text;
    },
    clearInfoMsg: () => {
      window.next = '';
    },
  };
  return window;
}

export function writeFile(content: string | Uint8Array): string {
  const path = join(mkdtempSync(join(homedir(), 'file-')), 'content');
  writeFileSync(path, content);
  return path;
}

/** What openssl writes; throws when it refuses. */
export function openssl(...args: string[]): Buffer {
  return execFileSync('openssl', args, { stdio: 'pipe' });
}
