import type { CertificateFileFormat } from '../../common/certificate';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { startSlices } from '../core/slices';
import type { Certificate } from './certificate';
import { glckContainers } from './glck-containers';
import { PKCS7 } from './pkcs7';
import { type KeyFileResult, PKCS12 } from './pkcs12';
import { readCertificates } from './read-certificates';
import { X509 } from './x509';
import { splitX509File } from './x509-file';

const logger = Logger.getLogger('PKIUtils');

/** Reads a certificate or key file of any known format, given as base64 of its bytes. Never throws. */
export async function parse(datab64: string, password?: string): Promise<KeyFileResult> {
  logger.silly(`parse():ENTER password=${Misc.toMaskedString(password)}`);
  const result = await recognise(datab64, password);
  if (logger.isSillyEnabled()) logger.silly(`parse():LEAVE ${Misc.maskJson(result, 'pkcs8')}`);
  return result;
}

async function recognise(datab64: string, password: string | undefined): Promise<KeyFileResult> {
  if (!datab64) return failure('Bad Argument: Input is null');
  // Each reader goes through the whole file.
  const pause = startSlices();
  const x509 = await X509.parse(datab64);
  if (x509.success) return success('X509', x509.certs);
  await pause();
  const pkcs7 = await PKCS7.parse(datab64);
  if (pkcs7.success) return success('PKCS7', pkcs7.certs);
  if (!password) return failure('Password not provided for PKCS12/GLCK or Unknown Format');

  await pause();
  const pkcs12 = await PKCS12.parse(datab64, password);
  if (pkcs12.success) return success('PKCS12', pkcs12.certs, pkcs12.pkcs8);
  // It is such a file, and no GLCK container.
  if (pkcs12.type) return { ...failure(pkcs12.error), type: pkcs12.type };
  try {
    const glck = await glckContainers.read(datab64, password);
    if (glck.certificate && glck.privateKey) {
      logger.debug(`parse(): Got a certificate chain of ${glck.certificateChain.length} ca certificates.`);
      const ders = [glck.certificate, ...glck.certificateChain].flatMap(splitX509File);
      const certs = await readCertificates(ders);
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
