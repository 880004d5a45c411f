import type { PostActionRun } from '../../../common/post-action';
import { BaseCache, type Cached } from '../../core/cache';
import { ConfigManager } from '../../core/config/config-manager';
import { once } from '../../core/once';

const DEFAULT_TTL_SEC = 14 * 24 * 60 * 60;

/** The runs that failed, at most one for each script, certificate and token. */
export class PostActionRunCache extends BaseCache<PostActionRun> {
  static readonly getInstance = once(() => new PostActionRunCache());

  private constructor() {
    const ttlSec = ConfigManager.getInstance().getCacheTtlSec('postscripts') || DEFAULT_TTL_SEC;
    super('postscripts', ttlSec * 1000);
  }

  getBySpkiHash(certSpkiHash: string): Cached<PostActionRun>[] {
    return this.getAll().filter((run) => run.certSpkiHash === certSpkiHash);
  }

  /** The earlier failure of the same script, if there is one. */
  find({
    tokenId,
    certSpkiHash,
    scriptInfo,
  }: Pick<PostActionRun, 'tokenId' | 'certSpkiHash' | 'scriptInfo'>): Cached<PostActionRun> | undefined {
    return this.getBySpkiHash(certSpkiHash).find(
      (run) => run.tokenId === tokenId && run.scriptInfo.id === scriptInfo.id,
    );
  }

  /** In the place of the earlier failure: scripts run again in the order in which they stand here. */
  keep(run: PostActionRun): void {
    const id = this.find(run)?.id ?? run.id;
    this.set(id, { ...run, id, scriptInfo: { ...run.scriptInfo, order: orderOf(run) } });
    this.save();
  }

  drop(runs: readonly PostActionRun[]): void {
    if (runs.length === 0) return;
    for (const { id } of runs) this.remove(id);
    this.save();
  }
}

export const orderOf = ({ scriptInfo }: Pick<PostActionRun, 'scriptInfo'>): number => scriptInfo.order ?? 1;
