import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { CertReqInfoGenError } from '../request-contents/cert-req-info-gen-error';

/** The text for the user. */
export function getErrorMessage(error: unknown): string {
  if (!(error instanceof CertReqInfoGenError)) return Misc.getErrMsg(error);
  const attrName = error.attribute?.name ?? error.error;
  const parameters = { attrName, interpolation: { escapeValue: false } };
  switch (error.errorCode) {
    case 'MalformedProfile':
      return t('error.csr-gen.malformed-profile', parameters);
    case 'NotFoundRequiredUserInput':
      return t('error.csr-gen.missing-required-input', parameters);
    case 'NotFoundRequiredUserInfo':
      return t('error.csr-gen.missing-required-user-info', parameters);
    case 'MultipleUserInfoValues':
      return t('error.csr-gen.multiple-user-info-values', parameters);
    case 'NotFoundReference':
      return t('error.csr-gen.missing-reference', parameters);
    case 'InvalidValue': {
      const reason = attrName.startsWith('securityIdentifier') ? t('error.csr-gen.invalid.sid') : '';
      return t('error.csr-gen.invalid-value', parameters) + reason;
    }
  }
}
