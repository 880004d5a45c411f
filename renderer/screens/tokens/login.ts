/*
 * Logs a token in or out through the IPC client and reports the outcome in a toast. Both handlers
 * take the token and the tools of the screen, and catch what the client call throws, so a failed
 * call ends in an error toast instead of a rejected promise.
 */
import { UserType } from '../../../common/enums';
import { IPCException } from '../../foundation/client/ipc-exception';
import { Misc } from '../../foundation/misc';
import type { TokenDto } from '../../foundation/records/token-dto';
import { traced } from '../../foundation/traced';
import type { ScreenTools } from '../../foundation/use-screen-tools';

type Click = (token: TokenDto, tools: ScreenTools) => Promise<void>;

/** The main process asks for the PIN in a window of its own. */
export const clickLoginToken: Click = traced(
  'CertPageUtil.clickLoginToken',
  async (token, { client, t, pushToast }) => {
    const title = t('token.login.title');
    try {
      const userType = token.isYubiKey() ? UserType.SO : UserType.USER;
      await client.login(token.id, userType, '');
      const message = t('token.login.msg.success', { validity: token.loginSessionValidity });
      pushToast({ type: 'Success', title, message });
    } catch (error) {
      // A refusal shows its own text, or the general login text when that is empty. Other errors
      // show as an internal error, without their own text.
      const isRefusal = error instanceof IPCException && error.isRefusal;
      const message = isRefusal ? error.what || t('token.login.msg.failed') : t('error.internal-err');
      pushToast({ type: 'Error', title, message });
    }
  },
);

export const clickLogoutToken: Click = traced(
  'CertPageUtil.clickLogoutToken',
  async (token, { client, t, pushToast }) => {
    const title = t('token.logout.title');
    try {
      await client.logout(token.id, UserType.USER);
      pushToast({ type: 'Success', title, message: t('token.logout.msg.success') });
    } catch (error) {
      // An IPCException with an empty text would leave the toast without a message, so it gets the
      // fixed one.
      const isSilent = error instanceof IPCException && !error.what;
      const message = isSilent ? t('token.logout.msg.failed') : Misc.getErrMsg(error);
      pushToast({ type: 'Error', title, message });
    }
  },
);
