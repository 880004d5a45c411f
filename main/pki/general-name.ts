import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Misc } from '../core/misc';
import { nameToPairs, pairsToLine } from './names';

export enum GeneralNameType {
  OTHER_NAME = 0,
  EMAIL = 1,
  DNS = 2,
  X400_ADDRESS = 3,
  DIRECTORY_NAME = 4,
  EDI_PARTY_NAME = 5,
  URI = 6,
  IP_ADDRESS = 7,
  REGISTERED_ID = 8,
}

/** A GeneralName of RFC 5280 with its value as text. Kinds without a text form of their own stand as DER in hex. */
export interface GeneralName {
  type: GeneralNameType;
  value: string;
}

export function toGeneralName({ type, value }: pkijs.GeneralName): GeneralName {
  return { type, value: valueText(type, value) };
}

function valueText(type: GeneralNameType, value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof pkijs.RelativeDistinguishedNames) return pairsToLine(nameToPairs(value));
  if (type === GeneralNameType.IP_ADDRESS && value instanceof asn1js.OctetString) {
    return ipText(value.valueBlock.valueHexView);
  }
  return value instanceof asn1js.BaseBlock ? Misc.arrayBufferToString(value.toBER()) : '';
}

/** An address, or in name constraints an address and its mask, which is twice as long. */
function ipText(bytes: Uint8Array): string {
  switch (bytes.length) {
    case 4:
      return bytes.join('.');
    case 16:
      return Misc.uint8ArrayToHexString(bytes).match(/.{4}/g)!.join(':');
    case 8:
    case 32:
      return `${ipText(bytes.subarray(0, bytes.length / 2))}/${ipText(bytes.subarray(bytes.length / 2))}`;
    default:
      return Misc.uint8ArrayToHexString(bytes);
  }
}
