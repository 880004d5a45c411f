import * as pkijs from 'pkijs';
import type { ExportResult } from '../../../common/token-results';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { removeHeader, toPem } from '../../pki/pem';
import { PKCS7 } from '../../pki/pkcs7';
import { P12_ENC_ALGO_DEFAULT, PKCS12 } from '../../pki/pkcs12';
import type { GlckItems } from '../../pki/recognise';
import type { BaseToken } from '../base-token';
import { readPrivateKey } from './read-private-key';

const log = Logger.getLogger('BaseToken');

/** Gives the base64 of the container. */
export type GlckWriter = (items: GlckItems, password: string, encAlgo: string) => Promise<string>;

let writeGlck: GlckWriter | undefined;

/** The containers come later than the tokens, so their writer is handed in at start. */
export function setGlckWriter(writer: GlckWriter): void {
  writeGlck = writer;
}

/**
 * A file of the certificate, then the CA certificates of the same token with the serial numbers `importCA`.
 * PKCS12 and GLCK hold the private key too, as far as the login that there is lets it be read.
 */
export async function exportCert(
  token: BaseToken,
  format: string,
  datab64: string,
  passwd: string,
  importCA: string[] = [],
  encAlgo: string = P12_ENC_ALGO_DEFAULT,
): Promise<ExportResult> {
  const start = performance.now();
  const shown = { format, passwd: Misc.toMaskedString(passwd), importCA, encAlgo };
  log.info(`exportCert():${JSON.stringify(shown)}`);
  const result: ExportResult = { success: false, error: '', exported: '' };
  await token.withLock(async () => {
    try {
      const der = Misc.base64ToUint8Array(removeHeader(datab64));
      const cert = Certificate.convert(pkijs.Certificate.fromBER(der));
      const certs = [Misc.arrayBufferToBase64(der), ...(await findCaCerts(token, importCA))];
      result.exported = (await writeFile(token, format, cert, certs, passwd, encAlgo)) ?? '';
      result.success = result.exported !== '';
      if (!result.success) result.error = t('error.export-failed');
    } catch (error) {
      log.error(`exportCert():Caught Exception = ${error}`);
      result.error = isRefusal(error) ? t('error.export-priv-key-non-exportable') : Misc.getErrMsg(error);
    }
  });
  const elapsed = (performance.now() - start).toFixed(2);
  log.info(`exportCert():error = ${JSON.stringify(result.error)}, elapsed = ${elapsed} (ms)`);
  return result;
}

async function findCaCerts(token: BaseToken, serials: string[]): Promise<string[]> {
  const found: string[] = [];
  for (const serial of serials) {
    const cert = await token.findCertBySerial(serial);
    if (cert) found.push(cert.pem);
    else log.warn(`exportCert():Not Found CA(${serial})`);
  }
  return found;
}

/** The base64 of the file; nothing when it can't be made. */
async function writeFile(
  token: BaseToken,
  format: string,
  cert: Certificate,
  certs: string[],
  passwd: string,
  encAlgo: string,
): Promise<string | null | undefined> {
  switch (format) {
    case 'X509':
      return Buffer.from(certs.map(toPem).join('')).toString('base64');
    case 'PKCS7':
      return PKCS7.generate(certs);
    case 'PKCS12':
      return PKCS12.generate(await readPrivateKey(token, cert), passwd, certs, encAlgo);
    case 'GLCK': {
      if (cert.pqcParamSet) {
        log.error(`exportCert():GLCK export is not supported for PQC key type: ${cert.keyType}`);
        return undefined;
      }
      const privateKey = await readPrivateKey(token, cert);
      const [certificate, ...certificateChain] = certs;
      return writeGlck?.({ certificate, certificateChain, privateKey }, passwd, encAlgo);
    }
    default:
      return undefined;
  }
}

/** The token answers so when it keeps the key to itself, or when the user said no. */
function isRefusal(error: unknown): boolean {
  const refusals: number[] = [CKR.ATTRIBUTE_SENSITIVE, CKR.FUNCTION_FAILED];
  return error instanceof Pkcs11Error && refusals.includes(error.code);
}
