import type { CertificateFileFormat } from '../../common/certificate';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { Certificate } from './certificate';
import { glckContainers } from './glck-containers';
import { PKCS7 } from './pkcs7';
import { type KeyFileResult, PKCS12 } from './pkcs12';
import { X509 } from './x509';
import { readX509File } from './x509-file';

const logger = Logger.getLogger('PKIUtils');

/** Reads a certificate or key file of any known format, given as base64 of its bytes. Never throws. */
export async function parse(datab64: string, password?: string): Promise<KeyFileResult> {
  logger.silly(`parse():ENTER password=${Misc.toMaskedString(password)}`);
  const result = await recognise(datab64, password);
  logger.silly(`parse():LEAVE ${Misc.maskJson(result, 'pkcs8')}`);
  return result;
}

async function recognise(datab64: string, password: string | undefined): Promise<KeyFileResult> {
  if (!datab64) return failure('Bad Argument: Input is null');
  const x509 = X509.parse(datab64);
  if (x509.success) return success('X509', x509.certs);
  const pkcs7 = PKCS7.parse(datab64);
  if (pkcs7.success) return success('PKCS7', pkcs7.certs);
  if (!password) return failure('Password not provided for PKCS12/GLCK or Unknown Format');

  const pkcs12 = await PKCS12.parse(datab64, password);
  if (pkcs12.success) return success('PKCS12', pkcs12.certs, pkcs12.pkcs8);
  // The type is known when only the password was wrong.
  if (pkcs12.type) return { ...failure(pkcs12.error), type: pkcs12.type };
  try {
    const glck = await glckContainers.read(datab64, password);
    if (glck.certificate && glck.privateKey) {
      logger.debug(`parse(): Got a certificate chain of ${glck.certificateChain.length} ca certificates.`);
      const certs = [glck.certificate, ...glck.certificateChain]
        .flatMap(readX509File)
        .map(Certificate.convert);
      return success('GLCK', certs, glck.privateKey);
    }
  } catch (error) {
    logger.warn(`parse():Caught Exception= ${Misc.getErrMsg(error)}`);
    return failure(Misc.getErrMsg(error));
  }
  return failure(pkcs12.error || 'Unknown Format');
}

function success(type: CertificateFileFormat, certs: Certificate[], pkcs8 = ''): KeyFileResult {
  return { success: true, error: '', type, certs, pkcs8 };
}

function failure(error: string): KeyFileResult {
  return { success: false, error, type: '', certs: [], pkcs8: '' };
}
