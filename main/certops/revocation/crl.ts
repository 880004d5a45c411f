/*
 * Takes a revocation list apart, checks who signed it and looks a serial number up in it. parseCrl
 * walks the outer DER elements itself and leaves the entries as raw bytes, which findRevocation
 * goes through only on demand. findRevocation doesn't check the signature, so callers have to run
 * isSignedByIssuer on the parsed list first.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { RevocationResult } from '../../../common/revocation';
import { startSlices } from '../../core/slices';
import { toHex } from '../../pkcs11/keys/der';
import { derElements } from '../../pki/der-elements';
import { isSignedWith } from './authorities';
import type { Validity } from './freshness';
import { revoked } from './verdicts';

const SEQUENCE = 0x30;
/**
 * The tags of UTCTime and GeneralizedTime, the two types that toDate accepts.
 */
const TIMES = [0x17, 0x18];
const EXTENSIONS = 0xa0;

/** A certificate revocation list of RFC 5280, section 5. */
export interface Crl extends Validity {
  der: Uint8Array<ArrayBuffer>;
  issuer: pkijs.RelativeDistinguishedNames;
  /** The list's own entries, in DER. */
  revokedCertificates: Uint8Array<ArrayBuffer>;
  extensions: pkijs.Extension[];
  /**
   * The signed part with its header, exactly as received: the signature covers these bytes, and
   * encoding the fields anew might yield others.
   */
  signed: Uint8Array<ArrayBuffer>;
  signatureAlgorithm: pkijs.AlgorithmIdentifier;
  signature: asn1js.BitString;
}

/** Reads all but the entries: the toolkit gives up after a thousand of them. */
export function parseCrl(der: Uint8Array<ArrayBuffer>): Crl {
  const [list, ...more] = derElements(der);
  // Bytes behind the list leave all three parts undefined, so the input is refused just like one
  // that is cut short.
  const [signed, algorithm, signature] = list && more.length === 0 ? derElements(list.content) : [];
  if (!signed || !algorithm || !signature) throw new Error('The bytes are no CRL');
  const fields = [...derElements(signed.content)];
  // The version at the start is optional, so positions are counted from the first time. With a
  // version, the fields are version, algorithm, issuer, thisUpdate, nextUpdate: the first time is
  // at 3, the issuer at 2, and the rest starts at 5. Without one, each moves down by one.
  const firstTime = fields.findIndex(({ tag }) => TIMES.includes(tag));
  const [thisUpdate, nextUpdate] = fields
    .filter(({ tag }) => TIMES.includes(tag))
    .map(({ der }) => toDate(der));
  const issuer = fields[firstTime - 1];
  if (!thisUpdate || !issuer) throw new Error('The bytes are no CRL');
  // The algorithm and the issuer are sequences too. Cutting them off makes the first sequence
  // found below the list of entries.
  const behind = fields.slice(firstTime + (nextUpdate ? 2 : 1));
  const extensions = behind.find(({ tag }) => tag === EXTENSIONS);
  return {
    der,
    issuer: pkijs.RelativeDistinguishedNames.fromBER(issuer.der),
    thisUpdate,
    ...(nextUpdate && { nextUpdate }),
    revokedCertificates: behind.find(({ tag }) => tag === SEQUENCE)?.content ?? new Uint8Array(),
    extensions: extensions ? pkijs.Extensions.fromBER(extensions.content).extensions : [],
    signed: signed.der,
    signatureAlgorithm: pkijs.AlgorithmIdentifier.fromBER(algorithm.der),
    signature: asn1js.fromBER(signature.der).result as asn1js.BitString,
  };
}

function toDate(der: Uint8Array<ArrayBuffer>): Date {
  const { result } = asn1js.fromBER(der);
  if (result instanceof asn1js.UTCTime || result instanceof asn1js.GeneralizedTime) return result.toDate();
  throw new Error('The bytes are no time');
}

/**
 * The name is compared first, so a list issued under another name is refused without the work of
 * checking its signature.
 */
export function isSignedByIssuer(crl: Crl, issuer: pkijs.Certificate): boolean {
  return (
    crl.issuer.isEqual(issuer.subject) &&
    isSignedWith(issuer, crl.signed, crl.signature, crl.signatureAlgorithm)
  );
}

/** @param serial the content bytes of the serial number in lower-case hex */
export async function findRevocation(crl: Crl, serial: string): Promise<RevocationResult | undefined> {
  // Most lists don't name it, and a large one takes long to walk through.
  if (!Buffer.from(crl.revokedCertificates).includes(serial, 0, 'hex')) return undefined;
  const pause = startSlices();
  for (const { der, content } of derElements(crl.revokedCertificates)) {
    await pause();
    const [serialNumber] = derElements(content);
    // The byte search above may also hit a date or part of a longer number: "0a1b" occurs in
    // "0a1b2c". Only the comparison of the whole serial number counts.
    if (!serialNumber || toHex(serialNumber.content) !== serial) continue;
    // Only the matching entry is parsed in full, which spares the work for all those passed over.
    const { revocationDate, crlEntryExtensions } = pkijs.RevokedCertificate.fromBER(der);
    const reason = crlEntryExtensions?.extensions.find(({ extnID }) => extnID === pkijs.id_CRLReason);
    return revoked('CRL', revocationDate.value, reason?.parsedValue);
  }
  return undefined;
}
