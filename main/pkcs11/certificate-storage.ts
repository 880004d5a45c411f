import * as core from 'webcrypto-core';
import { CKC, ObjectClass } from '../../platform/cryptoki/constants';
import type { TokenObject } from '../../platform/cryptoki/token-object';
import { Logger } from '../core/logger';
import { pemToDer } from '../pki/pem';
import type { Crypto } from './crypto';
import { CryptoCertificate, ParserError } from './crypto-certificate';
import type { RequestedAlgorithm } from './crypto-key';
import { logged } from './logged';
import { Pkcs11Object } from './pkcs11-object';
import { readObjects } from './read-object';
import { X509Certificate } from './x509-certificate';
import { REQUEST_LABEL, X509CertificateRequest } from './x509-certificate-request';

const log = Logger.getLogger('CertificateStorage');

const CERTIFICATES = { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, token: true };
const DATA_OBJECTS = { class: ObjectClass.DATA, token: true };

const TEMPLATES = [CERTIFICATES, { ...DATA_OBJECTS, label: REQUEST_LABEL }];

type StoredCertificate = X509Certificate | X509CertificateRequest;

/** The certificates and certificate requests of a token, by their ids. Every call asks the token. */
export class CertificateStorage {
  constructor(readonly crypto: Crypto) {}

  /** An object that can't be read doesn't hide the others. Throws when the token doesn't answer. */
  async keys(): Promise<string[]> {
    return logged(log, 'keys', async () => {
      log.info(`keys():uuid = ${this.crypto.uuid}`);
      const ids = await readObjects(this.crypto.session, this.findAll(), CryptoCertificate.getID);
      log.info(`keys():Number of certificates = ${ids.length}`);
      return ids;
    });
  }

  /** The DER. */
  async getValue(id: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    return this.find(id)?.value;
  }

  /** With its public key. Throws when there is no such object. */
  async getItem(id: string, algorithm?: RequestedAlgorithm, usages?: KeyUsage[]): Promise<StoredCertificate> {
    const certificate = this.find(id);
    if (!certificate) throw new Error(`Invalid object in storage, item index: ${id}`);
    await certificate.exportKey(algorithm, usages);
    return certificate;
  }

  getItemById(id: string): TokenObject | undefined {
    return logged(log, 'getItemById', () => {
      log.info(`getItemById():id = ${id}`);
      const identifier = Buffer.from(id.slice(id.lastIndexOf('-') + 1), 'hex');
      const template = id.startsWith('request')
        ? { ...DATA_OBJECTS, objectId: identifier }
        : { ...CERTIFICATES, id: identifier };
      const matches = this.crypto.session.find(template);
      return [...matches].find((object) => CryptoCertificate.getID(object) === id)?.toTyped();
    });
  }

  /** Data is PEM text for "pem", and the DER of either kind for "raw". */
  async importCert(
    format: 'pem' | 'raw',
    data: string | BufferSource,
    algorithm: RequestedAlgorithm,
    usages: KeyUsage[],
  ): Promise<StoredCertificate> {
    const { der, kinds } = readImport(format, data);
    for (const Kind of kinds) {
      const certificate = new Kind(this.crypto);
      try {
        await certificate.importCert(der, algorithm, usages);
        return certificate;
      } catch (error) {
        if (kinds.length === 1 || !(error instanceof ParserError)) throw error;
      }
    }
    throw new core.OperationError('Cannot parse Certificate or Certificate Request from incoming ASN1');
  }

  /** The id of the certificate as a token object: one that ends with its session is copied. */
  async setItem(certificate: CryptoCertificate): Promise<string> {
    if (!(certificate instanceof CryptoCertificate)) {
      throw new Error('Incoming data is not PKCS#11 CryptoCertificate');
    }
    const { p11Object, type } = certificate;
    Pkcs11Object.assertStorage(p11Object);
    if (certificate.token) return certificate.id;
    const { session, templateBuilder } = this.crypto;
    const template = templateBuilder.build({ action: 'copy', type, attributes: { token: true } });
    return CryptoCertificate.getID(session.copy(p11Object, template));
  }

  async removeItem(id: string): Promise<void> {
    const object = this.getItemById(id);
    if (object) this.crypto.session.destroy(object);
  }

  async hasItem(certificate: CryptoCertificate): Promise<boolean> {
    return this.getItemById(certificate.id) !== undefined;
  }

  async indexOf(certificate: CryptoCertificate): Promise<string | undefined> {
    return certificate instanceof CryptoCertificate && certificate.token ? certificate.id : undefined;
  }

  async clear(): Promise<void> {
    for (const object of this.findAll()) this.crypto.session.destroy(object);
  }

  async exportCert(format: string, certificate: CryptoCertificate): Promise<Uint8Array<ArrayBuffer>> {
    if (format === 'pem') throw new Error('PEM format is not implemented');
    if (format !== 'raw') throw new Error(`Unsupported format in use ${format}`);
    return certificate.exportCert();
  }

  private findAll(): TokenObject[] {
    return TEMPLATES.flatMap((template) => [...this.crypto.session.find(template)]);
  }

  private find(id: string): StoredCertificate | undefined {
    const object = this.getItemById(id);
    if (!object) return undefined;
    const Kind = object.class === ObjectClass.DATA ? X509CertificateRequest : X509Certificate;
    return new Kind(this.crypto, object);
  }
}

/** The DER, and the kinds that it may be. */
function readImport(format: string, data: string | BufferSource) {
  if (format === 'raw') {
    const isView = ArrayBuffer.isView(data);
    if (!isView && !(data instanceof ArrayBuffer)) {
      throw new TypeError('data: Is not type ArrayBuffer or ArrayBufferView');
    }
    const bytes = isView ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : data;
    return { der: new Uint8Array(bytes), kinds: [X509Certificate, X509CertificateRequest] };
  }
  if (format !== 'pem') throw new TypeError("format: Is invalid value. Must be 'raw', 'pem'");
  if (typeof data !== 'string') throw new TypeError('data: Is not type string');
  const label = core.PemConverter.isPEM(data) && core.PemConverter.getTagName(data).toUpperCase();
  if (label === 'CERTIFICATE') return { der: pemToDer(data), kinds: [X509Certificate] };
  if (label === 'CERTIFICATE REQUEST') return { der: pemToDer(data), kinds: [X509CertificateRequest] };
  throw new core.OperationError('data: Is not correct PEM data. Must be Certificate or Certificate Request');
}
