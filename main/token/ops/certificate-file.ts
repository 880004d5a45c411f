/*
 * Reads a base64 certificate file in one of four formats into a single shape, with CA certificates
 * apart from the others and a private key where the file gave one. readFile() picks the parser by
 * the format name, and readContainer() takes GLCK apart first. Both throw on bad input, and
 * processCaAndEeCerts() turns that into a failed result.
 */
import type { ParseResult } from '../../../common/certificate';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { glckContainers } from '../../pki/glck-containers';
import { PKCS7 } from '../../pki/pkcs7';
import { PKCS12 } from '../../pki/pkcs12';
import { readCertificates } from '../../pki/read-certificates';
import { X509 } from '../../pki/x509';
import { splitX509File } from '../../pki/x509-file';

const log = Logger.getLogger('BaseToken');

/** The contents of a certificate file, each list in the order of the file. */
export interface FileContents extends Result {
  eeCerts: Certificate[];
  caCerts: Certificate[];
  /** Base64 of the private key's PKCS#8 DER, empty when there is none. */
  pkcs8: string;
}

/** Takes base64 of the file. Never throws. */
export async function processCaAndEeCerts(
  format: string,
  datab64: string,
  pwd?: string,
): Promise<FileContents> {
  try {
    const { certs, pkcs8 = '' } = await readFile(format, datab64, pwd);
    // A parser may report success with an empty list. That counts as a failure here, even if a key
    // was found.
    if (certs.length === 0) throw new Error(`No certificate data found in given ${format}`);
    return {
      success: true,
      error: '',
      eeCerts: certs.filter(({ isCA }) => !isCA),
      caCerts: certs.filter(({ isCA }) => isCA),
      pkcs8,
    };
  } catch (error) {
    log.error(`processCaAndEeCerts():format = ${format}, error = ${error}`);
    // The lists are there on failure too, so a caller can walk through them without a check for
    // undefined.
    return { success: false, error: Misc.getErrMsg(error), eeCerts: [], caCerts: [], pkcs8: '' };
  }
}

type Contents = Pick<ParseResult<Certificate>, 'certs' | 'pkcs8'>;

async function readFile(format: string, datab64: string, password: string | undefined): Promise<Contents> {
  // The parsers report failure in a field, while the code around them throws. This joins the two
  // ways.
  const parsed = (result: ParseResult<Certificate>) => {
    if (!result.success) throw new Error(t('error.failed-to-parse-cert', { format }));
    return result;
  };
  switch (format) {
    case 'X509':
      return parsed(await X509.parse(datab64));
    case 'PKCS7':
      return parsed(await PKCS7.parse(datab64));
    case 'PKCS12':
    case 'GLCK':
      // An empty password is refused like a missing one, before the file is parsed.
      if (!password) throw new Error(t('error.password-required', { format }));
      return format === 'GLCK'
        ? readContainer(datab64, password)
        : parsed(await PKCS12.parse(datab64, password));
    default:
      throw new Error(`Unsupported cert foramt ${format}`);
  }
}

async function readContainer(datab64: string, password: string): Promise<Contents> {
  const { certificate, certificateChain, privateKey } = await glckContainers.read(datab64, password);
  if (!certificate) throw new Error('No certificate data found in the given GLCK');
  // Stricter than PKCS12, where a missing key passes as an empty string.
  if (!privateKey) throw new Error('No private key data found in the given GLCK');
  // The container's own certificate goes in ahead of its chain. One entry may split into several
  // certificates, hence flatMap().
  const certs = await readCertificates([certificate, ...certificateChain].flatMap(splitX509File));
  return { certs, pkcs8: privateKey };
}
