import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The lines that openssl's configuration has for one kind of extension list, by its name. */
export type Sections = Record<string, string[]>;

/** A certificate authority run by openssl, so that another hand than the program's writes all that it signs. */
export class OpensslAuthority {
  private readonly folder = mkdtempSync(join(homedir(), 'authority-'));

  /**
   * @param sections what its certificates and revocation lists say, to be named with each of them
   * @param key what openssl is to make for it
   */
  constructor(name: string, sections: Sections = {}, above?: OpensslAuthority, key = P_256) {
    const all: Sections = {
      ca: ['default_ca = own'],
      own: [
        `database = ${this.path('index.txt')}`,
        `new_certs_dir = ${this.folder}`,
        `certificate = ${this.path('ca.pem')}`,
        `private_key = ${this.path('ca.key')}`,
        'rand_serial = yes',
        'unique_subject = no',
        'default_md = default',
        `default_startdate = ${yesterday()}`,
        'default_days = 30',
        'default_crl_days = 1',
        'policy = names',
      ],
      names: ['commonName = supplied'],
      authority: ['basicConstraints = critical, CA:true'],
      responder: ['extendedKeyUsage = critical, OCSPSigning'],
      plain: ['basicConstraints = CA:false'],
      ...sections,
    };
    const text = Object.entries(all).map(([section, lines]) => `[${section}]\n${lines.join('\n')}\n`);
    writeFileSync(this.path('ca.cnf'), text.join('\n'));
    writeFileSync(this.path('index.txt'), '');
    if (above) {
      above.issue(name, 'authority', this.folder, 'ca');
    } else {
      const subject = ['-subj', `/CN=${name}`, '-days', '30'];
      this.run('req', '-x509', ...newKey(this.path('ca.key'), key), ...subject, '-out', this.path('ca.pem'));
    }
  }

  get certificate(): Buffer {
    return this.read('ca');
  }

  /** The DER of a certificate that lies here. */
  read(name: string): Buffer {
    return this.run('x509', '-in', this.path(`${name}.pem`), '-outform', 'DER');
  }

  /** Writes certificate and key under the subject's name, unless told another one. */
  issue(subject: string, section: string, folder = this.folder, file = subject): Buffer {
    const request = join(folder, `${file}.csr`);
    const certificate = join(folder, `${file}.pem`);
    this.run(
      'req',
      '-new',
      ...newKey(join(folder, `${file}.key`)),
      '-subj',
      `/CN=${subject}`,
      '-out',
      request,
    );
    this.ca('-batch', '-notext', '-extensions', section, '-in', request, '-out', certificate);
    return this.run('x509', '-in', certificate, '-outform', 'DER');
  }

  revoke(name: string, reason?: string): void {
    this.ca('-revoke', this.path(`${name}.pem`), ...(reason ? ['-crl_reason', reason] : []));
  }

  /** Enters certificates that nobody has seen. */
  revokeUnseen(count: number): void {
    const lines = Array.from({ length: count }, (_, i) => {
      const serial = (i + 0x10000000).toString(16).toUpperCase();
      return `R\t360101000000Z\t260101000000Z,keyCompromise\t${serial}\tunknown\t/CN=${i}\n`;
    });
    writeFileSync(this.path('index.txt'), lines.join(''), { flag: 'a' });
  }

  revocationList(section?: string): Buffer {
    const list = this.path('list.pem');
    this.ca('-gencrl', ...(section ? ['-crlexts', section] : []), '-out', list);
    return this.run('crl', '-in', list, '-outform', 'DER');
  }

  /** What openssl's responder answers. `signer` is one of the certificates of `from`, or that authority itself. */
  answer(request: Buffer, signer = 'ca', options: string[] = [], from: OpensslAuthority = this): Buffer {
    const [asked, answered] = [this.path('request.der'), this.path('response.der')];
    writeFileSync(asked, request);
    const key = ['-rsigner', from.path(`${signer}.pem`), '-rkey', from.path(`${signer}.key`)];
    const authority = ['-index', this.path('index.txt'), '-CA', this.path('ca.pem')];
    this.run('ocsp', ...authority, ...key, '-reqin', asked, '-respout', answered, ...options);
    return readFileSync(answered);
  }

  /** A question about one of its certificates, without a nonce. */
  question(name: string): Buffer {
    const asked = this.path('question.der');
    const about = ['-issuer', this.path('ca.pem'), '-cert', this.path(`${name}.pem`)];
    this.run('ocsp', ...about, '-no_nonce', '-reqout', asked);
    return readFileSync(asked);
  }

  path(file: string): string {
    return join(this.folder, file);
  }

  private ca(...args: string[]): void {
    this.run('ca', '-config', this.path('ca.cnf'), ...args);
  }

  private run(...args: string[]): Buffer {
    return execFileSync('openssl', args, { stdio: 'pipe' });
  }
}

const P_256 = ['ec', '-pkeyopt', 'ec_paramgen_curve:P-256'];

const newKey = (file: string, key = P_256) => ['-newkey', ...key, '-noenc', '-keyout', file];

/** So that a test can turn the clock back, too. */
function yesterday(): string {
  const [date] = new Date(Date.now() - 86_400_000).toISOString().split('T');
  return `${date!.replaceAll('-', '')}000000Z`;
}
