import { t } from '../../locales';
import { RefusalError } from './refusal-error';

/** The web service doesn't know the device certificate, or no longer accepts it. */
export class UnauthorizedError extends RefusalError {
  override readonly name = 'Unauthorized';

  constructor() {
    super(t('error.hkw-web.unauthorized'), '401');
  }
}
