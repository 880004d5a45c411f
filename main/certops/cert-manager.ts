import type { CertOpsResult } from '../../common/cert-ops-result';
import type { CertStatusResult } from '../../common/revocation';
import type { DesktopWindow } from '../../platform/desktop/types';
import { Logger } from '../core/logger';
import { Manager } from '../core/manager';
import type { Certificate } from '../pki/certificate';
import type { BaseToken } from '../token/base-token';
import { TokenManager } from '../token/token-manager';
import { OperationWindow } from './operation-window';
import { CertEnrollImpl } from './operations/cert-enroll-impl';
import { CertRecoverImpl } from './operations/cert-recover-impl';
import { CertRenewImpl } from './operations/cert-renew-impl';
import type { EnrollChoice } from './operations/enroll';
import { resume } from './operations/resume';
import { getStatus } from './revocation/cert-status';
import type { RepeatChoice } from './types';

const log = Logger.getLogger('CertManager');

/** A token's certificates on their way into the registry. */
interface Reading {
  token: BaseToken;
  /** Ids of certificates that were deleted meanwhile. */
  deleted: Set<string>;
}

/**
 * The certificates of all tokens. The records are the tokens' own, not copies. Whoever wants a new certificate begins
 * here too.
 */
export class CertManager extends Manager {
  private static instance: CertManager | undefined;

  /** By token and certificate: two YubiKeys give their certificates the same ids. */
  readonly certificates = new Map<string, Certificate>();
  /** Whatever empties the registry takes out those that began before it. What they bring is outdated. */
  private readonly readings = new Set<Reading>();
  private readonly operationWindow = new OperationWindow();

  static getInstance(): CertManager {
    CertManager.instance ??= new CertManager();
    return CertManager.instance;
  }

  private constructor() {
    super();
    this.setName('CertManager');
  }

  /** Reads all tokens anew. Never throws: what was read before a failure stays. */
  async load(): Promise<void> {
    this.status = 'ACTIVE';
    this.certificates.clear();
    this.readings.clear();
    await this.readAll(TokenManager.getInstance().getTokens());
  }

  /** Reads one token anew. Its certificates then stand last. Never throws. */
  async loadByTokenHash(tokenHash: string): Promise<void> {
    this.deleteByTokenHash(tokenHash);
    const tokens = TokenManager.getInstance().getTokens();
    const found = tokens.filter(({ hash }) => hash !== '' && hash === tokenHash);
    if (found.length === 0) log.warn(`loadByTokenHash():No token has the hash ${tokenHash}`);
    await this.readAll(found);
  }

  /** Gives how many certificates left. */
  deleteByTokenHash(tokenHash: string): number {
    for (const reading of this.readings) {
      if (reading.token.hash === tokenHash) this.readings.delete(reading);
    }
    const { size } = this.certificates;
    for (const [key, certificate] of this.certificates) {
      if (certificate.tokenHash === tokenHash) this.certificates.delete(key);
    }
    return size - this.certificates.size;
  }

  /** True also for a record that is just being read anew: it won't come back. */
  delete(certId: string, tokenId?: string): boolean {
    const certificate = this.get(certId, tokenId);
    if (certificate) return this.certificates.delete(keyOf(certificate.tokenHash, certId));
    const readings = [...this.readings].filter(({ token }) => !tokenId || token.id === tokenId);
    for (const { deleted } of readings) deleted.add(certId);
    return readings.length > 0;
  }

  /** Only `tokenId` tells which certificate is meant when several tokens have one with this id. */
  get(certId: string, tokenId?: string): Certificate | undefined {
    const named = [...this.certificates.values()].filter(({ id }) => id === certId);
    return named.length > 1 ? named.find((certificate) => certificate.tokenId === tokenId) : named[0];
  }

  /** Numbers the records from 1. */
  getAll(): Certificate[] {
    const all = [...this.certificates.values()];
    for (const [position, certificate] of all.entries()) certificate.index = position + 1;
    return all;
  }

  getCertsByTokenHash(tokenHash: string): Certificate[] {
    return [...this.certificates.values()].filter((certificate) => certificate.tokenHash === tokenHash);
  }

  getCertByMid(mid: string): Certificate | undefined {
    return this.find('mid', mid);
  }

  getCertByThumbPrintSha256(thumbprintSha256: string): Certificate | undefined {
    return this.find('thumbprintSha256', thumbprintSha256);
  }

  getCertBySpkiHash(spkiHash: string): Certificate | undefined {
    return this.find('spkiHash', spkiHash);
  }

  /** Whether the certificate still counts, asked anew of everybody who may know. Never throws. */
  getStatus(certificate: Certificate): Promise<CertStatusResult> {
    return getStatus(certificate);
  }

  /** The window in which the user enrolls, renews, recovers or resumes, while it is open. */
  get dialog(): DesktopWindow | undefined {
    return this.operationWindow.window;
  }

  openDialog(...page: Parameters<OperationWindow['open']>): Promise<boolean> {
    return this.operationWindow.open(...page);
  }

  reSizeDialog(width?: number, height?: number): void {
    this.operationWindow.resize(width, height);
  }

  closeDialog(): boolean {
    this.operationWindow.close();
    return true;
  }

  enroll(choice: EnrollChoice): Promise<CertOpsResult> {
    return new CertEnrollImpl(this).enroll(choice);
  }

  enrollCheck(): Promise<void> {
    return new CertEnrollImpl(this).check();
  }

  renew(choice: RepeatChoice): Promise<CertOpsResult> {
    return new CertRenewImpl(this).renew(choice);
  }

  renewCheck(): Promise<void> {
    return new CertRenewImpl(this).check();
  }

  /** Renews what had to wait for a token. */
  autoRenewPending(): Promise<void> {
    return new CertRenewImpl(this).autoRenewPending();
  }

  recover(choice: RepeatChoice): Promise<CertOpsResult> {
    return new CertRecoverImpl(this).recover(choice);
  }

  recoverCheck(): Promise<void> {
    return new CertRecoverImpl(this).check();
  }

  resume(choice: RepeatChoice): Promise<CertOpsResult> {
    return resume(this, choice);
  }

  private find(field: 'mid' | 'thumbprintSha256' | 'spkiHash', value: string): Certificate | undefined {
    return [...this.certificates.values()].find((certificate) => certificate[field] === value);
  }

  private async readAll(tokens: readonly BaseToken[]): Promise<void> {
    try {
      for (const token of tokens) await this.read(token);
    } catch (error) {
      log.error(`readAll():Caught Exception = ${error}`);
    }
  }

  private async read(token: BaseToken): Promise<void> {
    // It opens no session yet, and the failure would stand in the log at every start.
    if (token.status === 'UNINITIALIZED') return;
    const reading: Reading = { token, deleted: new Set() };
    this.readings.add(reading);
    const found = await token.loadCertificates();
    if (!this.readings.delete(reading)) return;
    for (const [id, certificate] of found) {
      if (!reading.deleted.has(id)) this.certificates.set(keyOf(token.hash, id), certificate);
    }
  }
}

const keyOf = (tokenHash: string, certId: string) => `${tokenHash} ${certId}`;
