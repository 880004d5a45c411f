/*
 * Answers the certificate commands of the local API: finding, parsing, importing, exporting and
 * deleting. A request arrives as unchecked members, which are converted here before the
 * certificate service or the parser sees them. Files over a length limit and exports without a
 * needed password are turned away first, so no work is done for them. Searches pass through one
 * lookup and then a filter that depends on who is asking.
 */
import type { CertificateCommands } from '../../../common/commands/certificates';
import { KeyStoreIds } from '../../../common/enums';
import { isRecord } from '../../../common/is-record';
import { isPostQuantum } from '../../../common/key-family';
import type { TextKey } from '../../../common/text-key';
import type { ImportOptions } from '../../../common/token-results';
import type { Unchecked } from '../../../common/unchecked';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { parse } from '../../pki/recognise';
import {
  type Handlers,
  invalidRequest,
  optional,
  type Parameter,
  record,
  text,
  texts,
  withRecord,
} from './command';

const service = () => CertMgmtService.getInstance();

/**
 * Makes an import or export that comes without a parameter fail with an empty error text.
 */
const noText = () => '';

/** In base64. The longest lists of authorities have a quarter of it. */
export const LONGEST_FILE = (4 * 1024 * 1024 * 4) / 3;
/**
 * Spread or returned before any decoding, so the cost of an oversized file ends at its length
 * check.
 */
const TOO_LONG = { success: false, error: 'The file is too long' } as const;

/** Their files hold the private key too. */
export const KEY_FORMATS = ['PKCS12', 'GLCK'];
/**
 * Matched exactly: 'aes-256-cbc' is refused.
 */
const EXPORT_CIPHERS = ['DES-EDE3-CBC', 'AES-256-CBC'];

export const certificateCommands: Handlers<keyof CertificateCommands> = {
  /** By the first member that is there: an id, a key or a token. Without any, all certificates. */
  async certificate(parameter) {
    const wanted: Parameter<'certificate'> = parameter === undefined ? {} : record(parameter);
    const { certificates, error } = find(wanted);
    // The error is settled before the filter runs, so a search whose results are all hidden still
    // succeeds, with an empty list.
    return { success: error === '', error, certificates: certificates.filter(isVisibleTo(wanted)) };
  },

  /** Of a file that only its password keeps closed, the type is known. */
  async parseFile(parameter) {
    // A call without a record gets an empty failure, while a record that lacks the file throws
    // below.
    if (!isRecord(parameter)) return { success: false, error: '', type: '', certs: [], pkcs8: '' };
    const { datab64, password }: Parameter<'parseFile'> = parameter;
    if (!isGiven(datab64)) throw new Error(invalidRequest());
    const file = text(datab64);
    // Counted in base64 characters: 4 MiB become about 5,592,405 of them.
    if (file.length > LONGEST_FILE) return { ...TOO_LONG, type: '', certs: [], pkcs8: '' };
    return parse(file, text(password));
  },

  importCert: withRecord(
    { warning: '' },
    async ({ tokenId, format, datab64, passwd, importCA, extractable, options }) => {
      const file = text(datab64);
      if (file.length > LONGEST_FILE) return TOO_LONG;
      return service().import(text(tokenId), {
        format: text(format),
        datab64: file,
        passwd: text(passwd),
        importCA: texts(importCA),
        extractable: typeof extractable === 'boolean' ? extractable : undefined,
        options: optional(options, toImportOptions),
      });
    },
    noText,
  ),

  exportCert: withRecord(
    { exported: '' },
    async ({ tokenId, format, certId, passwd, importCA, encAlgo }) => {
      // An empty name becomes undefined, which passes the check and leaves the cipher to the
      // service.
      const cipher = text(encAlgo) || undefined;
      if (cipher && !EXPORT_CIPHERS.includes(cipher)) return { success: false, error: 'Invalid encAlgo' };
      // Anybody could open it.
      if (KEY_FORMATS.includes(text(format)) && !passwd) {
        return { success: false, error: t('error.password-required', { format }) };
      }
      return service().export(
        text(tokenId),
        text(format),
        text(certId),
        text(passwd),
        texts(importCA),
        cipher,
      );
    },
    noText,
  ),

  deleteCert: withRecord({}, async ({ certId, tokenId }) =>
    isGiven(certId)
      ? service().delete(text(certId), text(tokenId))
      : { success: false, error: t('error.cert-not-exist') },
  ),
};

/**
 * Only called for options that are there. The switches are converted, not checked, so 1 counts as
 * true.
 */
function toImportOptions(member: unknown): ImportOptions {
  const options: Unchecked<ImportOptions> = record(member);
  return {
    installToCaStore: optional(options.installToCaStore, Boolean),
    overwriteExisting: optional(options.overwriteExisting, Boolean),
    slot: optional(options.slot, text),
    strongKeyProtection: optional(options.strongKeyProtection, Boolean),
    waitOsSync: optional(options.waitOsSync, Boolean),
  };
}

/**
 * The first member given decides alone, in the order id, spkiHash, tokenId. An id that isn't found
 * ends in an error; there is no second try with the other members.
 */
function find({ id, spkiHash, tokenId }: Parameter<'certificate'>): {
  certificates: Certificate[];
  error: string;
} {
  // Drops lookups that came back undefined and derives the error from what remains: [undefined]
  // becomes an empty list with the text for the missing criterion. A token without certificates
  // therefore gives an error too.
  const found = (
    certificates: (Certificate | undefined)[],
    missing: TextKey,
    parameters: Record<string, unknown>,
  ) => {
    const present = certificates.filter((certificate) => certificate !== undefined);
    const error = present.length > 0 ? '' : t(missing, parameters);
    return { certificates: present, error };
  };
  if (isGiven(id)) {
    const certificate = service().get(text(id), text(tokenId));
    return found([certificate], 'error.api.cert-not-found-with-id', { id });
  }
  if (isGiven(spkiHash)) {
    const certificate = service().getCertBySpkiHash(text(spkiHash));
    return found([certificate], 'error.api.cert-not-found-with-spkihash', { spkiHash });
  }
  if (isGiven(tokenId)) {
    const certificates = service().getCertsByTokenId(text(tokenId));
    return found(certificates, 'error.api.cert-not-found-with-tokenid', { tokenId });
  }
  // Nothing was searched for, so an empty list is no error here.
  return { certificates: service().getAll(), error: '' };
}

/**
 * An empty text counts as given: { id: '' } is looked up and does not list everything.
 */
const isGiven = (member: unknown) => member !== undefined && member !== null;

/** On macOS the system's own client gets no post-quantum certificates of the software key store. */
function isVisibleTo({ options }: Parameter<'certificate'>): (certificate: Certificate) => boolean {
  // The options come from the request unchecked, so each level is tested before a member is read.
  const context = isRecord(options) ? options.requestContext : undefined;
  const isForSystem = Misc.isMac() && isRecord(context) && context.requestor === 'system';
  // The requestor is judged once for the whole list. A certificate is hidden only if all three
  // conditions hold; an RSA certificate in the same store stays visible to the system.
  return ({ tokenId, keyType }) =>
    !(isForSystem && tokenId.includes(KeyStoreIds.HVSWKS) && isPostQuantum(keyType));
}
