import type { ExportResult } from '../../../common/token-results';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { decodeCertificate } from '../../pki/decode-certificate';
import { glckContainers } from '../../pki/glck-containers';
import { removeHeader, toPem } from '../../pki/pem';
import { PKCS7 } from '../../pki/pkcs7';
import { P12_ENC_ALGO_DEFAULT, PKCS12 } from '../../pki/pkcs12';
import type { BaseToken } from '../base-token';
import type { ExportRequest } from '../requests';
import { runLocked } from './locked-work';
import { readPrivateKey } from './read-private-key';

const log = Logger.getLogger('BaseToken');

/**
 * A file of the certificate, then those of `authorities`. PKCS12 and GLCK hold the private key too, as far as the login
 * that there is lets it be read.
 */
export async function exportCert(token: BaseToken, request: ExportRequest): Promise<ExportResult> {
  const { format, datab64, passwd, authorities = [], encAlgo = P12_ENC_ALGO_DEFAULT } = request;
  const shown = { format, passwd: Misc.toMaskedString(passwd), authorities: authorities.length, encAlgo };
  log.info(`exportCert():${JSON.stringify(shown)}`);
  const { value: exported = '', error } = await runLocked(token, 'exportCert', async () => {
    const der = Misc.base64ToUint8Array(removeHeader(datab64));
    const cert = Certificate.convert(decodeCertificate(der));
    const certs = [Misc.arrayBufferToBase64(der), ...authorities];
    const file = await writeFile(token, format, cert, certs, passwd, encAlgo);
    if (!file) throw new Error(t('error.export-failed'));
    return file;
  });
  return { success: exported !== '', error, exported };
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
      return PKCS12.generate(await takePrivateKey(token, cert), passwd, certs, encAlgo);
    case 'GLCK': {
      if (cert.pqcParamSet) {
        log.error(`exportCert():GLCK export is not supported for PQC key type: ${cert.keyType}`);
        return undefined;
      }
      const privateKey = await takePrivateKey(token, cert);
      const [certificate, ...certificateChain] = certs;
      return glckContainers.write({ certificate, certificateChain, privateKey }, passwd, encAlgo);
    }
    default:
      return undefined;
  }
}

/** The token's answers when it keeps a key to itself, or when the user said no. */
const REFUSALS: readonly number[] = [CKR.ATTRIBUTE_SENSITIVE, CKR.FUNCTION_FAILED];

async function takePrivateKey(token: BaseToken, cert: Certificate): Promise<string> {
  try {
    return await readPrivateKey(token, cert);
  } catch (error) {
    if (!(error instanceof Pkcs11Error) || !REFUSALS.includes(error.code)) throw error;
    log.error(`exportCert():${error}`);
    throw new Error(t('error.export-priv-key-non-exportable'));
  }
}
