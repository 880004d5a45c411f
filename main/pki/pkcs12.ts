import type { PFX } from 'pkijs';
import type { ParseResult } from '../../common/certificate';
import { fewAtATime } from '../core/few-at-a-time';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { t } from '../locales';
import { Certificate } from './certificate';
import { UnknownProtectionError } from './pbe-engine';
import type { PasswordEncoding } from './pbe-functions';
import { decodePkcs12, readPkcs12, WrongPasswordError } from './pkcs12-reader';
import { CERTIFICATE_BAG, KEY_BAG, SHROUDED_KEY_BAG } from './pkcs12-structures';
import { isPkcs12Profile, type Pkcs12Profile, writePkcs12 } from './pkcs12-writer';

const logger = Logger.getLogger('PKCS12');

export const P12_ENC_ALGO_DEFAULT: Pkcs12Profile = 'AES-256-CBC';

/** Each can take a thread for seconds, and there are four for files and addresses too. */
const inTurn = fewAtATime(2);

const WRONG_PASSWORD = 'Failed to parse due to invalid password';

export type KeyFileResult = ParseResult<Certificate> & { pkcs8: string };

/** Password-protected files of one private key with its certificates (".p12"). */
export class PKCS12 {
  static readonly KEY_BAGID = KEY_BAG;
  static readonly PKCS8KEY_BAGID = SHROUDED_KEY_BAG;
  static readonly CRT_BAGID = CERTIFICATE_BAG;

  /**
   * The base64 of a new file, or null when it can't be made. `pkcs8b64` and `certs` are base64 of DER; the
   * key's own certificate comes first. Other programs expect the password as "utf8"; a GLCK container has one
   * byte for each character, "latin1".
   */
  static async generate(
    pkcs8b64: string,
    pswd: string,
    certs: readonly string[],
    encAlgo: string = P12_ENC_ALGO_DEFAULT,
    passwordEncoding: PasswordEncoding = 'utf8',
  ): Promise<string | null> {
    logger.debug(`generate():ENTER certs=${certs.length} encAlgo=${encAlgo}`);
    try {
      if (!isPkcs12Profile(encAlgo)) throw new Error(`PKCS12.generate():Unsupported encAlgo: ${encAlgo}`);
      const key = Misc.base64ToUint8Array(pkcs8b64);
      const certificates = certs.map(Misc.base64ToUint8Array);
      const file = await writePkcs12(key, certificates, pswd, passwordEncoding, encAlgo);
      return Misc.arrayBufferToBase64(file);
    } catch (error) {
      logger.debug(`PKCS12.generate():Caught Exception: ${Misc.getErrMsg(error)}`);
      return null;
    }
  }

  /**
   * Reads all certificates and the last protected key. `type` is "PKCS12" when there was a certificate, or when such a
   * file can't be read; one with nothing but a key succeeds with an empty `type`.
   */
  static async parse(datab64: string, password: string): Promise<KeyFileResult> {
    let result: KeyFileResult;
    let type: KeyFileResult['type'] = '';
    try {
      const pfx = decodePkcs12(Misc.base64ToUint8Array(datab64));
      type = 'PKCS12';
      result = await inTurn(() => readWithPassword(pfx, password));
    } catch (error) {
      const text = describe(error);
      result = { success: false, error: text, type, certs: [], pkcs8: '' };
      logger.error(`parse():${text}`);
    }
    if (logger.isSillyEnabled()) logger.silly(`parse():LEAVE ${Misc.maskJson(result, 'pkcs8')}`);
    return result;
  }
}

async function readWithPassword(pfx: PFX, password: string): Promise<KeyFileResult> {
  try {
    return await readAll(pfx, password, 'utf8');
  } catch (error) {
    if (Buffer.byteLength(password) === password.length) throw error;
    // GLCK containers and files of earlier versions have one byte for each character.
    return readAll(pfx, password, 'latin1').catch((second) => {
      throw describe(error) === WRONG_PASSWORD ? second : error;
    });
  }
}

async function readAll(pfx: PFX, password: string, encoding: PasswordEncoding): Promise<KeyFileResult> {
  const result: KeyFileResult = { success: true, error: '', type: '', certs: [], pkcs8: '' };
  for await (const item of readPkcs12(pfx, password, encoding)) {
    if ('pkcs8' in item) result.pkcs8 = Misc.arrayBufferToBase64(item.pkcs8);
    else result.certs.push(Certificate.convert(item.certificate));
  }
  if (result.certs.length > 0) result.type = 'PKCS12';
  return result;
}

function describe(error: unknown): string {
  const { name, code } = error as Error & { code?: unknown };
  // Without a MAC only the padding tells a wrong password.
  if (error instanceof WrongPasswordError || code === 'ERR_OSSL_BAD_DECRYPT') return WRONG_PASSWORD;
  if (error instanceof UnknownProtectionError) return t('error.unknown-file-protection', { oid: error.oid });
  if (name === 'AsnError') return 'Failed to parse due to invalid format';
  return name === 'Error' ? Misc.getErrMsg(error) : `Failed to parse due to ${name}`;
}
