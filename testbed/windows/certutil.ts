import { X509Certificate } from 'node:crypto';
import type { Outcome } from './stand-ins';

/** What `certutil` prints of the store "my", in three languages of Windows. */

const WORDS = {
  en: {
    store: 'Personal',
    certificate: 'Certificate',
    serial: 'Serial Number: ',
    issuer: 'Issuer: ',
    notBefore: 'NotBefore: 1/15/2026 8:00 AM',
    notAfter: 'NotAfter: 1/15/2027 8:00 AM',
    subject: 'Subject: ',
    noRoot: 'Non-root Certificate',
    hash: 'Cert Hash(sha1): ',
    container: 'Key Container = ',
    place: 'Unique container name: ',
    provider: 'Provider = ',
    locked: 'Private key is NOT exportable',
    added: 'Certificate added to store.',
    deleted: 'Deleting Certificate 0',
    done: 'command completed successfully.',
    failed: 'command FAILED: ',
    notFound: 'Cannot find object or property.',
  },
  fr: {
    store: 'Personnel',
    certificate: 'Certificat',
    serial: 'Numéro de série : ',
    issuer: 'Émetteur: ',
    notBefore: 'NotBefore : 15/01/2026 08:00',
    notAfter: 'NotAfter : 15/01/2027 08:00',
    subject: 'Objet: ',
    noRoot: 'Certificat non racine',
    hash: 'Hach. cert. (sha1): ',
    container: 'Conteneur de clé = ',
    place: 'Nom de conteneur unique : ',
    provider: 'Fournisseur = ',
    locked: 'La clé privée ne peut PAS être exportée',
    added: 'Certificat ajouté au magasin.',
    deleted: 'Suppression du certificat 0',
    done: "La commande s'est terminée correctement.",
    failed: 'ÉCHEC de la commande : ',
    notFound: "Impossible de trouver l'objet ou la propriété.",
  },
  ja: {
    store: '個人',
    certificate: '証明書',
    serial: 'シリアル番号: ',
    issuer: '発行者: ',
    notBefore: 'この日以降: 2026/01/15 8:00',
    notAfter: 'この日以前: 2027/01/15 8:00',
    subject: 'サブジェクト: ',
    noRoot: 'ルート以外の証明書',
    hash: '証明書ハッシュ(sha1): ',
    container: 'キー コンテナー = ',
    place: '一意のコンテナー名: ',
    provider: 'プロバイダー = ',
    locked: '秘密キーはエクスポートできません',
    added: '証明書がストアに追加されました。',
    deleted: '証明書を削除しています 0',
    done: 'コマンドは正常に完了しました。',
    failed: 'コマンド エラー: ',
    notFound: 'オブジェクトまたはプロパティが見つかりません。',
  },
};

export type Language = keyof typeof WORDS;
export const LANGUAGES = Object.keys(WORDS) as Language[];

interface Entry {
  serial: string;
  issuer?: string;
  subject: string;
  thumbprint: string;
  /** Of its key, once the certificate leads to one. */
  provider?: string;
}

/** One certificate of the store. `command` is the option that certutil was called with. */
export function listCertificate(language: Language, command: string, entry: Entry): string {
  const words = WORDS[language];
  const { serial, issuer = 'CN=Authority: Two, O=A = B', subject, thumbprint, provider } = entry;
  return toText([
    `my "${words.store}"`,
    `================ ${words.certificate} 0 ================`,
    words.serial + serial,
    words.issuer + issuer,
    ` ${words.notBefore}`,
    ` ${words.notAfter}`,
    words.subject + subject,
    words.noRoot,
    words.hash + thumbprint,
    ...(provider
      ? [`  ${words.container}{1}`, `  ${words.place}4f1c`, `  ${words.provider}${provider}`, words.locked]
      : []),
    `CertUtil: ${command} ${words.done}`,
  ]);
}

/** What it says, with exit code 0 or another one, when something fails. */
export function tellFailure(language: Language, command: string, code: string, reason: string): string {
  return toText([
    `my "${WORDS[language].store}"`,
    `CertUtil: ${command} ${WORDS[language].failed}${code}`,
    `CertUtil: ${reason}`,
  ]);
}

const toText = (lines: string[]) => lines.map((line) => `${line}\r\n`).join('');

/** The user's store, which finds the keys of all its certificates on a card. */
export class CertificateStore {
  readonly entries = new Map<string, Entry>();

  constructor(private readonly language: Language) {}

  /** Plays `certutil`. `read` gives a file of the computer. */
  run(args: readonly string[], read: (path: string) => Buffer): Outcome {
    const [command = '', name, subject = ''] = args.filter((arg) => !/^-(user|silent)$/i.test(arg));
    const words = WORDS[this.language];
    if (command === '-csplist') return { stdout: `CertUtil: ${command} ${words.done}\r\n` };
    if (name !== 'my') throw new Error(`Not played: certutil ${args.join(' ')}`);
    const done = (line: string) => ({ stdout: toText([line, `CertUtil: ${command} ${words.done}`]) });
    if (command === '-addstore') {
      const { serialNumber, subject: owner, issuer, fingerprint } = new X509Certificate(read(subject));
      const thumbprint = fingerprint.replaceAll(':', '').toLowerCase();
      const [itsSubject, itsIssuer] = [owner, issuer].map((text) => text.replaceAll('\n', ', '));
      const serial = serialNumber.toLowerCase();
      this.entries.set(thumbprint, { serial, issuer: itsIssuer, subject: itsSubject!, thumbprint });
      return done(words.added);
    }
    const entry = this.entries.get(subject);
    if (!entry) {
      const stdout = tellFailure(
        this.language,
        command,
        '0x80092004 (-2146885628 CRYPT_E_NOT_FOUND)',
        words.notFound,
      );
      return { code: 0x80092004, stdout };
    }
    if (command === '-delstore') {
      this.entries.delete(subject);
      return done(words.deleted);
    }
    if (command === '-repairstore') entry.provider = 'Microsoft Smart Card Key Storage Provider';
    return { stdout: listCertificate(this.language, command, entry) };
  }
}
