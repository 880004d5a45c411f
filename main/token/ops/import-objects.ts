import type { ImportOptions } from '../../../common/token-results';
import type { Session } from '../../../platform/cryptoki/session';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';

export async function importPrivateKeyDirect(
  _token: BaseToken,
  _session: Session,
  _objectId: Uint8Array,
  _datab64: string,
  _extractable: boolean,
  _isHW: boolean,
): Promise<boolean> {
  throw new Error('not built yet');
}

export async function importPrivateKey(
  _token: BaseToken,
  _session: Session,
  _objectId: Uint8Array,
  _datab64: string,
  _extractable: boolean,
  _isHW: boolean,
  _strongKeyProtection: boolean,
): Promise<boolean> {
  throw new Error('not built yet');
}

export async function importX509Cert(
  _token: BaseToken,
  _session: Session,
  _objectId: Uint8Array,
  _datab64: string,
): Promise<boolean> {
  throw new Error('not built yet');
}

export async function installCert(
  _token: BaseToken,
  _session: Session,
  _cert: Certificate,
  _options: ImportOptions,
  _objId?: Uint8Array,
): Promise<void> {
  throw new Error('not built yet');
}

export async function installPrivateKey(
  _token: BaseToken,
  _session: Session,
  _pkcs8: string,
  _extractable: boolean,
  _options: ImportOptions,
  _objId?: Uint8Array,
): Promise<void> {
  throw new Error('not built yet');
}
