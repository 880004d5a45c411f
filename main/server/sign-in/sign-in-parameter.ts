import { SystemType } from '../../../common/enums';
import { t } from '../../locales';

/** What somebody signs in for: a first registration, one that has expired, or only the user's record. */
export type UseCase = 'NEW' | 'REAUTH' | 'SYNCUSER';

export interface SignInParameter {
  type: 'sso';
  /** Address of the web service. */
  hostUrl: string;
  /** A `SystemType`. */
  systemType?: string;
  accountId?: string;
  /** Links can name it in place of the account. Nothing uses it. */
  domain?: string;
  /** "NEW" when absent. */
  useCase?: UseCase;
  /** The registration that "REAUTH" replaces. */
  currentDeviceId?: string;
  /** Whose record "SYNCUSER" reads anew. */
  userId?: string;
}

/** Reads a link that asks to sign in. Throws a text for the user. */
export function parseSignInLink({ searchParams }: URL): SignInParameter {
  const get = (name: string) => searchParams.get(name) || undefined;
  if (get('type') !== 'sso') throw new Error("Invalid URL: only 'sso' supported in 'type'");
  const [hostUrl, accountId, domain] = [get('hostUrl'), get('accountId'), get('domain')];
  const systemType = get('systemType')?.toUpperCase();
  if (!hostUrl) throw new Error(t('error.auth.invalid-url.host-url-required'));
  if (!accountId && !domain) throw new Error(t('error.auth.invalid-url.account-or-domain_required'));
  if (systemType && !Object.values<string>(SystemType).includes(systemType)) {
    throw new Error(t('error.auth.invalid-url.unsupported-system-type'));
  }
  return { type: 'sso', hostUrl, systemType, accountId, domain };
}
