import { ObjectIdentifier } from 'asn1js';
import type { DeviceSetting } from '../../../common/device-setting';
import type { Result } from '../../../common/result';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { Session } from '../../../platform/cryptoki/session';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Crypto } from '../../pkcs11/crypto';
import { CertRecord } from './cert-record';

const log = Logger.getLogger('DeviceToken');

const CKAPP_NAME = 'Halvern Keyward';

/**
 * The device token keeps each record as JSON in a private data object of its own, labelled with the record's
 * id. All of this needs a login.
 */
export interface RecordKind<T extends { id: string }> {
  /** CKA_OBJECT_ID. */
  objectId: Uint8Array;
  parse(json: string): T;
}

export const deviceSettings: RecordKind<DeviceSetting> = {
  objectId: encodeArcs('2.16.840.1.662097.255.1'),
  parse: (json) => JSON.parse(json),
};

export const certRecords: RecordKind<CertRecord> = {
  objectId: encodeArcs('2.16.840.1.662097.255.2'),
  parse: (json) => CertRecord.fromJSON(JSON.parse(json)),
};

/** Both are absent unless the record was found. */
export interface FoundRecord<T> extends Result {
  object?: TokenObject;
  value?: T;
}

/** Never throws. A record that isn't there is a failure without a text. */
export function findRecord<T extends { id: string }>(
  crypto: Crypto | undefined,
  kind: RecordKind<T>,
  id: string,
): FoundRecord<T> {
  if (!crypto) return { success: false, error: 'Crypto session not found' };
  try {
    const objects = findObjects(crypto.session, kind, id);
    if (objects.length !== 1) log.warn(`findRecord():id = ${id}, found = ${objects.length}`);
    const object = objects.at(-1);
    if (!object) return { success: false, error: '' };
    return { success: true, error: '', object, value: read(kind, object) };
  } catch (error) {
    log.error(`findRecord():id = ${id}, Caught Exception = ${error}`);
    return { success: false, error: Misc.getErrMsg(error) };
  }
}

/** By id. Never throws; one unreadable record fails the whole listing. */
export function listRecords<T extends { id: string }>(
  crypto: Crypto | undefined,
  kind: RecordKind<T>,
): Result & { records: Map<string, T> } {
  const records = new Map<string, T>();
  try {
    for (const object of crypto ? findObjects(crypto.session, kind) : []) {
      const record = read(kind, object);
      records.set(record.id, record);
    }
    return { success: true, error: '', records };
  } catch (error) {
    log.error(`listRecords():Caught Exception = ${error}`);
    return { success: false, error: Misc.getErrMsg(error), records };
  }
}

/** In place of what was stored under the same id: of several objects the last one counts. */
export function storeRecord<T extends { id: string }>(
  session: Session,
  kind: RecordKind<T>,
  record: T,
): void {
  const former = findObjects(session, kind, record.id);
  const value = Buffer.from(JSON.stringify(record));
  session.create({ ...template(kind, record.id), value });
  // Not before: whatever happens in between, one of them is there.
  try {
    for (const object of former) session.destroy(object);
  } catch (error) {
    log.warn(`storeRecord():id = ${record.id}, a former object stays: ${error}`);
  }
}

export function removeRecord<T extends { id: string }>(
  session: Session,
  kind: RecordKind<T>,
  id: string,
): void {
  for (const object of findObjects(session, kind, id)) session.destroy(object);
}

/** All of the kind, or those under one id. */
function findObjects(
  session: Session,
  kind: Pick<RecordKind<never>, 'objectId'>,
  id?: string,
): TokenObject[] {
  return [...session.find(template(kind, id))];
}

function template({ objectId }: Pick<RecordKind<never>, 'objectId'>, id?: string): AttributeTemplate {
  return {
    class: ObjectClass.DATA,
    token: true,
    private: true,
    modifiable: false,
    ...(id !== undefined && { label: id }),
    application: CKAPP_NAME,
    objectId,
  };
}

function read<T extends { id: string }>(kind: RecordKind<T>, object: TokenObject): T {
  return kind.parse(object.getAttribute('value').toString('utf8'));
}

/** An object identifier without the tag and length of its DER. */
function encodeArcs(oid: string): Uint8Array {
  return new Uint8Array(new ObjectIdentifier({ value: oid }).valueBlock.toBER());
}
