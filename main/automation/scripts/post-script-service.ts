import type { ScriptInfo } from '../../../common/cert-profile';
import type { PostActionOptions, PostActionOutcome, PostActionParameter } from '../../../common/post-action';
import type { Result } from '../../../common/result';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { Service } from '../../core/service';
import { t } from '../../locales';
import { PostActionManager } from './post-action-manager';
import { settleRerunNotification } from './rerun-notices';

const log = Logger.getLogger('PostScriptService');

/** Lets windows and clients of the local API run the scripts of a certificate again. */
export class PostScriptService extends Service {
  static override readonly getInstance = once(
    () => new PostScriptService(ConfigManager.getInstance().getServiceConfig('PostScriptService')),
  );

  /** Never throws. The results stand in the order in which the actions ran. */
  runPostActions(
    tokenId: string,
    certId: string,
    actions: PostActionParameter[],
  ): Promise<Result & { results: PostActionOutcome[] }> {
    return this.lock.acquire(this.name, async () => {
      try {
        const certificate = CertMgmtService.getInstance().get(certId, tokenId);
        if (!certificate) throw new Error(t('error.postscript.target-cert-not-found'));
        const results = await PostActionManager.getInstance().runPostActions(tokenId, certificate, actions);
        settleRerunNotification(certificate.spkiHash);
        if (!results.every(({ success }) => success)) {
          return { success: false, error: t('error.postscript.failed-to-execute'), results };
        }
        return { success: true, error: '', results };
      } catch (error) {
        log.error(`runPostActions():${Misc.getErrMsg(error)}`);
        return { success: false, error: Misc.getErrMsg(error), results: [] };
      }
    });
  }

  /** One script, whose own error tells why it failed. */
  async runScript(
    tokenId: string,
    certId: string,
    actionConfig: ScriptInfo,
    options?: PostActionOptions,
  ): Promise<Result> {
    const { success, error, results } = await this.runPostActions(tokenId, certId, [
      { actionConfig, options },
    ]);
    return { success, error: success ? '' : (results[0]?.error ?? error) };
  }
}
