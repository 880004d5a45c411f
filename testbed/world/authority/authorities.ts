/*
 * Runs a small certificate hierarchy: a root that signs itself and two issuers below it, one with
 * an ECDSA key and one with an RSA key. A request to issue picks the issuer from the signature
 * name, opens it through get, fills in an unsigned certificate and signs it with a key imported
 * for that scheme. Opening takes the authority from the shared state, or creates it, puts it there
 * and saves; creating an issuer opens the root first. The revocation code borrows the helpers for
 * extensions, hash names and DER.
 */
import { createHash, randomBytes, webcrypto } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { engine, toName } from '../certificates';
import type { AuthorityId, State, StoredAuthority } from '../state';
import { parseSignatureName, type SignatureScheme } from './signatures';

const DAY_MS = 24 * 60 * 60 * 1000;
const AUTHORITY_DAYS = 3650;

const KINDS = {
  root: { name: 'Example Root CA', key: { name: 'ECDSA', namedCurve: 'P-256' } },
  ecdsa: { name: 'Example Issuing CA', key: { name: 'ECDSA', namedCurve: 'P-256' } },
  rsa: {
    name: 'Example Issuing CA (RSA)',
    key: {
      name: 'RSASSA-PKCS1-v1_5',
      hash: 'SHA-256',
      modulusLength: 2048,
      publicExponent: new Uint8Array([1, 0, 1]),
    },
  },
} as const;

export function isAuthorityId(text: string): text is AuthorityId {
  // hasOwn rather than the in operator, so that an inherited name such as "toString" isn't taken
  // for an authority when the text comes from a URL.
  return Object.hasOwn(KINDS, text);
}

export interface Authority {
  id: AuthorityId;
  certificate: pkijs.Certificate;
  /** Signs with the authority's key, in the form that a scheme asks for. */
  keyFor(scheme?: SignatureScheme): Promise<CryptoKey>;
}

/** What a certificate says beside what its authority adds. */
export interface Contents {
  subject: pkijs.RelativeDistinguishedNames;
  publicKey: pkijs.PublicKeyInfo;
  days: number;
  extensions?: pkijs.Extension[];
}

/** What an authority writes itself, whatever a request asks for. */
const OWN_EXTENSIONS = new Set([
  pkijs.id_SubjectKeyIdentifier,
  pkijs.id_AuthorityKeyIdentifier,
  pkijs.id_AuthorityInfoAccess,
  pkijs.id_CRLDistributionPoints,
]);

/** The certificate authorities. Each gets its key when it is first needed: RSA keys take their time. */
export class Authorities {
  private readonly opened = new Map<AuthorityId, Promise<Authority>>();

  constructor(
    private readonly address: string,
    private readonly stored: State['authorities'],
    private readonly save: () => void,
    /** What the root says beside the usual. */
    private readonly rootExtensions: pkijs.Extension[] = [],
  ) {}

  /**
   * Keeps the promise, not the result, and stores it before the opening has finished. Two callers
   * that come at once therefore share one opening; otherwise both could create a key, and the
   * issuer in use might not be the one in the state. It also means that one id yields one
   * Authority object, which the OCSP code relies on when it compares issuers by identity.
   */
  get(id: AuthorityId): Promise<Authority> {
    const known = this.opened.get(id) ?? this.open(id);
    this.opened.set(id, known);
    return known;
  }

  /** The chain above a certificate, its issuer first. */
  async chain(id: AuthorityId): Promise<pkijs.Certificate[]> {
    const ids: AuthorityId[] = id === 'root' ? ['root'] : [id, 'root'];
    return Promise.all(ids.map(async (each) => (await this.get(each)).certificate));
  }

  /** Issues with the signature algorithm that a profile names; post-quantum names get ECDSA. */
  async issue(
    signatureName: string,
    contents: Contents,
  ): Promise<{ id: AuthorityId; certificate: pkijs.Certificate }> {
    const scheme = parseSignatureName(signatureName) ?? { family: 'ECDSA', digest: 'sha256' };
    // Both RSA families share one authority: "sha256WithRSASSAPSS" leads to "rsa", whose key is
    // then imported for PSS with SHA-256.
    const id = scheme.family === 'ECDSA' ? 'ecdsa' : 'rsa';
    return { id, certificate: await this.certify(await this.get(id), contents, scheme) };
  }

  /**
   * Takes the issuer name and the authority key identifier from the issuer's own certificate, so
   * that the new one chains to it. The scheme goes to both keyFor and sign: an RSA key is bound to
   * its hash on import, and the algorithm written into the certificate has to name the same one.
   */
  async certify(issuer: Authority, contents: Contents, scheme?: SignatureScheme): Promise<pkijs.Certificate> {
    const certificate = unsigned(issuer.certificate.subject, contents);
    const authorityKey = keyIdentifier(issuer.certificate.subjectPublicKeyInfo);
    certificate.extensions = [
      ...(contents.extensions ?? []).filter(({ extnID }) => !OWN_EXTENSIONS.has(extnID)),
      ...keyExtensions(contents.publicKey, authorityKey),
      ...this.addresses(issuer.id),
    ];
    return sign(certificate, await issuer.keyFor(scheme), scheme);
  }

  private async open(id: AuthorityId): Promise<Authority> {
    const stored = this.stored[id] ?? (await this.create(id));
    if (!this.stored[id]) {
      // The entry must be in the state before save runs, or the new key would be missing from what
      // is saved.
      this.stored[id] = stored;
      this.save();
    }
    const pkcs8 = Buffer.from(stored.key, 'base64');
    const { key } = KINDS[id];
    return {
      id,
      certificate: pkijs.Certificate.fromBER(Buffer.from(stored.certificate, 'base64')),
      // Web Crypto ties an imported RSA key to one padding and one hash, so the PKCS#8 bytes are
      // imported anew for the scheme at hand. Without a scheme the RSA key signs with PKCS#1 v1.5
      // and SHA-256. An ECDSA key gets its hash at signing time and needs just the curve.
      keyFor: (scheme) => {
        const algorithm =
          key.name === 'ECDSA'
            ? key
            : {
                name: scheme?.family === 'RSASSA-PSS' ? 'RSA-PSS' : key.name,
                hash: hashName(scheme),
              };
        return webcrypto.subtle.importKey('pkcs8', pkcs8, algorithm, false, ['sign']) as Promise<CryptoKey>;
      },
    };
  }

  private async create(id: AuthorityId): Promise<StoredAuthority> {
    const { name, key } = KINDS[id];
    // Extractable, because the private key is exported below for the state.
    const keys = (await webcrypto.subtle.generateKey(key, true, ['sign', 'verify'])) as CryptoKeyPair;
    const publicKey = new pkijs.PublicKeyInfo();
    await publicKey.importKey(keys.publicKey, engine);
    const contents = {
      subject: toName([
        ['CN', name],
        ['O', 'Example'],
      ]),
      publicKey,
      days: AUTHORITY_DAYS,
      extensions: authorityExtensions(),
    };
    let certificate: pkijs.Certificate;
    // The root can't go through certify, which needs a finished issuer: get('root') would wait for
    // the very promise that is being fulfilled here. So it names itself as issuer and uses its own
    // key identifier in both key extensions.
    if (id === 'root') {
      certificate = unsigned(contents.subject, contents);
      certificate.extensions = [
        ...contents.extensions,
        ...keyExtensions(publicKey, keyIdentifier(publicKey)),
        ...this.rootExtensions,
      ];
      certificate = await sign(certificate, keys.privateKey);
    } else {
      certificate = await this.certify(await this.get('root'), contents);
    }
    const pkcs8 = Buffer.from(await webcrypto.subtle.exportKey('pkcs8', keys.privateKey));
    return { key: pkcs8.toString('base64'), certificate: toDer(certificate).toString('base64') };
  }

  /** Where a certificate's issuer and its revocation are to be had. */
  private addresses(issuer: AuthorityId): pkijs.Extension[] {
    const at = (path: string) => new pkijs.GeneralName({ type: 6, value: `${this.address}${path}` });
    const access = new pkijs.InfoAccess({
      accessDescriptions: [
        new pkijs.AccessDescription({ accessMethod: '1.3.6.1.5.5.7.48.1', accessLocation: at('/ocsp') }),
        new pkijs.AccessDescription({
          accessMethod: '1.3.6.1.5.5.7.48.2',
          accessLocation: at(`/ca/${issuer}.cer`),
        }),
      ],
    });
    const points = new pkijs.CRLDistributionPoints({
      distributionPoints: [new pkijs.DistributionPoint({ distributionPoint: [at(`/ca/${issuer}.crl`)] })],
    });
    return [
      extension(pkijs.id_AuthorityInfoAccess, access.toSchema()),
      extension(pkijs.id_CRLDistributionPoints, points.toSchema()),
    ];
  }
}

/**
 * Turns a digest such as "sha384" into the Web Crypto name "SHA-384"; no scheme means SHA-256.
 * Digests other than these three sizes of SHA-2, "sha3_256" among them, throw.
 */
export function hashName(scheme: SignatureScheme | undefined): string {
  const size = /^sha(256|384|512)$/.exec(scheme?.digest ?? 'sha256')?.[1];
  if (!size) throw new Error(`The authorities don't sign with ${scheme?.digest}`);
  return `SHA-${size}`;
}

function unsigned(issuer: pkijs.RelativeDistinguishedNames, contents: Contents): pkijs.Certificate {
  // Positive and without leading zeros, so that it reads the same in every form.
  const serialNumber = randomBytes(16);
  // Brings the first byte into the range 0x40 to 0x7f: 0xff becomes 0x7f and 0x05 becomes 0x45.
  // The revocation code compares serial numbers as hex text, where an extra zero byte would break
  // the match.
  serialNumber[0] = (serialNumber[0]! & 0x3f) | 0x40;
  const now = Date.now();
  // Versions count from zero, so 2 stands for X.509 v3, which extensions require.
  return new pkijs.Certificate({
    version: 2,
    serialNumber: new asn1js.Integer({ valueHex: new Uint8Array(serialNumber) }),
    issuer,
    subject: contents.subject,
    // An hour back, for computers whose clocks are slow.
    notBefore: new pkijs.Time({ value: new Date(now - DAY_MS / 24) }),
    notAfter: new pkijs.Time({ value: new Date(now + contents.days * DAY_MS) }),
    subjectPublicKeyInfo: contents.publicKey,
  });
}

async function sign(
  certificate: pkijs.Certificate,
  key: CryptoKey,
  scheme?: SignatureScheme,
): Promise<pkijs.Certificate> {
  await certificate.sign(key, hashName(scheme), engine);
  return pkijs.Certificate.fromBER(certificate.toSchema(true).toBER());
}

function authorityExtensions(): pkijs.Extension[] {
  // Bits count from the left: 0x06 is 0000 0110, so bits 5 and 6 are set, keyCertSign and cRLSign.
  // The last bit is unused.
  const certifies = new asn1js.BitString({ valueHex: new Uint8Array([0x06]), unusedBits: 1 });
  return [
    extension(pkijs.id_BasicConstraints, new pkijs.BasicConstraints({ cA: true }).toSchema(), true),
    extension(pkijs.id_KeyUsage, certifies, true),
  ];
}

function keyExtensions(subject: pkijs.PublicKeyInfo, authorityKey: asn1js.OctetString): pkijs.Extension[] {
  const authority = new pkijs.AuthorityKeyIdentifier({ keyIdentifier: authorityKey });
  return [
    extension(pkijs.id_SubjectKeyIdentifier, keyIdentifier(subject)),
    extension(pkijs.id_AuthorityKeyIdentifier, authority.toSchema()),
  ];
}

/** Method 1 of RFC 5280, section 4.2.1.2. */
export function keyIdentifier(key: pkijs.PublicKeyInfo): asn1js.OctetString {
  const digest = createHash('sha1').update(key.subjectPublicKey.valueBlock.valueHexView).digest();
  return new asn1js.OctetString({ valueHex: new Uint8Array(digest) });
}

export function extension(extnID: string, value: asn1js.BaseBlock, critical = false): pkijs.Extension {
  return new pkijs.Extension({ extnID, critical, extnValue: value.toBER() });
}

export function toDer(structure: pkijs.Certificate | pkijs.CertificateRevocationList): Buffer<ArrayBuffer> {
  return Buffer.from(structure.toSchema().toBER());
}
