import type { PostActionOptions } from '../../../common/post-action';
import { ConfigManager } from '../../core/config/config-manager';
import { TEMP_DIR } from '../../core/context-utils';
import { Misc } from '../../core/misc';
import type { Certificate } from '../../pki/certificate';
import { writeToFile } from './script-file';

/** The variables in which a script finds its certificate. The file of the certificate stays. */
export function getScriptEnv(certificate: Certificate, options?: PostActionOptions) {
  const { keyStoreId, serial, subject, issuer, pem } = certificate;
  const names = JSON.parse(subject) as [name: string, values: string[]][];
  const commonNames = names.filter(([name]) => name === 'CN').flatMap(([, values]) => values);
  return {
    HVCERT_KEYSTORE_ID: keyStoreId,
    HVCERT_SERIAL: serial,
    HVCERT_SUBJECT: subject,
    ...(commonNames.length > 0 && { HVCERT_COMMON_NAME: commonNames.join(',') }),
    HVCERT_ISSUER: issuer,
    HVCERT_KEYUSAGE: certificate.getKeyUsage(),
    HVCERT_EXT_KEYUSAGE: certificate.getExtendedKeyUsage(),
    HVCERT_SUBJECT_ALT_NAME: certificate.getSubjectAltName(),
    HVCERT_FINGERPRINT: Misc.calcHash('sha1', Misc.base64ToUint8Array(pem)),
    HVCERT_DER_PATH: writeToFile(serial, 'der', pem),
    HV_LOCALE: getLocale(options),
    HV_TEMP_DIR: TEMP_DIR,
  };
}

/** The language of whoever asked for the run counts before that of the program. */
function getLocale({ requestContext }: PostActionOptions = {}): string {
  if (requestContext?.requestor && requestContext.language) return requestContext.language;
  return ConfigManager.getInstance().getConfig().setting.locale;
}
