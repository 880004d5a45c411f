import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { Certificate } from './certificate';
import * as chain from './cms-chain';
import { parseEnvelopedData } from './cms-enveloped';
import { extractCertificates, extractSignerCert, verifySignerInfo } from './cms-signer';
import { fileToDer, openMessage, parseSignedData } from './cms-structures';
import { extractTimestampInfo } from './cms-timestamp';
import { removeHeader } from './pem';
import { extractCmsFromPs1 } from './script-signature';

const logger = Logger.getLogger('CMS');

/** Each signer can cost several commands of the operating system, and real messages have one or two. */
const MAX_SIGNERS = 10;

interface VerificationResult {
  success: boolean;
  error: string;
  /** The signed text; empty on failure. */
  content: string;
  /** Why nobody could judge the signature, which may be good. */
  hindrance?: chain.ChainFileError;
}

/** Signed and enveloped CMS messages. `verify` decides which scripts the program runs. */
export class CMS {
  static readonly verifyCaChain = chain.verifyCaChain;
  static readonly verifySignerCaChain = chain.verifySignerCaChain;
  static readonly verifyTsaCaChain = chain.verifyTsaCaChain;
  static readonly verifyCaChainWin = chain.verifyCaChainWin;
  static readonly verifyCaChainMac = chain.verifyCaChainMac;
  static readonly verifyCaChainLinux = chain.verifyCaChainLinux;
  static readonly extractCertificates = extractCertificates;
  static readonly extractSignerCert = extractSignerCert;
  static readonly extractTimestampInfo = extractTimestampInfo;
  static readonly extractCmsFromPs1 = extractCmsFromPs1;
  static readonly parseEnvelopedData = parseEnvelopedData;

  /**
   * The text that somebody signed whom the operating system trusts. Takes the base64 of a DER or PEM file, or
   * the PEM text itself. Never throws.
   */
  static async verify(cms: string, verifyChain = true): Promise<VerificationResult> {
    try {
      const message = openMessage(fileToDer(cms, /----BEGIN (CMS|PKCS7)-----/, removeArmour));
      const { contentType } = message.contentInfo;
      if (contentType !== pkijs.ContentInfo.SIGNED_DATA) {
        throw new Error(`Undefined contentType=${contentType}, expectation is SignedData`);
      }
      const signedData = parseSignedData(message);
      if (signedData.signerInfos.length === 0) {
        throw new Error('Invalid CMS: No signerInfos found in signedData');
      }
      const certificates = extractCertificates(signedData);
      const authorities = certificates.filter(({ isCA }) => isCA).length;
      logger.debug(`verify(): ${authorities} CA and ${certificates.length - authorities} other certificates`);
      await verifyAnySigner(signedData, certificates, verifyChain);
      return { success: true, error: '', content: CMS.extractSignedContent(signedData) };
    } catch (error) {
      const text = Misc.getErrMsg(error);
      logger.error(`verify():Caught Exception:${text}`);
      const hindrance = error instanceof chain.ChainFileError ? error : undefined;
      return { success: false, error: text, content: '', ...(hindrance && { hindrance }) };
    }
  }

  /** Fails unless the signature of this signer is true. Says nothing about trust in the signer. */
  static async verifySignature(signedData: pkijs.SignedData, index: number): Promise<void> {
    const signerInfo = signedData.signerInfos[index];
    const signer = signerInfo && extractSignerCert(signerInfo, extractCertificates(signedData));
    if (!signer || !(await verifySignerInfo(signedData, signerInfo, signer))) {
      throw new Error('CMS signature verification failed');
    }
  }

  static extractSignedContent({ encapContentInfo }: pkijs.SignedData): string {
    if (!encapContentInfo) throw new Error('CMS signedData.encapContentInfo not found');
    // The same octets that the signature covers, also when they come in pieces.
    const { eContent } = encapContentInfo;
    if (!(eContent instanceof asn1js.OctetString)) {
      throw new Error('CMS signedData.encapContentInfo.eContent not found');
    }
    return Buffer.from(eContent.getValue()).toString('utf8');
  }

  static parseCms(der: Uint8Array<ArrayBuffer>): pkijs.SignedData {
    return parseSignedData(openMessage(der));
  }

  /**
   * Whom the signature block of a PowerShell script names, given the base64 of its file. Verifies nothing: for
   * scripts whose signature the operating system has checked.
   */
  static async getSignerCertificate(datab64: string): Promise<Certificate | null> {
    try {
      const der = extractCmsFromPs1(datab64);
      if (!der) return null;
      const signedData = CMS.parseCms(der);
      const [signerInfo] = signedData.signerInfos;
      if (!signerInfo) {
        logger.error('getSignerCertificate(): No signerInfos found in SignedData');
        return null;
      }
      return extractSignerCert(signerInfo, extractCertificates(signedData)) ?? null;
    } catch (error) {
      logger.error(`getSignerCertificate():Caught Exception:${Misc.getErrMsg(error)}`);
      return null;
    }
  }
}

/** Fails unless one signer passes every check. */
async function verifyAnySigner(
  signedData: pkijs.SignedData,
  certificates: readonly Certificate[],
  verifyChain: boolean,
): Promise<void> {
  for (const [index, signerInfo] of signedData.signerInfos.slice(0, MAX_SIGNERS).entries()) {
    try {
      const signer = extractSignerCert(signerInfo, certificates);
      if (!signer) continue;
      if (!(await verifySignerInfo(signedData, signerInfo, signer))) {
        throw new Error('CMS signature verification failed');
      }
      if (verifyChain) {
        await chain.verifyCaChain(signer, certificates, await extractTimestampInfo(signerInfo));
      }
      return;
    } catch (error) {
      if (error instanceof chain.ChainFileError) throw error;
      logger.error(`verify():Signer#${index}: Verification failed: ${Misc.getErrMsg(error)}`);
    }
  }
  throw new Error('CMS signature verification failed');
}

function removeArmour(text: string): string {
  return removeHeader(text.replace('-----BEGIN CMS-----', '').replace('-----END CMS-----', ''));
}
