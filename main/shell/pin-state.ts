import { KeyStoreIds, UserType } from '../../common/enums';
import { canResetPin } from '../../common/token';
import { CKF, CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import type { Caller } from '../core/caller';
import { Logger } from '../core/logger';
import { t } from '../locales';
import type { TokenInfo } from '../pkcs11/token-info';

const log = Logger.getLogger('PINDialog');

/** PKCS#11: the user's PIN has been entered wrongly, has one try left, is locked. The administrator's come 4 bits on. */
const USER_PIN_FLAGS = 0x70000;
const SO_SHIFT = 4;

/** How near the PIN that somebody asks for is to being locked. */
export class PinState {
  /** Not every token says it in its flags. */
  private wasFoundLocked = false;

  constructor(
    private readonly token: TokenInfo,
    private readonly tokenId: string,
    private readonly userType: UserType,
    private readonly caller: Caller,
  ) {}

  get isLocked(): boolean {
    return this.wasFoundLocked || (this.flags & CKF.USER_PIN_LOCKED) !== 0;
  }

  /**
   * A page or a check can have the window opened while the user writes, and each word would count as a PIN. So the last
   * try belongs to windows that he opens himself.
   */
  get isSpared(): boolean {
    return this.caller.kind !== 'user' && !this.isLocked && (this.flags & CKF.USER_PIN_FINAL_TRY) !== 0;
  }

  /** Says what helps, where the program can do it. */
  get lockedText(): string {
    const { label } = this.token;
    if (this.isSpared) return t('error.pin-last-try', { label });
    return t(canResetPin(this.tokenId) ? 'error.pin-locked' : 'error.ckr.pin-locked', { label });
  }

  /**
   * The token's flags, with the state of the PIN that is asked for where that of the user's stands: the administrator's
   * PIN may be locked while the user's is not, and the other way round. On a YubiKey they are the same.
   */
  get flags(): number {
    const { flags } = this.token;
    const isOfOfficer = this.userType === UserType.SO && !this.tokenId.includes(KeyStoreIds.YUBIKEY);
    const pinFlags = (isOfOfficer ? flags >> SO_SHIFT : flags) & USER_PIN_FLAGS;
    return (flags & ~(USER_PIN_FLAGS | (USER_PIN_FLAGS << SO_SHIFT))) | pinFlags;
  }

  refresh(): void {
    try {
      this.token.update();
    } catch (error) {
      log.debug(`refresh():${error}`);
    }
  }

  /** After a PIN that the token has refused. */
  learnFrom(error: unknown): void {
    this.refresh();
    if (error instanceof Pkcs11Error && error.code === CKR.PIN_LOCKED) this.wasFoundLocked = true;
  }
}
