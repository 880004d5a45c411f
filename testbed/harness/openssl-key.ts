import { execFileSync } from 'node:child_process';

/** The public half (SubjectPublicKeyInfo) of a PKCS#8 key, after openssl has checked the key. */
export function checkedPublicKey(pkcs8: string): Buffer {
  const input = Buffer.from(pkcs8, 'base64');
  const check = ['pkey', '-inform', 'DER', '-check', '-noout'];
  const verdict = execFileSync('openssl', check, { input, encoding: 'utf8' });
  if (!verdict.includes('Key is valid')) throw new Error(verdict);
  return execFileSync('openssl', ['pkey', '-inform', 'DER', '-pubout', '-outform', 'DER'], { input });
}
