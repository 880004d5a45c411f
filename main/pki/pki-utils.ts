/*
 * Gathers functions from five neighbouring modules as static members of one class, so that callers
 * can reach them through a single import. It holds no logic or state of its own: a call through
 * the class runs the very function that its module exports, and a change in behaviour belongs in
 * that module. Importing the class loads all five modules, the file recognition included.
 */
import { isCA, isSelfSigned } from './certificate-traits';
import { bitStringToHex, getNonPrintableStrings, getSubjDnStr, isPrintableString } from './names';
import { csr2pem, decodePEM, fmt2pem, pemToDer, removeHeader, toPem } from './pem';
import { parse } from './recognise';
import {
  getDigestAlgoByOid,
  getHashCkm,
  getSignAlgoByDigestForRSA,
  getSignatureAlgoByOid,
  getSignatureAlgoOidByName,
  getSignatureAlgoType,
  getSignMechanismByName,
} from './signature-algorithms';

/** The helpers of this folder under one name. Who needs a few of them imports the functions themselves. */
export class PKIUtils {
  /**
   * The fields take their references once, when the class is evaluated. Replacing one later leaves
   * modules that import the function directly unaffected.
   */
  static readonly decodePEM = decodePEM;
  static readonly removeHeader = removeHeader;
  static readonly fmt2pem = fmt2pem;
  static readonly toPem = toPem;
  static readonly csr2pem = csr2pem;
  static readonly pemToDer = pemToDer;

  static readonly parse = parse;

  static readonly isCA = isCA;
  static readonly isSelfSigned = isSelfSigned;
  static readonly getSubjDnStr = getSubjDnStr;
  static readonly isPrintableString = isPrintableString;
  static readonly getNonPrintableStrings = getNonPrintableStrings;
  static readonly bitStringToHex = bitStringToHex;

  static readonly getSignMechanismByName = getSignMechanismByName;
  static readonly getHashCkm = getHashCkm;
  static readonly getSignatureAlgoByOid = getSignatureAlgoByOid;
  static readonly getDigestAlgoByOid = getDigestAlgoByOid;
  static readonly getSignAlgoByDigestForRSA = getSignAlgoByDigestForRSA;
  static readonly getSignatureAlgoOidByName = getSignatureAlgoOidByName;
  static readonly getSignatureAlgoType = getSignatureAlgoType;
}
