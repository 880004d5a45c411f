import type { ScriptInfo } from '../../../common/cert-profile';
import { isRecord } from '../../../common/is-record';
import type { PostActionOptions, PostActionParameter } from '../../../common/post-action';
import type { Unchecked } from '../../../common/unchecked';
import { PostScriptService } from '../../automation/scripts/post-script-service';
import {
  type Handlers,
  invalidRequest,
  optional,
  type Parameter,
  record,
  text,
  texts,
  withRecord,
} from './command';

const service = () => PostScriptService.getInstance();

export const scriptCommands: Handlers<'postactions' | 'postscript'> = {
  /** The results tell of failures too. */
  async postactions(parameter) {
    if (!isRecord(parameter)) return { success: false, error: invalidRequest(), results: [] };
    const { tokenId, certId } = parameter;
    const answer = await service().runPostActions(text(tokenId), text(certId), toActions(parameter));
    return { ...answer, success: answer.success && answer.results.length > 0 };
  },

  postscript: withRecord({}, async ({ tokenId, certId, scriptConfig, options }) =>
    isRecord(scriptConfig)
      ? service().runScript(
          text(tokenId),
          text(certId),
          toScriptInfo(scriptConfig),
          optional(options, toOptions),
        )
      : { success: false, error: invalidRequest() },
  ),
};

export function toActions({ actionParams, options }: Parameter<'postactions'>): PostActionParameter[] {
  if (!Array.isArray(actionParams)) throw new Error(invalidRequest());
  return actionParams.map(record).map((action) => ({
    actionConfig: toScriptInfo(action.actionConfig),
    options: { ...optional(action.options, toOptions), ...optional(options, toOptions) },
  }));
}

export function toScriptInfo(member: unknown): ScriptInfo {
  const given: Unchecked<ScriptInfo> = record(member);
  return {
    id: text(given.id),
    name: text(given.name),
    version: text(given.version),
    extension: text(given.extension),
    type: isRecord(given.type) ? { processName: text(given.type.processName) } : text(given.type),
    platform: text(given.platform),
    body: text(given.body),
    args: optional(given.args, texts),
    order: typeof given.order === 'number' ? given.order : undefined,
  };
}

const toOptions = (member: unknown): PostActionOptions => {
  const { requestContext, ...others } = record(member);
  const { requestor, language } = isRecord(requestContext) ? requestContext : {};
  const isKnown = requestor === 'system' || requestor === 'renderer' || requestor === 'browser';
  return isKnown ? { ...others, requestContext: { requestor, language: text(language) } } : others;
};
