import { ObjectIdentifier } from 'asn1js';
import type * as pkijs from 'pkijs';
import * as core from 'webcrypto-core';
import { AsymmetricKeyAlgorithms } from '../../common/algorithm-oids';
import { CKC, ObjectClass } from '../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../platform/cryptoki/template';
import type { TokenObject } from '../../platform/cryptoki/token-object';
import type { Crypto } from './crypto';
import type { CryptoKey, RequestedAlgorithm } from './crypto-key';
import { Pkcs11Object } from './pkcs11-object';

/** The bytes are no certificate, or no certificate request. */
export class ParserError extends Error {
  override readonly name = 'ParserError';
}

type Parsed = pkijs.Certificate | pkijs.CertificationRequest;

/** A certificate or certificate request on a token. */
export abstract class CryptoCertificate<T extends Parsed = Parsed> extends Pkcs11Object {
  abstract readonly type: 'x509' | 'request';
  readonly sensitive = false;
  /** Set by `importCert` and `exportKey`. */
  publicKey?: CryptoKey;
  private parsed?: T;

  /** Without an object until `importCert` makes one. */
  constructor(
    readonly crypto: Crypto,
    p11Object?: TokenObject,
  ) {
    super(p11Object);
  }

  /** Kind, "-", object handle in hex, "-", CKA_ID or CKA_OBJECT_ID in hex: its name in the whole program. */
  static getID(object: TokenObject): string {
    const { class: objectClass, certType, id } = object.tryGetAttributes(['class', 'id', 'certType']);
    const isX509 = objectClass === ObjectClass.CERTIFICATE && certType === CKC.X_509;
    // Asked of data objects alone: some devices refuse the whole call over an attribute that certificates can't have.
    const isData = objectClass === ObjectClass.DATA;
    const identifier = isData ? object.tryGetAttributes(['objectId']).objectId : isX509 ? id : undefined;
    if (!identifier) throw new Error('Unsupported PKCS#11 object');
    return [isX509 ? 'x509' : 'request', object.handle.toString('hex'), identifier.toString('hex')].join('-');
  }

  get id(): string {
    Pkcs11Object.assertStorage(this.p11Object);
    return CryptoCertificate.getID(this.p11Object);
  }

  get token(): boolean {
    return this.p11Object?.tryGetAttributes(['token']).token ?? false;
  }

  get label(): string {
    return this.p11Object?.tryGetAttributes(['label']).label ?? '';
  }

  /** The DER, a fresh copy. */
  get value(): Uint8Array<ArrayBuffer> {
    Pkcs11Object.assertStorage(this.p11Object);
    return new Uint8Array(this.p11Object.getAttribute('value'));
  }

  /** Throws a `ParserError` for bytes of another kind. */
  abstract parse(der: Uint8Array<ArrayBuffer>): T;

  /** The label of an import that names none. */
  protected abstract defaultLabel(): string;

  /** What the new object says beside the DER. */
  protected abstract describe(parsed: T): AttributeTemplate;

  getData(): T {
    this.parsed ??= this.parse(this.value);
    return this.parsed;
  }

  /** Creates the object: on the token when the algorithm says so, else for the session. */
  async importCert(
    der: Uint8Array<ArrayBuffer>,
    algorithm: RequestedAlgorithm,
    usages: KeyUsage[],
  ): Promise<void> {
    this.parsed = this.parse(der);
    this.publicKey = await this.importPublicKey(algorithm, usages);
    const attributes = {
      id: await this.computeID(),
      label: algorithm.label || this.defaultLabel(),
      token: algorithm.token === true,
    };
    const { session, templateBuilder } = this.crypto;
    const template = templateBuilder.build({ action: 'import', type: this.type, attributes });
    const object = session.create({ ...template, value: der, ...this.describe(this.parsed) });
    this.p11Object = object.toTyped();
  }

  async exportCert(): Promise<Uint8Array<ArrayBuffer>> {
    return this.value;
  }

  /** The public key object beside it on the token, else the key inside it. */
  async exportKey(algorithm?: RequestedAlgorithm, usages?: KeyUsage[]): Promise<CryptoKey> {
    this.publicKey ??= await this.findPublicKey(algorithm, usages);
    this.publicKey ??= await this.importPublicKey(
      algorithm && usages ? algorithm : algorithmOf(this.getData().subjectPublicKeyInfo),
      usages ?? ['verify'],
    );
    return this.publicKey;
  }

  /** The CKA_ID of its key on the token, so that both are found together; else that of `publicKey`. */
  async computeID(): Promise<Buffer> {
    const { keyStorage } = this.crypto;
    const publicKey = this.publicKey!;
    const ownId = publicKey.key.getAttribute('id');
    // An import onto the token has just put this key there too.
    const others = (await keyStorage.keys()).filter((id) => id !== publicKey.id);
    const keys = others.map((id) => ({ id, ckaId: id.split('-')[2] }));
    if (keys.some(({ ckaId }) => ckaId === ownId.toString('hex'))) return ownId;
    const spki = await this.exportSpki(publicKey);
    for (const { id, ckaId } of keys.filter(({ id }) => id.startsWith('public-'))) {
      // A key that the program can't use is no match.
      const other = await keyStorage
        .getItem(id)
        .then((key) => this.exportSpki(key))
        .catch(() => undefined);
      if (other?.equals(spki)) return Buffer.from(ckaId!, 'hex');
    }
    return ownId;
  }

  private async exportSpki(key: CryptoKey): Promise<Buffer> {
    return Buffer.from(await this.crypto.subtle.exportKey('spki', key));
  }

  private async findPublicKey(
    algorithm?: RequestedAlgorithm,
    usages?: KeyUsage[],
  ): Promise<CryptoKey | undefined> {
    const { keyStorage } = this.crypto;
    const [, , ckaId] = this.id.split('-');
    const id = (await keyStorage.keys()).find(
      (key) => key.startsWith('public-') && key.endsWith(`-${ckaId}`),
    );
    if (!id) return undefined;
    return algorithm && usages ? keyStorage.getItem(id, algorithm, usages) : keyStorage.getItem(id);
  }

  private importPublicKey(algorithm: RequestedAlgorithm, usages: KeyUsage[]): Promise<CryptoKey> {
    const spki = this.getData().subjectPublicKeyInfo.toSchema().toBER();
    return this.crypto.subtle.importKey('spki', spki, { ...algorithm }, true, usages);
  }
}

/** What a public key is for when the caller doesn't say. */
function algorithmOf({ algorithm }: pkijs.PublicKeyInfo): RequestedAlgorithm {
  if (algorithm.algorithmId !== AsymmetricKeyAlgorithms.ECC.oid) {
    return { name: 'RSASSA-PKCS1-v1_5', hash: { name: 'SHA-256' } };
  }
  const parameters: unknown = algorithm.algorithmParams;
  const curve = parameters instanceof ObjectIdentifier ? parameters.getValue() : '';
  return { name: 'ECDSA', namedCurve: core.EcCurves.get(curve).name };
}
