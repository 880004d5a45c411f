import { isRecord } from '../../../common/is-record';
import { API_KEY_PHRASE } from '../../core/build-settings';
import { ConfigManager } from '../../core/config/config-manager';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { DiagnosisService } from '../diagnosis/diagnosis-service';
import { LocalInfoService } from '../local-info/local-info-service';
import { type Handlers, invalidRequest, optional, requireRecord, text, withRecord } from './command';

const NONCE_LENGTH = 64;

export const isNonce = (member: unknown): member is string =>
  typeof member === 'string' && member.length === NONCE_LENGTH && Misc.isValidBase64(member);

/** What the program knows of the computer and its surroundings. */
export const computerCommands: Handlers<'proxy' | 'localInfo' | 'diagnostics/data' | 'diagnostics/archive'> =
  {
    proxy: withRecord({ proxySettings: undefined }, async ({ nonce }) => {
      if (!isNonce(nonce)) return { success: false, error: invalidRequest() };
      const proxySettings = ConfigManager.getInstance().getProxySettingsForApi(nonce, API_KEY_PHRASE);
      return { success: true, error: '', proxySettings };
    }),

    localInfo: requireRecord({ info: '' }, ({ localInfoType }) =>
      LocalInfoService.getInstance().getInfo(text(localInfoType)),
    ),

    'diagnostics/data': async () => ({
      success: true,
      error: '',
      diagnosisInfo: await DiagnosisService.getInstance().retrieveDiagnosticData(),
    }),

    async 'diagnostics/archive'(parameter) {
      if (!isRecord(parameter) || !parameter.zippwd) throw new Error(t('diagnosis.missing-zip-password'));
      await DiagnosisService.getInstance().createDiagnosticArchive({
        zippwd: text(parameter.zippwd),
        issueDateTime: optional(parameter.issueDateTime, text),
      });
      return { success: true, error: '' };
    },
  };
