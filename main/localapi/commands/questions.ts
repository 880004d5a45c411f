import type { CertProfileRecord } from '../../../common/cert-profile';
import type { CommandName, ReplyMembers } from '../../../common/commands';
import { isRecord } from '../../../common/is-record';
import type { Wish } from '../../../common/question';
import { isRegistrationOption } from '../../../common/token-results';
import { NotifyManager } from '../../automation/notices/notify-manager';
import { findUnknown } from '../../automation/scripts/known-actions';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { findAllowedTokens, getSlot } from '../../certops/operations/key-stores';
import { ConfigManager } from '../../core/config/config-manager';
import { Misc } from '../../core/misc';
import { DeviceManager } from '../../server/device/device-manager';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import { isNamedHost, originOf } from '../../server/sign-in/hosts';
import type { BaseToken } from '../../token/base-token';
import { HVLToken } from '../../token/kinds/hvl-token';
import { TokenManager } from '../../token/token-manager';
import { KEY_FORMATS, LONGEST_FILE } from './certificates';
import { type Parameter, text, texts } from './command';
import { isNonce } from './computer';
import { findReplaced, replacesKey } from './replaced-keys';
import { toActions, toScriptInfo } from './scripts';

/** What a command is about to do that only the user can allow. */
export interface Wanted {
  wish: Wish;
  /** As the user knows it. */
  subject: string;
  /** The certificate that an id stands for, which can change while the user thinks. */
  thumbprint?: string;
  /** The key in a YubiKey's place that makes room for the new one, as `readPlace` tells it. */
  replaced?: string;
  /** Another question about the same call. */
  also?: Wanted;
}

interface Rule<Name extends CommandName> {
  /** What the reply has beside the refusal. */
  refused: ReplyMembers<Name>;
  /** Nothing where the command does no harm this time. */
  find(parameter: Parameter<Name>): Wanted | undefined | Promise<Wanted | undefined>;
}

/** They harm nobody, or need a PIN that only the user knows. */
type Harmless =
  | ('hello' | 'service' | 'reload' | 'localInfo' | 'diagnostics/data' | 'diagnostics/archive')
  | ('token' | 'keystore' | 'refresh' | 'login' | 'logout' | 'changepin' | 'verifypin' | 'backupToken')
  | ('certificate' | 'parseFile' | 'sign' | 'encrypt' | 'decrypt')
  | ('certProfile' | 'profileInstructions' | 'clientPolicy' | 'userInfo' | 'deviceSetting' | 'syncUser');

/**
 * What a web page may not do by itself: let a key or a password out, take a key away, end the user's sign-in, start a
 * program. Every command stands here or among the harmless ones.
 */
export const questions: { readonly [Name in Exclude<CommandName, Harmless>]: Rule<Name> } = {
  exportCert: {
    refused: { exported: '' },
    find: ({ format, certId, tokenId, passwd }) =>
      KEY_FORMATS.includes(text(format)) && passwd ? aboutKey('export-key', certId, tokenId) : undefined,
  },
  deleteCert: {
    refused: {},
    find: ({ certId, tokenId }) => aboutKey('delete-cert', certId, tokenId),
  },
  generate: {
    refused: { csr: '' },
    find: ({ tokenId, options }) => aboutPlace(tokenId, isRecord(options) ? options.slot : undefined),
  },
  importCert: {
    refused: { warning: '' },
    find: async (parameter) => {
      const { tokenId, datab64, options } = parameter;
      if (text(datab64).length > LONGEST_FILE) return undefined;
      const roots = await aboutRoots(parameter);
      if (!(await replacesKey(tokenOf(tokenId), parameter))) return roots;
      const slot = isRecord(options) ? options.slot : undefined;
      const replaced = (await aboutPlace(tokenId, slot)) ?? aboutToken('replace-key', tokenId);
      return { ...replaced, also: roots };
    },
  },
  enroll: { refused: {}, find: (parameter) => aboutOperation('enroll', parameter) },
  renew: { refused: {}, find: (parameter) => aboutOperation('renew', parameter) },
  recover: { refused: {}, find: (parameter) => aboutOperation('recover', parameter) },
  // Its key is on the token already.
  resume: { refused: {}, find: () => undefined },

  resetpin: { refused: { managementKey: '' }, find: ({ tokenId }) => aboutToken('reset-token', tokenId) },
  initToken: {
    refused: { tokenId: '' },
    find: ({ tokenId }) =>
      tokenOf(tokenId).status === 'UNINITIALIZED' ? aboutToken('init-token', tokenId) : undefined,
  },
  restoreToken: {
    refused: { tokenId: '' },
    find: ({ tokenId }) =>
      tokenOf(tokenId) instanceof HVLToken ? aboutToken('restore-token', tokenId) : undefined,
  },
  registerProvider: { refused: {}, find: aboutRegistration },
  registerToken: { refused: {}, find: aboutRegistration },

  signOut: { refused: {}, find: ({ userId }) => (userId ? { wish: 'sign-out', subject: '' } : undefined) },
  signin: {
    refused: { url: undefined },
    find: async ({ type, hostUrl }) => {
      const origin = originOf(text(hostUrl));
      if (type !== 'sso' || !origin || isNamedHost(origin)) return undefined;
      // Nobody signs in beside a registration that holds.
      const isSignedIn = (await DeviceManager.getInstance().getDeviceSetting()) !== undefined;
      return isSignedIn ? undefined : { wish: 'sign-in', subject: origin };
    },
  },

  proxy: {
    refused: { proxySettings: undefined },
    find: ({ nonce }) => {
      const { password, userName } = ConfigManager.getInstance().getProxySettings().authInfo;
      const isTold = isNonce(nonce) && password !== '' && userName !== '';
      return isTold ? { wish: 'read-proxy-password', subject: userName } : undefined;
    },
  },

  postactions: {
    refused: { results: [] },
    find: (parameter) =>
      aboutActions(
        parameter,
        toActions(parameter).map(({ actionConfig }) => actionConfig),
      ),
  },
  postscript: {
    refused: {},
    find: (parameter) => aboutActions(parameter, [toScriptInfo(parameter.scriptConfig)]),
  },
  action: {
    refused: {},
    find: async ({ id }) => {
      const store = NotifyManager.getInstance();
      const notice = await store.get(text(id));
      return notice ? { wish: 'run-action', subject: store.translate(notice).title } : undefined;
    },
  },
};

const tokenOf = (tokenId: unknown) => TokenManager.getInstance().getToken(text(tokenId));

function aboutToken(wish: Wish, tokenId: unknown): Wanted {
  const { label, id } = tokenOf(tokenId);
  return { wish, subject: label || id };
}

/** Nothing when the place is free. */
async function aboutPlace(tokenId: unknown, slot: unknown): Promise<Wanted | undefined> {
  const replaced = await findReplaced(tokenOf(tokenId), slot);
  return replaced ? { ...aboutToken('replace-key', tokenId), replaced } : undefined;
}

/** Windows trusts whatever is in its store of roots. */
async function aboutRoots(parameter: Parameter<'importCert'>): Promise<Wanted | undefined> {
  const { tokenId, format, datab64, passwd, importCA, options } = parameter;
  if (!Misc.isWin() || !isRecord(options) || !options.installToCaStore) return undefined;
  const chosen = texts(importCA);
  const file = await tokenOf(tokenId).processCaAndEeCerts(text(format), text(datab64), text(passwd));
  const roots = file.caCerts.filter(
    ({ isSelfSigned, serial, thumbprintSha256 }) =>
      isSelfSigned && (chosen.includes(serial) || chosen.includes(thumbprintSha256)),
  );
  const subject = roots.map((root) => root.getSubjectStr()).join('\n');
  return roots.length > 0 ? { wish: 'trust-authority', subject } : undefined;
}

/** A page can make a certificate of its own for somebody else's key, so all that belong to the key are named. */
function aboutKey(wish: Wish, certId: unknown, tokenId: unknown): Wanted | undefined {
  const service = CertMgmtService.getInstance();
  const certificate = service.get(text(certId), text(tokenId));
  if (!certificate) return undefined;
  const ofSameKey = service.getAll().filter(({ spkiHash }) => spkiHash === certificate.spkiHash);
  const subjects = new Set(ofSameKey.map((each) => each.getSubjectStr()));
  return { wish, subject: [...subjects].join('\n'), thumbprint: certificate.thumbprintSha256 };
}

/** The window in which the user does the same would have warned him. */
async function aboutOperation(
  name: 'enroll' | 'renew' | 'recover',
  { operation, tokenId, profileId }: Parameter<'enroll' | 'renew' | 'recover'>,
): Promise<Wanted | undefined> {
  if (operation === 'open') return aboutWindow(text(profileId));
  if (operation !== name) return undefined;
  const profile = await ProfileManager.getInstance().get(text(profileId));
  return profile && aboutPlaceOf(profile, tokenOf(tokenId));
}

/**
 * The window takes the keyboard from whoever is writing, and his keys can press "Submit" there, once a token is chosen. It
 * chooses the only one by itself.
 */
async function aboutWindow(profileIds: string): Promise<Wanted | undefined> {
  // It takes a list, and enrolls for the first.
  const [profileId = ''] = profileIds.split(',');
  const profile = await ProfileManager.getInstance().get(profileId);
  if (!profile) return undefined;
  const [token, ...others] = findAllowedTokens(profile);
  return token && others.length === 0 ? aboutPlaceOf(profile, token) : undefined;
}

const aboutPlaceOf = (profile: CertProfileRecord, token: BaseToken) =>
  aboutPlace(token.id, getSlot(token, profile));

function aboutRegistration({ option }: Parameter<'registerToken' | 'registerProvider'>): Wanted | undefined {
  return isRegistrationOption(option) ? { wish: 'register-token', subject: '' } : undefined;
}

async function aboutActions(
  { certId, tokenId }: Parameter<'postactions' | 'postscript'>,
  actions: ReturnType<typeof toScriptInfo>[],
): Promise<Wanted | undefined> {
  const certificate = CertMgmtService.getInstance().get(text(certId), text(tokenId));
  if (!certificate) return undefined;
  const { thumbprintSha256: thumbprint } = certificate;
  const records = await HksCertManager.getInstance().getAll(false, false, false);
  const isIssued = records.some(({ thumbprintSha256 }) => thumbprintSha256 === thumbprint);
  // A script gets the names in the certificate, and a page can have brought one with names of its own.
  const unknown = isIssued ? await findUnknown(actions) : actions;
  if (unknown.length === 0) return undefined;
  // The program's own action deletes certificates. The names of scripts are the page's word.
  const isScript = unknown.some(({ type }) => typeof type === 'string');
  return { wish: isScript ? 'run-script' : 'delete-cert', subject: '', thumbprint };
}
