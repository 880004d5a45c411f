import { randomUUID } from 'node:crypto';
import type { ScriptInfo } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import type {
  PostActionOptions,
  PostActionOutcome,
  PostActionParameter,
  PostActionRun,
} from '../../../common/post-action';
import { removeHeldFile } from '../../../platform/host/rename-held';
import type { PostScripts } from '../../certops/certops-hooks';
import { ConfigManager } from '../../core/config/config-manager';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { CMS } from '../../pki/cms';
import { TokenManager } from '../../token/token-manager';
import { DeleteInactiveCertsAction } from './delete-inactive-certs-action';
import { executeScript } from './execute-script';
import { orderOf, PostActionRunCache } from './post-action-run-cache';
import { getScriptEnv } from './script-environment';
import { ScriptFileError } from './script-file';
import { isSystemScript, targetPlatform, validateScriptConfig, writeVerifiedScript } from './verified-script';

const log = Logger.getLogger('PostActionManager');

const LOCK = 'PostActionManagerLock';

const PP_TIMEOUT_MS_DEFAULT = 30_000;
const PP_TIMEOUT_MS_MIN = 1_000;
const PP_TIMEOUT_MS_MAX = 600_000;

type Run = [tokenId: string, certificate: Certificate, action: ScriptInfo, options?: PostActionOptions];

/**
 * Runs what a profile wants done once a certificate is there: scripts that somebody trusted has signed, and actions of
 * the program itself. What fails is kept, so that the user can run it again.
 */
export class PostActionManager implements PostScripts {
  static readonly getInstance = once(() => new PostActionManager());
  private readonly lock = new Lock();
  private readonly cache = PostActionRunCache.getInstance();
  private readonly ending = new AbortController();
  /** Of all lists under way, what has neither failed nor succeeded. */
  private readonly unfinished = new Set<Run>();
  /** The one under way, which has neither failed nor succeeded. */
  private current: ScriptInfo | undefined;

  get platform() {
    return targetPlatform();
  }

  /** Sorts `actions` by their order. The outcomes stand in that order too. */
  async runPostActions(
    tokenId: string,
    certificate: Certificate,
    actions: PostActionParameter[],
  ): Promise<PostActionOutcome[]> {
    actions.sort((a, b) => orderOf({ scriptInfo: a.actionConfig }) - orderOf({ scriptInfo: b.actionConfig }));
    const runs = actions.map(
      ({ actionConfig, options }): Run => [tokenId, certificate, actionConfig, options],
    );
    for (const run of runs) this.unfinished.add(run);
    const outcomes: PostActionOutcome[] = [];
    for (const run of runs) {
      outcomes.push(await this.runAction(...run));
      this.unfinished.delete(run);
    }
    return outcomes;
  }

  /** A script waits until the other programs of the computer find the certificate too. */
  async runAction(...run: Run): Promise<PostActionOutcome> {
    const [tokenId, certificate, action] = run;
    if (this.ending.signal.aborted) return this.keepOutcome(run, interrupted(action));
    if (typeof action.type !== 'string') return this.runProcess(run);
    let hindrance = t('sync-cert-os-store.post-script-sync-error');
    try {
      if (await TokenManager.getInstance().getToken(tokenId).getSyncedStatus(certificate)) {
        return await this.runScript(...run);
      }
    } catch (error) {
      // The card was pulled out.
      hindrance = Misc.getErrMsg(error);
    }
    return this.keepOutcome(run, failure(action, hindrance));
  }

  /**
   * Never throws. Nothing is kept of a script that isn't signed or can't run here: to repeat it would not help. An earlier
   * failure stays on offer: the system can't judge a signature while its network is down.
   */
  async runScript(...run: Run): Promise<PostActionOutcome> {
    const [tokenId, certificate, script] = run;
    try {
      validateScriptConfig(script);
      if (certificate.tokenId !== tokenId) {
        throw new Error("Certificate tokenId doesn't match with the given tokenId");
      }
      return await this.lock.acquire(LOCK, () => this.verifyAndRun(run));
    } catch (error) {
      log.error(`runScript():${script.name}: ${Misc.getErrMsg(error)}`);
      return failure(script, Misc.getErrMsg(error));
    }
  }

  /** The program ends. What it would leave running, or not begin any more, is offered at its next start. */
  async stop(): Promise<void> {
    this.ending.abort();
    // At once: the system's store, a signature or the running script may take longer than the program has.
    for (const run of this.unfinished) this.keepOutcome(run, interrupted(run[2]));
    await this.lock.acquire(LOCK, () => {});
  }

  async setCache(run: PostActionRun): Promise<void> {
    this.cache.keep(run);
  }

  /** In the order in which they should run again. */
  getCachesOfToken(tokenId: unknown): PostActionRun[] {
    const isCurrent = ({ scriptInfo }: PostActionRun) => scriptInfo.id === this.current?.id;
    const runs = this.cache.getAll().filter((run) => run.tokenId === tokenId && !isCurrent(run));
    return runs.sort((a, b) => orderOf(a) - orderOf(b));
  }

  async getCacheBySpkiHash(spkiHash: string): Promise<PostActionRun[]> {
    return this.cache.getBySpkiHash(spkiHash);
  }

  async removeCacheByCertSpkiHash(spkiHash: string): Promise<void> {
    this.cache.drop(this.cache.getBySpkiHash(spkiHash));
  }

  private async verifyAndRun(run: Run): Promise<PostActionOutcome> {
    const [tokenId, certificate, script, options] = run;
    const keep = (outcome: PostActionOutcome) => this.keepOutcome(run, outcome);
    let path = '';
    try {
      path = await writeVerifiedScript(script);
      this.current = script;
      // Until it has ended: nobody else would know of it if the program ended first.
      const unfinished = keep(interrupted(script));
      if (isSystemScript(script)) await trustPublisher(tokenId, script);
      const env = getScriptEnv(certificate, options);
      const { signal: abort } = this.ending;
      if (abort.aborted) return unfinished;
      const limits = { timeout: getScriptTimeout(options), abort };
      return keep(await executeScript(path, script, { env, ...limits }, env.HV_LOCALE));
    } catch (error) {
      if (path || error instanceof ScriptFileError) return keep(failure(script, Misc.getErrMsg(error)));
      throw error;
    } finally {
      this.current = undefined;
      // Whatever becomes of its file, the script has run.
      const note = (error: unknown) => log.warn(`verifyAndRun():${path} stays: ${Misc.getErrMsg(error)}`);
      if (path) await removeHeldFile(path).catch(note);
    }
  }

  private async runProcess(run: Run): Promise<PostActionOutcome> {
    const [tokenId, { id: certId, spkiHash: certSpkiHash }, action, options] = run;
    let outcome = failure(action, t('error.postscript.unknown-error'));
    if (typeof action.type !== 'string' && action.type.processName === 'delete-inactive-certs') {
      const deletion = { tokenId, certId, certSpkiHash, scriptInfo: action, options };
      const { success, error } = await new DeleteInactiveCertsAction(deletion).execute();
      const stdout = t('delete-inactive-cert.success');
      outcome = success
        ? { success, error, id: action.id, exitCode: 0, stdout, stderr: '' }
        : { ...failure(action, error), stderr: error };
    }
    return this.keepOutcome(run, outcome);
  }

  /** A success takes the earlier failure away. */
  private keepOutcome(
    [tokenId, { id: certId, spkiHash: certSpkiHash }, scriptInfo, options]: Run,
    outcome: PostActionOutcome,
  ): PostActionOutcome {
    const { success, error: lastSeenError } = outcome;
    const run = { id: randomUUID(), tokenId, certId, certSpkiHash, scriptInfo, options, lastSeenError };
    const earlier = this.cache.find(run);
    if (!success) this.cache.keep(run);
    else if (earlier) this.cache.drop([earlier]);
    return outcome;
  }
}

function failure({ id }: ScriptInfo, error: string): PostActionOutcome {
  return { success: false, error, id, exitCode: -1, stdout: '', stderr: '' };
}

const interrupted = (script: ScriptInfo) =>
  failure(script, t('error.postscript.script-execution-terminated'));

/** A web page may ask for any time, but the program's other commands wait for the script. */
export function getScriptTimeout({ timeout }: PostActionOptions = {}): number {
  if (typeof timeout === 'number' && timeout > 0) return Math.min(timeout, PP_TIMEOUT_MS_MAX);
  const { msTimeout } = ConfigManager.getInstance().getServiceConfig('PostScriptService').setting;
  return Math.min(Math.max(Number(msTimeout) || PP_TIMEOUT_MS_DEFAULT, PP_TIMEOUT_MS_MIN), PP_TIMEOUT_MS_MAX);
}

/** Otherwise PowerShell would ask the user about a signer whom it doesn't know yet. */
async function trustPublisher(tokenId: string, { body }: ScriptInfo): Promise<void> {
  try {
    const signer = await CMS.getSignerCertificate(body);
    if (signer?.status !== CertStatus.VALID) return;
    await TokenManager.getInstance()
      .getToken(tokenId)
      .installCertWindowsStore(signer.pem, 'TrustedPublisher');
  } catch (error) {
    log.error(`trustPublisher():${Misc.getErrMsg(error)}`);
  }
}
