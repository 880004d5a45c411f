import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { HkwWebClient } from '../../server/client/hkw-web-client';

const log = Logger.getLogger('CertOpsBase');

/** The web service that offers the profile, once it has said that it works. Throws the text for the user. */
export async function connect(profileId: string): Promise<HkwWebClient> {
  const client = await HkwWebClient.fromProfileId(profileId);
  try {
    const health = await client?.health.getHealth();
    if (client && health?.status === 'UP') return client;
    log.error(`connect():health = ${JSON.stringify(health)}`);
  } catch (error) {
    log.error(`connect():${Misc.getErrMsg(error)}`);
  }
  throw new Error(t('error.cannot-connect-to-server', { server: client?.hostUrl ?? '' }));
}
