import { t } from '../../locales';

/** The web service doesn't know the device certificate, or no longer accepts it. */
export class UnauthorizedError extends Error {
  override readonly name = 'Unauthorized';

  constructor() {
    super(t('error.hkw-web.unauthorized'));
  }
}
