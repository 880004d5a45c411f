/*
 * Shows the label of a token in an input that can't be edited.
 */
import { useTranslation } from 'react-i18next';
import type { TokenDto } from '../../../foundation/records/token-dto';
import { Input } from '../../../kit';

/** Says which token the dialog is about. */
export function TokenLabel({ token }: { token: TokenDto }) {
  const { t } = useTranslation();
  return <Input label={t('token.label')} value={token.tokenInfo.label} readOnly disabled />;
}
