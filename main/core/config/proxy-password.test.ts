import { execFileSync } from 'node:child_process';
import { beforeEach, expect, it, vi } from 'vitest';
import { PROXY_PASSWORD_PHRASE } from '../build-settings';
import { Misc } from '../misc';
import { decryptPassword, encryptPassword, encryptPasswordForApi } from './proxy-password';

const credentials = { userName: 'proxy-user', password: 'pässwörd, 16 bytes+' };

beforeEach(() => vi.stubEnv('USER', 'ann'));

function openssl(input: string | Buffer, ...args: string[]): Buffer {
  return execFileSync('openssl', args, { input });
}

/** Decrypts with nothing but openssl, from the text that keys the HMAC. */
function decryptOutside(hmacKey: string, encrypted: string): string {
  const keyText = openssl('', 'dgst', '-sha256', '-r', '-hmac', hmacKey).toString().slice(0, 64);
  const aesKey = openssl(keyText, 'dgst', '-sha256', '-r').toString().slice(0, 64);
  const bytes = Buffer.from(encrypted, 'base64');
  const iv = bytes.subarray(0, 16).toString('hex');
  return openssl(bytes.subarray(16), 'enc', '-d', '-aes-256-cbc', '-K', aesKey, '-iv', iv).toString();
}

it('stores a password so that openssl can read it with the documented key', () => {
  const encrypted = encryptPassword(credentials, 'UID-1');
  expect(encryptPassword(credentials, 'UID-1')).not.toBe(encrypted);
  const hmacKey = `UID-1${credentials.userName}ann${PROXY_PASSWORD_PHRASE}`;
  expect(decryptOutside(hmacKey, encrypted)).toBe(credentials.password);
});

it('hands it to a local client under its nonce and phrase alone', () => {
  const encrypted = encryptPasswordForApi(credentials, 'nonce', 'phrase');
  expect(decryptOutside('noncephrase', encrypted)).toBe(credentials.password);
});

it('reads what the first version stored, in either alphabet', () => {
  const password = 'Q226L3G/bcpdQ8XbiZJ7OTLFWQHIiZg8Qtc/WG+g15U=';
  const stored = { userName: 'proxy-user', password };
  expect(decryptPassword(stored, 'UID-1')).toBe('first secret');
  const urlSafe = Misc.arrayBufferToSafeBase64(Buffer.from(password, 'base64'));
  expect(decryptPassword({ ...stored, password: urlSafe }, 'UID-1')).toBe('first secret');
});

it.each([
  { name: 'another computer', uid: 'UID-2', change: {} },
  { name: 'another proxy user', uid: 'UID-1', change: { userName: 'other' } },
  { name: 'a damaged text', uid: 'UID-1', change: { password: 'AAAA' } },
  { name: 'no base64', uid: 'UID-1', change: { password: '!' } },
])('refuses to decrypt with $name', ({ uid, change }) => {
  const stored = { userName: 'proxy-user', password: encryptPassword(credentials, 'UID-1') };
  expect(() => decryptPassword({ ...stored, ...change }, uid)).toThrow(/^Decryption failed: ./);
});

it('stores no password without a user name', () => {
  expect(encryptPassword({ ...credentials, userName: '' }, 'UID-1')).toBe('');
});
