import type { CertProfileRecord } from '../../../common/cert-profile';
import { BaseCache } from '../../core/cache';
import type { Key } from '../../pkcs11/keys/key';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../../token/base-token';
import { findKeys, needCrypto, readPlace, removeKeys } from '../../token/ops/keys-in-place';
import { reopen } from '../../token/ops/login';
import { findYubiKeySlot, yubiKeyObjectId } from '../../token/ops/yubikey-slots';
import { assertSameCard } from '../../token/same-card';
import { getSlot } from './key-stores';

/** A key that the program makes in a place, as long as the web service hasn't issued its certificate. */
interface BegunKey {
  purpose: string;
  /** Tells its request from all others. On the token the key has the id of its place. */
  keyId: string;
  /** What lay there before, unless it was of an earlier try. */
  before?: string;
  /** Absent until the key is made. */
  publicKey?: string;
  /** It has been removed. Yubico's library deletes only certificates, so the key can come to light again. */
  isDiscarded?: boolean;
}

const begunKeys = new BaseCache<BegunKey>('begunKeys');

/**
 * One of the places that a YubiKey has. Each holds one key, and the next one destroys it. So what the program does by
 * itself takes a place only when nothing is lost by it.
 */
export class KeyPlace {
  private readonly objectId: Buffer;
  private readonly id: string;

  private constructor(
    private readonly token: BaseToken,
    readonly slot: string,
  ) {
    this.objectId = yubiKeyObjectId(slot);
    this.id = `${token.hash} ${slot}`;
  }

  /** Where the keys of a profile go; other tokens have no places. */
  static find(token: BaseToken, profile: CertProfileRecord): KeyPlace | undefined {
    const slot = getSlot(token, profile);
    return slot === undefined ? undefined : new KeyPlace(token, slot);
  }

  /** Where the key lies: the profile may name another place by now. */
  static ofKey(token: BaseToken, { mid }: Key): KeyPlace {
    const slot = findYubiKeySlot(mid);
    if (slot === undefined) throw new Error('Unknown Slot for YubiKey');
    return new KeyPlace(token, slot);
  }

  /**
   * Whether no key lies here, or one that is to be replaced, or one that was left of an earlier try.
   *
   * @param purpose id of the profile, or of the web service's record of the certificate that is to be renewed
   */
  async isFree(purpose: string, replaced: readonly Certificate[] = []): Promise<boolean> {
    if (!(await this.looksFree(purpose, replaced))) return false;
    // The library shows what lay there when its first session began. Other programs may have made keys since.
    await reopen(this.token);
    await this.token.loadCertificates();
    return this.looksFree(purpose, replaced);
  }

  private async looksFree(purpose: string, replaced: readonly Certificate[]): Promise<boolean> {
    if (this.readKey() === '' || this.isLeft(purpose)) return true;
    const keys = await Promise.all(replaced.map((each) => this.token.findKeyByCert('public', each)));
    return keys.some((key) => key?.mid === this.objectId.toString('hex'));
  }

  /** What tells the key here from any other. */
  readKey(): string {
    return readPlace(needCrypto(this.token).session, this.objectId);
  }

  /** Makes a key here, and remembers what for. */
  async fill<T>(purpose: string, keyId: string, makeKey: () => Promise<T>): Promise<T> {
    assertSameCard(this.token);
    const before = this.isLeft(purpose) ? undefined : this.readKey();
    this.remember({ purpose, keyId, before });
    const outcome = await makeKey();
    const publicKey = this.readKey();
    if (publicKey === before) this.settle();
    else this.remember({ purpose, keyId, publicKey });
    return outcome;
  }

  /** Removes the key that was made here, unless another one has taken its place. Never throws. */
  async empty(keyId: string): Promise<void> {
    const begun = begunKeys.get(this.id);
    if (begun?.keyId !== keyId) return;
    const isRemoved = await removeKeys(this.token, this.objectId, () => this.hasBegunKey(keyId));
    if (isRemoved) this.remember({ ...begun, isDiscarded: true });
  }

  /** Whether the key that was made here still lies here. */
  hasBegunKey(keyId: string): boolean {
    const begun = begunKeys.get(this.id);
    return begun?.keyId === keyId && !begun.isDiscarded && begun.publicKey === this.readKey();
  }

  /** The key here counts from now on, or is gone. */
  settle(): void {
    begunKeys.remove(this.id);
    begunKeys.save();
  }

  private remember(begun: BegunKey): void {
    begunKeys.set(this.id, begun);
    begunKeys.save();
  }

  private isLeft(purpose: string): boolean {
    const begun = begunKeys.get(this.id);
    if (!begun) return false;
    const { publicKey, before, isDiscarded } = begun;
    // It is of no use to anybody, unless somebody has got a certificate for it since.
    if (isDiscarded) return this.readKey() === publicKey && !this.hasCertificate();
    if (begun.purpose !== purpose) return false;
    if (publicKey !== undefined) return this.readKey() === publicKey;
    // The program ended while it made the key. The user may have put his own there since.
    return this.readKey() !== before && !this.hasCertificate();
  }

  /** Whether the key here has one, by the last listing. */
  private hasCertificate(): boolean {
    const place = this.objectId.toString('hex');
    return [...this.token.certificates.values()].some(({ mid, publicKeyId }) => mid === place && publicKeyId);
  }
}

export const hasKeys = (token: BaseToken, id: Buffer) => findKeys(needCrypto(token).session, id).length > 0;
