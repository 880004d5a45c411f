import type { CertOpsResult } from '../../common/cert-ops-result';
import { KeyStoreIds } from '../../common/enums';
import type { CertStatusResult } from '../../common/revocation';
import type { DesktopWindow } from '../../platform/desktop/types';
import type { Caller } from '../core/caller';
import { Logger } from '../core/logger';
import { Manager } from '../core/manager';
import { once } from '../core/once';
import type { Certificate } from '../pki/certificate';
import type { BaseToken } from '../token/base-token';
import { TokenManager } from '../token/token-manager';
import { type OperationPage, OperationWindow } from './operation-window';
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
  static readonly getInstance = once(() => new CertManager());

  /** By token and certificate: two YubiKeys give their certificates the same ids. */
  readonly certificates = new Map<string, Certificate>();
  /** Under way, in the order in which they began. What one brings is outdated once a later one has ended. */
  private readonly readings = new Set<Reading>();
  readonly operationWindow = new OperationWindow();

  /**
   * Reads all tokens anew. Until then their former records hold: whoever looks meanwhile would take a certificate for
   * lost. Never throws.
   */
  async load(): Promise<void> {
    this.status = 'ACTIVE';
    const tokens = TokenManager.getInstance().getTokens();
    const here = new Set(tokens.map(({ hash }) => hash));
    const known = [...this.certificates.values()].map(({ tokenHash }) => tokenHash);
    const awaited = [...this.readings].map(({ token }) => token.hash);
    for (const hash of [...known, ...awaited]) if (!here.has(hash)) this.deleteByTokenHash(hash);
    await this.readAll(tokens);
  }

  /** Reads one token anew. Its certificates then stand last. Never throws. */
  async loadByTokenHash(tokenHash: string): Promise<void> {
    const tokens = TokenManager.getInstance().getTokens();
    const found = tokens.filter(({ hash }) => hash !== '' && hash === tokenHash);
    if (found.length === 0) {
      log.warn(`loadByTokenHash():No token has the hash ${tokenHash}`);
      this.deleteByTokenHash(tokenHash);
    }
    await this.readAll(found);
  }

  /** Gives how many certificates left. */
  deleteByTokenHash(tokenHash: string): number {
    for (const reading of this.readingsOf(tokenHash)) this.readings.delete(reading);
    return this.dropRecords(tokenHash);
  }

  /** A reading under way won't bring it back. */
  delete(certId: string, tokenId?: string): boolean {
    const certificate = this.get(certId, tokenId);
    if (!certificate) return false;
    for (const { deleted } of this.readingsOf(certificate.tokenHash)) deleted.add(certId);
    return this.certificates.delete(keyOf(certificate.tokenHash, certId));
  }

  /**
   * Cards give their certificates the same ids. So with `tokenId` it is never another card's, also while the one that is
   * meant is gone. Elsewhere an id alone tells which certificate is meant.
   */
  get(certId: string, tokenId?: string): Certificate | undefined {
    const named = [...this.certificates.values()].filter(({ id }) => id === certId);
    const [only, ...others] = named;
    const isSure = others.length === 0 && !(tokenId && only?.keyStoreType === 'HWToken');
    return isSure ? only : named.find((certificate) => certificate.tokenId === tokenId);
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

  /** That of `tokenHash`, where this token has it. */
  getCertByThumbPrintSha256(thumbprintSha256: string, tokenHash?: string): Certificate | undefined {
    return this.find('thumbprintSha256', thumbprintSha256, tokenHash);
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

  get dialogOpener(): Caller | undefined {
    return this.operationWindow.opener;
  }

  openDialog(page: OperationPage): Promise<boolean> {
    return this.operationWindow.open(page);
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

  /** Goes on with the renewals and recoveries that had to wait for a token. */
  async autoRenewPending(): Promise<void> {
    await new CertRenewImpl(this).autoRenewPending();
    await new CertRecoverImpl(this).finishPending();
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

  /** Windows puts a copy of each certificate on a card into its own store, which is listed first: it comes last here. */
  private find(
    field: 'mid' | 'thumbprintSha256' | 'spkiHash',
    value: string,
    tokenHash?: string,
  ): Certificate | undefined {
    let other: Certificate | undefined;
    // Without a copy of the list: a check asks once for each record of the web service.
    for (const certificate of this.certificates.values()) {
      if (certificate[field] !== value) continue;
      if (tokenHash ? certificate.tokenHash === tokenHash : !isOfSystemStore(certificate)) return certificate;
      other ??= certificate;
    }
    return other;
  }

  private async readAll(tokens: readonly BaseToken[]): Promise<void> {
    try {
      for (const token of tokens) await this.read(token);
    } catch (error) {
      log.error(`readAll():Caught Exception = ${error}`);
    }
  }

  private async read(token: BaseToken): Promise<void> {
    const reading: Reading = { token, deleted: new Set() };
    this.readings.add(reading);
    // A token without a PIN opens no session yet, and the failure would stand in the log at every start.
    const found = token.status === 'UNINITIALIZED' ? [] : await token.loadCertificates();
    const underWay = this.readingsOf(token.hash);
    const position = underWay.indexOf(reading);
    if (position < 0) return;
    for (const outdated of underWay.slice(0, position + 1)) this.readings.delete(outdated);
    this.dropRecords(token.hash);
    for (const [id, certificate] of found) {
      if (!reading.deleted.has(id)) this.certificates.set(keyOf(token.hash, id), certificate);
    }
  }

  private dropRecords(tokenHash: string): number {
    const { size } = this.certificates;
    for (const [key, certificate] of this.certificates) {
      if (certificate.tokenHash === tokenHash) this.certificates.delete(key);
    }
    return size - this.certificates.size;
  }

  private readingsOf(tokenHash: string): Reading[] {
    return [...this.readings].filter(({ token }) => token.hash === tokenHash);
  }
}

/** The TPM counts as a platform too, but its keys are its own. */
const isOfSystemStore = ({ keyStoreType, keyStoreId }: Certificate) =>
  keyStoreType === 'Platform' && keyStoreId !== KeyStoreIds.TPM;

const keyOf = (tokenHash: string, certId: string) => `${tokenHash} ${certId}`;
