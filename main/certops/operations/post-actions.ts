import { randomUUID } from 'node:crypto';
import type { CertOpsResult, PostActionResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import type { PostActionOptions, PostActionParameter } from '../../../common/post-action';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { certOpsHooks } from '../certops-hooks';

const log = Logger.getLogger('CertOpsBase');

export const NOTHING_RAN: PostActionResult = {
  success: true,
  error: '',
  succCount: 0,
  failedActionConfigs: [],
};

/**
 * Runs what the profile wants done for a certificate that has just arrived. Never throws. Without `certSynced`, when
 * the certificate isn't in the Windows store, the user can run it all later.
 */
export async function runPostActions(
  certificate: Certificate,
  { tokenId, type, hkwWebStatus }: CertOpsResult,
  profile: CertProfileRecord,
  certSynced = true,
): Promise<PostActionResult> {
  const { scripts } = certOpsHooks;
  const { spkiHash } = certificate;
  const isRecovery = type === 'recover';
  try {
    const actions = findScripts(profile);
    const isCleanedUp = profile.policy.deleteInactiveCerts?.enable === true && !isRecovery;
    if (actions.length === 0 && !isCleanedUp) return NOTHING_RAN;
    if (isRecovery && hkwWebStatus !== CertStatus.VALID) {
      await scripts.removeCacheByCertSpkiHash(spkiHash);
      return NOTHING_RAN;
    }
    if (isCleanedUp) actions.push(await createCleanUp(profile.id, tokenId));
    if (certSynced) return await run(tokenId, certificate, actions);
    const lastSeenError = t('sync-cert-os-store.post-script-sync-error');
    for (const { actionConfig: scriptInfo, options } of actions) {
      const run = { id: randomUUID(), tokenId, certId: certificate.id, certSpkiHash: spkiHash };
      await scripts.setCache({ ...run, scriptInfo, options, lastSeenError });
    }
    return { ...NOTHING_RAN, success: false, error: lastSeenError };
  } catch (error) {
    log.error(`runPostActions():${Misc.getErrMsg(error)}`);
    const text = Misc.getErrMsg(error) || 'Unknown error encountered during postscript execution';
    return { ...NOTHING_RAN, success: false, error: text };
  }
}

async function run(
  tokenId: string,
  certificate: Certificate,
  actions: PostActionParameter[],
): Promise<PostActionResult> {
  const outcomes = await certOpsHooks.scripts.runPostActions(tokenId, certificate, actions);
  const failed = actions.filter((_, position) => outcomes[position]?.success !== true);
  return {
    success: failed.length === 0,
    error: failed.length === 0 ? '' : t('error.postscript.failed-to-execute'),
    succCount: actions.length - failed.length,
    failedActionConfigs: failed.map(({ actionConfig }) => actionConfig),
  };
}

function findScripts({ policy }: CertProfileRecord): PostActionParameter[] {
  const { platform } = certOpsHooks.scripts;
  const wanted = (policy.scriptData ?? []).filter(
    (script) => script.enabled && String(script.platform).toLowerCase() === platform,
  );
  return wanted.map(({ id, name, version, extension, type, platform, body, args = [], options }) => ({
    actionConfig: { id, name, version, extension, type, platform, body, args, order: 1 },
    options: options as PostActionOptions | undefined,
  }));
}

/** Its order lets every script run first. */
async function createCleanUp(profileId: string, tokenId: string): Promise<PostActionParameter> {
  const inactive = await HksCertManager.getInstance()
    .getInactiveCerts(profileId, tokenId)
    .catch((error) => log.warn(`createCleanUp():It has to ask again: ${Misc.getErrMsg(error)}`));
  return {
    actionConfig: {
      id: randomUUID(),
      name: t('delete-inactive-cert.name'),
      version: '---',
      extension: 'none',
      type: { processName: 'delete-inactive-certs' },
      platform: certOpsHooks.scripts.platform,
      body: '',
      args: inactive?.map(({ thumbprintSha256 }) => thumbprintSha256),
      order: 99,
    },
  };
}
