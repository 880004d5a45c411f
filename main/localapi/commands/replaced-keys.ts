import { isRecord } from '../../../common/is-record';
import type { BaseToken } from '../../token/base-token';
import { isMadeByYubico } from '../../token/ops/yubikey-slots';
import { type Parameter, text } from './command';

/** Whether a new key would take the place of another one: a YubiKey has one place for each use. */
export async function isPlaceTaken(token: BaseToken, slot: unknown): Promise<boolean> {
  if (!isMadeByYubico(token.slotInfo) || !token.crypto) return false;
  const place = placeOf(token, slot);
  return (await token.crypto.keyStorage.keys()).some((id) => token.extractKeyId(id) === place);
}

/** Whether the file's key or certificate would come in place of others. */
export async function replacesKey(
  token: BaseToken,
  { format, datab64, passwd, options }: Parameter<'importCert'>,
): Promise<boolean> {
  const { overwriteExisting, slot } = isRecord(options) ? options : {};
  const hasPlaces = isMadeByYubico(token.slotInfo);
  if (!hasPlaces && !overwriteExisting) return false;
  const file = await token.processCaAndEeCerts(text(format), text(datab64), text(passwd));
  if (!file.success) throw new Error(file.error);
  const [certificate] = file.eeCerts;
  if (!certificate) return false;
  if (!hasPlaces) return (await token.findCertByThumbprint(certificate.thumbprintSha256)) !== undefined;
  if (!(await isPlaceTaken(token, slot))) return false;
  // The key there may be waiting for this very certificate. With any other it is of no use any more.
  const key = file.pkcs8 ? undefined : await token.findKeyByCert('public', certificate);
  return key?.mid !== placeOf(token, slot);
}

const placeOf = (token: BaseToken, slot: unknown) => token.generateObjectId(text(slot)).toString('hex');
