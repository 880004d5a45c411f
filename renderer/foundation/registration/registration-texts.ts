import type { RegistrationOption } from '../../../common/token-results';
import { componentSystem } from './registration';

/** Keys of the texts for one change of a key store's registration. */
interface RegistrationTexts {
  /** For the menu, and as the title of the dialog. */
  title: string;
  body: string;
  /** In its place for the document-signing agent. */
  agentBody: string;
  /** Only Windows asks for an administrator. */
  note?: string;
  loading: string;
  /** The title above how it has ended. */
  outcome: string;
  success: string;
  failure: string;
}

const REMOVE_INSTALL = {
  body: 'register.win.upg-req-clean-msg',
  agentBody: 'register.win.upg-req-clean-msg',
  note: 'register.win.upg-req-clean-note',
  loading: 'register.win.upg-req-clean-load',
  outcome: 'register.win.upg-req-clean',
  success: 'register.win.upg-req-clean-succ',
  failure: 'register.win.upg-req-clean-fail',
};

const TEXTS: Record<ReturnType<typeof componentSystem>, Record<RegistrationOption, RegistrationTexts>> = {
  win: {
    register: {
      title: 'register.win.reg',
      body: 'register.win.reg-msg',
      agentBody: 'register.win.qre-reg-msg',
      note: 'register.win.reg-note',
      loading: 'register.win.reg-load',
      outcome: 'register.win.reg',
      success: 'register.win.reg-succ',
      failure: 'register.win.reg-fail',
    },
    unregister: {
      title: 'register.win.unreg',
      body: 'register.win.unreg-msg',
      agentBody: 'register.win.qre-unreg-msg',
      note: 'register.win.unreg-note',
      loading: 'register.win.unreg-load',
      outcome: 'register.win.unreg',
      success: 'register.win.unreg-succ',
      failure: 'register.win.unreg-fail',
    },
    upgrade: {
      title: 'register.win.upg',
      body: 'register.win.upg-msg',
      agentBody: 'register.win.qre-upg-msg',
      note: 'register.win.upg-note',
      loading: 'register.win.upg-load',
      outcome: 'register.win.upg',
      success: 'register.win.upg-succ',
      failure: 'register.win.upg-fail',
    },
    remove_install: { ...REMOVE_INSTALL, title: 'register.win.upg' },
  },
  mac: {
    register: {
      title: 'register.mac.reg',
      body: 'register.mac.reg-msg',
      agentBody: 'register.mac.qre-reg-msg',
      loading: 'register.mac.reg-load',
      outcome: 'register.mac.reg',
      success: 'register.mac.reg-succ',
      failure: 'register.mac.reg-fail',
    },
    unregister: {
      title: 'register.mac.unreg',
      body: 'register.mac.unreg-msg',
      agentBody: 'register.mac.qre-unreg-msg',
      loading: 'register.mac.unreg-load',
      outcome: 'register.mac.unreg',
      success: 'register.mac.unreg-succ',
      failure: 'register.mac.unreg-fail',
    },
    upgrade: {
      title: 'register.mac.upg',
      body: 'register.mac.upg-msg',
      agentBody: 'register.mac.qre-upg-msg',
      loading: 'register.mac.upg-load',
      outcome: 'register.mac.upg',
      success: 'register.mac.upg-succ',
      failure: 'register.mac.upg-fail',
    },
    remove_install: { ...REMOVE_INSTALL, title: 'register.mac.upg' },
  },
};

export const registrationTexts = (option: RegistrationOption) => TEXTS[componentSystem()][option];
