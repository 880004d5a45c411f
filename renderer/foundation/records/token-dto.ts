import { KeyStoreIds, KeyTypeStr, UserType } from '../../../common/enums';
import { canResetPin, type TokenRecord } from '../../../common/token';
import { recordClass } from './record-class';
import * as algorithms from './token-algorithms';

/** PKCS#11: the user's PIN is still the one that the token came with, or has expired. */
const CKF_USER_PIN_TO_BE_CHANGED = 0x80000;

/** Some cards have no serial number. */
const numberOf = ({ serialNumber, label }: TokenRecord['tokenInfo']) => serialNumber || label;

/** A token as the screens work with it. */
export class TokenDto extends recordClass<TokenRecord>() {
  /**
   * The same one in another list. Cards move up when one before them is pulled out. Elsewhere an initialisation changes the
   * serial number.
   */
  findIn(tokens: readonly TokenDto[]): TokenDto | undefined {
    const { id, keyStoreId, removable, tokenInfo } = this;
    const alike = tokens.filter(
      (each) =>
        each.keyStoreId === keyStoreId &&
        (removable ? numberOf(each.tokenInfo) === numberOf(tokenInfo) : each.id === id),
    );
    return alike.find((each) => each.id === id) ?? alike[0];
  }

  isQRE(): boolean {
    return this.id.includes(KeyStoreIds.PWK);
  }

  isHVL(): boolean {
    return this.id.includes(KeyStoreIds.HVSWKS);
  }

  isYubiKey(): boolean {
    return this.id.includes(KeyStoreIds.YUBIKEY);
  }

  isEtoken(): boolean {
    return this.id.includes(KeyStoreIds.ETOKEN);
  }

  /** A store of the operating system. */
  isOSKS(): boolean {
    return this.id.includes(KeyStoreIds.MACOS) || this.id.includes(KeyStoreIds.WINOS);
  }

  isTPM(): boolean {
    return this.id.includes(KeyStoreIds.TPM);
  }

  isANV(): boolean {
    return this.id.includes(KeyStoreIds.ANV);
  }

  isHwToken(): boolean {
    return this.type === 'HWToken';
  }

  canExportPrivKey(): boolean {
    return this.isHVL() || this.isOSKS();
  }

  allowKeyExport(format: string): boolean {
    return this.keyStorePolicy.exportFormats.includes(format);
  }

  /** Only the software key store can be seen without its PINs. */
  isInitialized(): boolean {
    return !this.isHVL() || this.status !== 'UNINITIALIZED';
  }

  loginEnabled(): boolean {
    return this.isInitialized() && !this.isOSKS() && !this.isANV() && this.loginSessionValidity > 0;
  }

  isLoggedIn(): boolean {
    return this.loginUser !== UserType.UNKNOWN;
  }

  allowChangePIN(): boolean {
    return this.isInitialized() && canResetPin(this.id);
  }

  /** A token that wants a new PIN first lets nobody log in. */
  mustChangePIN(): boolean {
    return this.allowChangePIN() && (this.tokenInfo.flags & CKF_USER_PIN_TO_BE_CHANGED) !== 0;
  }

  allowResetPIN(): boolean {
    return this.allowChangePIN();
  }

  policyEnabled(): boolean {
    return false;
  }

  showPieChart(): boolean {
    return this.isHwToken() && this.isEtoken();
  }

  /** The key families that the token can generate, with their sizes. */
  getAvailableKeyTypeInfos(): algorithms.KeyTypeInfo[] {
    return algorithms.keyTypeInfos(this.mechanism);
  }

  getAvailableKeyTypeInfo(type: KeyTypeStr): Omit<algorithms.KeyTypeInfo, 'keyType'> | null {
    const info = this.getAvailableKeyTypeInfos().find(({ keyType }) => keyType === type);
    return info ? { minKeySize: info.minKeySize, maxKeySize: info.maxKeySize } : null;
  }

  getAvailableHashAlgo(): string[] {
    return algorithms.hashAlgorithms(this.mechanism);
  }

  /** The signing families for this kind of key, pre-hash forms included. */
  getAvailableSignAlgo(keyType: KeyTypeStr, isFips = false): string[] {
    return algorithms.signFamilies(this.mechanism, keyType, isFips);
  }

  /** The name of a signing family with a digest; empty when the two don't go together. */
  getSignAlgoName(hashAlgo: string, signAlgo: string, isRSAPSSSupported: boolean): string {
    return algorithms.signAlgorithmName(hashAlgo, signAlgo, isRSAPSSSupported);
  }

  getAvailableEncryptionAlgo(keyType: KeyTypeStr): string[] {
    return keyType === KeyTypeStr.RSA ? algorithms.rsaEncryptions(this.mechanism) : [];
  }
}
