import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { Certificate } from './certificate';
import { extractCertificates, extractSignerCert, verifySignerInfo } from './cms-signer';
import { openMessage, parseSignedData } from './cms-structures';

/** Time stamps of signatures (RFC 3161, appendix A). */

const logger = Logger.getLogger('CMS');

const ID_SIGNATURE_TIME_STAMP = '1.2.840.113549.1.9.16.2.14';
const ID_TST_INFO = '1.2.840.113549.1.9.16.1.4';

export interface TimestampInfo {
  timestamp: Date;
  /** The certificate of the time-stamping authority. Its chain isn't checked here. */
  signerCert: Certificate;
  certs: Certificate[];
}

/** The verified time stamp of a signature; nothing when there is none or when it is worth nothing. */
export async function extractTimestampInfo(signerInfo: pkijs.SignerInfo): Promise<TimestampInfo | undefined> {
  const attribute = signerInfo.unsignedAttrs?.attributes.find(({ type }) => type === ID_SIGNATURE_TIME_STAMP);
  if (!attribute) {
    logger.warn('extractTimestampInfo(): No timestamp found');
    return undefined;
  }
  try {
    return await readToken(attribute.values[0], signerInfo.signature.getValue());
  } catch (error) {
    logger.error(`extractTimestampInfo():Caught Exception:${Misc.getErrMsg(error)}`);
    return undefined;
  }
}

async function readToken(token: unknown, signature: ArrayBuffer): Promise<TimestampInfo> {
  if (!(token instanceof asn1js.Sequence)) {
    throw new Error('Invalid CMS: Failed to parse TimeStampToken ASN.1 data');
  }
  const signedData = parseSignedData(openMessage(new Uint8Array(token.valueBeforeDecodeView)));
  const [signerInfo] = signedData.signerInfos;
  const certs = extractCertificates(signedData);
  const signerCert = signerInfo && extractSignerCert(signerInfo, certs);
  if (!signerCert) throw new Error('Invalid CMS: TSA signer cert not found in timestamped data');

  // The toolkit compares the stamped signature only when the content says that it is a time stamp.
  const { eContentType, eContent } = signedData.encapContentInfo;
  if (eContentType !== ID_TST_INFO) throw new Error('Invalid CMS: The timestamp token holds no TSTInfo');
  if (!eContent) throw new Error('Invalid CMS: TimeStamp signedData.encapContentInfo.eContent not found');
  if (!(await verifySignerInfo(signedData, signerInfo, signerCert, signature))) {
    throw new Error('CMS timestamp signature verification failed');
  }
  // RFC 3161 demands the purpose. Without it anybody with a certificate could date a signature back.
  if (!signerCert.getExtendedKeyUsage().split(',').includes('id-kp-timeStamping')) {
    throw new Error(`The certificate of ${signerCert.getSubjectStr()} is not for time stamping`);
  }
  return { timestamp: pkijs.TSTInfo.fromBER(eContent.getValue()).genTime, signerCert, certs };
}
