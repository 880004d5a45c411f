import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Misc } from '../core/misc';
import { type GeneralName, GeneralNameType, toGeneralName } from './general-name';

/**
 * The extensions with lists of names, read by hand: the toolkit takes so long for each name that a small file of
 * thousands would hold up the whole program.
 */

interface Subtree {
  base: GeneralName;
  minimum: number;
  maximum?: number;
}

interface DistributionPoint {
  /** The point's full name; absent when the point is named relative to the CRL's issuer. */
  distributionPoint?: GeneralName[];
  /** Bits of the reasons in hex. */
  reasons?: string;
  cRLIssuer?: GeneralName[];
}

/** @param structure its name, for the error */
function readList(der: ArrayBuffer, structure: string): asn1js.BaseBlock[] {
  const { offset, result } = asn1js.fromBER(der);
  if (offset === -1 || !(result instanceof asn1js.Sequence)) throw new pkijs.AsnError(`Invalid ${structure}`);
  return result.valueBlock.value;
}

function children(block: asn1js.BaseBlock | undefined): asn1js.BaseBlock[] {
  if (!(block instanceof asn1js.Constructed)) throw new pkijs.AsnError('Invalid structure in an extension');
  return block.valueBlock.value;
}

/** The optional member with this context-specific tag. */
function member(members: asn1js.BaseBlock[], tag: number): asn1js.BaseBlock | undefined {
  return members.find(({ idBlock }) => idBlock.tagClass === 3 && idBlock.tagNumber === tag);
}

function contentHex(block: asn1js.BaseBlock | undefined): string | undefined {
  return block && Misc.uint8ArrayToHexString(contentOf(block));
}

function contentOf(block: asn1js.BaseBlock): Uint8Array<ArrayBuffer> {
  if (!(block instanceof asn1js.Primitive)) throw new pkijs.AsnError('Invalid value in an extension');
  return new Uint8Array(block.valueBlock.valueHexView);
}

function readName(block: asn1js.BaseBlock | undefined): GeneralName {
  if (block?.idBlock.tagClass !== 3) throw new pkijs.AsnError('Invalid GeneralName');
  const type: GeneralNameType = block.idBlock.tagNumber;
  switch (type) {
    case GeneralNameType.EMAIL:
    case GeneralNameType.DNS:
    case GeneralNameType.URI:
      return { type, value: Buffer.from(contentOf(block)).toString('latin1') };
    case GeneralNameType.DIRECTORY_NAME: {
      const [schema] = children(block);
      return toGeneralName(
        new pkijs.GeneralName({ type, value: new pkijs.RelativeDistinguishedNames({ schema }) }),
      );
    }
    case GeneralNameType.IP_ADDRESS: {
      const value = new asn1js.OctetString({ valueHex: contentOf(block) });
      return toGeneralName(new pkijs.GeneralName({ type, value }));
    }
    case GeneralNameType.REGISTERED_ID: {
      const id = new asn1js.ObjectIdentifier();
      const bytes = contentOf(block);
      id.valueBlock.fromBER(bytes, 0, bytes.length);
      return { type, value: id.valueBlock.toString() };
    }
    case GeneralNameType.OTHER_NAME:
    case GeneralNameType.X400_ADDRESS:
    case GeneralNameType.EDI_PARTY_NAME:
      return { type, value: Misc.arrayBufferToString(block.toBER()) };
    default:
      throw new pkijs.AsnError(`Unknown kind of GeneralName: ${type satisfies never}`);
  }
}

export function readNames(der: ArrayBuffer, structure: string): GeneralName[] {
  return readList(der, structure).map(readName);
}

export function readNameConstraints(der: ArrayBuffer) {
  const lists = readList(der, 'NameConstraints');
  const subtrees = (tag: number) => {
    const list = member(lists, tag);
    return list && children(list).map(readSubtree);
  };
  return { permittedSubtrees: subtrees(0), excludedSubtrees: subtrees(1) };
}

function readSubtree(block: asn1js.BaseBlock): Subtree {
  const [base, ...limits] = children(block);
  const limit = (tag: number) => {
    const tagged = member(limits, tag);
    // The number stands right behind its tag (RFC 5280, A.2), but some authorities wrap an INTEGER.
    if (tagged instanceof asn1js.Constructed) return toNumber(tagged.valueBlock.value[0]);
    return tagged && toNumber(new asn1js.Integer({ valueHex: contentOf(tagged) }));
  };
  return { base: readName(base), minimum: limit(0) ?? 0, maximum: limit(1) };
}

export function readDistributionPoints(der: ArrayBuffer): DistributionPoint[] {
  return readList(der, 'CRLDistributionPoints').map((block) => {
    const members = children(block);
    const point = member(members, 0);
    const fullName = point && member(children(point), 0);
    const issuer = member(members, 2);
    return {
      distributionPoint: fullName && children(fullName).map(readName),
      reasons: contentHex(member(members, 1)),
      cRLIssuer: issuer && children(issuer).map(readName),
    };
  });
}

export function readAuthorityKey(der: ArrayBuffer) {
  const members = readList(der, 'AuthorityKeyIdentifier');
  const issuer = member(members, 1);
  return {
    keyIdentifier: contentHex(member(members, 0)),
    authorityCertIssuer: issuer && children(issuer).map(readName),
    authorityCertSerialNumber: contentHex(member(members, 2)),
  };
}

export function readAccess(der: ArrayBuffer): { accessMethod: string; accessLocation: GeneralName }[] {
  return readList(der, 'InfoAccess').map((block) => {
    const [method, location] = children(block);
    if (!(method instanceof asn1js.ObjectIdentifier)) throw new pkijs.AsnError('Invalid AccessDescription');
    return { accessMethod: method.getValue(), accessLocation: readName(location) };
  });
}

export function toNumber(value: unknown): number | undefined {
  if (!(value instanceof asn1js.Integer)) return typeof value === 'number' ? value : undefined;
  const { isHexOnly, valueDec, valueHexView } = value.valueBlock;
  // The toolkit's own conversion takes many seconds for a number of some megabytes.
  return isHexOnly ? Number(`0x${Misc.uint8ArrayToHexString(valueHexView)}`) : valueDec;
}
