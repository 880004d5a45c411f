import { beforeEach, expect, it, vi } from 'vitest';
import type { CertProfileRecord, ScriptInfo } from '../../../common/cert-profile';
import { ActionType, CertStatus } from '../../../common/enums';
import type { Action, Notice } from '../../../common/notice';
import type { PostActionOutcome, PostActionRun } from '../../../common/post-action';
import { ActionFactory } from '../../automation/actions/action-factory';
import { DLInstructionAction } from '../../automation/actions/dl-instruction-action';
import { connectNotices } from '../../core/notices';
import { Certificate } from '../../pki/certificate';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { connectCertOps, type PostScripts } from '../certops-hooks';
import { startResult } from '../types';
import { runPostActions } from './post-actions';
import { postNotifyAction } from './result-notices';

/** What runs after a certificate has arrived, and what the user hears of it. */

const failing = new Set<string>();
const runs: string[][] = [];
let kept: PostActionRun[] = [];
const scripts: PostScripts = {
  platform: 'mac',
  async runPostActions(_tokenId, _certificate, actions) {
    actions.sort((one, other) => one.actionConfig.order! - other.actionConfig.order!);
    runs.push(actions.map(({ actionConfig }) => actionConfig.name));
    return actions.map(
      ({ actionConfig }) => ({ success: !failing.has(actionConfig.name) }) as PostActionOutcome,
    );
  },
  setCache: async (run) => void kept.push(run),
  getCacheBySpkiHash: async () => kept,
  removeCacheByCertSpkiHash: async () => {
    kept = [];
  },
};
connectCertOps({
  pendingRenewals: { getIds: async () => [], add() {}, remove() {} },
  scripts,
  terms: { dialog: undefined, openDialog: vi.fn(), closeDialog() {} },
  showPinWindows() {},
  getPackagedVersion: async () => '1',
  iconPath: '',
  showDevTools: false,
});
const posted: Notice[] = [];
ActionFactory.register(ActionType.RunScriptsAction, () => new DLInstructionAction());
connectNotices({
  post: (notice) => void posted.push(notice),
  createAction: ActionFactory.create,
  removeUnique() {},
});
vi.spyOn(HksCertManager.getInstance(), 'getInactiveCerts').mockResolvedValue([
  { thumbprintSha256: 'old' } as never,
]);

const script = (name: string, more: Partial<ScriptInfo> = {}) =>
  ({ id: name, name, enabled: true, platform: 'MAC', type: 'custom', ...more }) as ScriptInfo;
const profile = {
  id: 'p',
  name: 'Mail',
  policy: {
    scriptData: [
      script('one'),
      script('off', { enabled: false }),
      script('other', { platform: 'win' }),
      script('two'),
    ],
    deleteInactiveCerts: { enable: true, inactiveCertStatus: [] },
  },
} as unknown as CertProfileRecord;
const certificate = Object.assign(new Certificate(), {
  id: 'c',
  spkiHash: 'hash',
  subject: '[["CN",["Mara"]]]',
});
const CLEAN_UP = 'Delete inactive certificate';

beforeEach(() => {
  failing.clear();
  runs.length = kept.length = posted.length = 0;
});

async function finish(type: 'enroll' | 'recover', hkwWebStatus = CertStatus.VALID, synced = true) {
  const result = { ...startResult(type, 'YUBIKEY-0'), success: true, hkwWebStatus };
  result.postActionResponse = await runPostActions(certificate, result, profile, synced);
  postNotifyAction({ type, profile, userId: 'u' }, result, certificate);
  return result.postActionResponse;
}

it('runs the scripts for this system, then the clean-up, and says how many', async () => {
  expect(await finish('enroll')).toMatchObject({ success: true, succCount: 3 });
  expect(runs).toEqual([['one', 'two', CLEAN_UP]]);
  expect(posted).toMatchObject([
    {
      titleId: 'notice.title.auto-enroll-success-w-pp',
      messageParm: { subject: 'CN=Mara', profname: 'Mail', postActionsCount: 3 },
      uniqueId: 'EnrollCertAction-p',
    },
  ]);
});

it('runs the scripts also when the web service no longer says what to clean up', async () => {
  vi.mocked(HksCertManager.getInstance().getInactiveCerts).mockRejectedValueOnce(new Error('No network'));
  await finish('enroll');
  expect(runs).toEqual([['one', 'two', CLEAN_UP]]);
});

it('names those that failed, and lets the user repeat them', async () => {
  failing.add('two');
  kept.push({} as PostActionRun);
  const { success, succCount, failedActionConfigs } = await finish('enroll');
  expect([success, succCount, failedActionConfigs.map(({ name }) => name)]).toEqual([false, 2, ['two']]);
  await vi.waitFor(() => expect(posted).toHaveLength(2));
  expect(posted[0]!.titleId).toBe('notice.title.auto-enroll-success-pp-failed');
  expect((posted[1] as Action).actionParm).toEqual({
    tokenId: 'YUBIKEY-0',
    certId: 'c',
    certSpkiHash: 'hash',
  });
});

it('runs nothing while the certificate isn’t in the Windows store, and keeps it for later', async () => {
  expect(await finish('enroll', CertStatus.VALID, false)).toMatchObject({ success: false, succCount: 0 });
  expect([runs, kept.map(({ scriptInfo }) => scriptInfo.name)]).toEqual([[], ['one', 'two', CLEAN_UP]]);
});

it('runs nothing for a recovered certificate that no longer counts, and forgets what had failed', async () => {
  kept.push({} as PostActionRun);
  expect(await finish('recover', CertStatus.REVOKED)).toMatchObject({ success: true, succCount: 0 });
  expect([runs, kept, posted.map(({ titleId }) => titleId)]).toEqual([
    [],
    [],
    ['notice.title.auto-recover-success-pp-skip'],
  ]);
});

it('doesn’t clean up after a recovery', async () => {
  await finish('recover');
  expect(runs).toEqual([['one', 'two']]);
});
