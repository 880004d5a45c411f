import type { ProxySettings, ServiceSetting } from '../configuration';
import type { ActionStatus } from '../enums';
import type { Action } from '../notice';
import type { Command } from './command';

export interface ProgramCommands {
  hello: Command<undefined, { version: string }>;
  service: Command<undefined, { services: ServiceRecord[] }>;
  /** Loads the dashboard's page anew. */
  reload: Command;
  /** Runs the action that a notice offers. Without a parameter it lists all actions. */
  action: Command<{ id: string } | undefined, { actions?: Action[]; isWaiting?: boolean }>;
  /** The password comes encrypted for the client that chose the nonce. */
  proxy: Command<{ nonce: string }, { proxySettings?: Omit<ProxySettings, 'source'> }>;
  localInfo: Command<{ localInfoType: 'SID' | 'DomainName' }, { info: string }>;
  'diagnostics/data': Command<undefined, { diagnosisInfo?: DiagnosisInfo }>;
  /** Packs a report for support, which `zippwd` opens. The user can say when the issue occurred. */
  'diagnostics/archive': Command<{ zippwd: string; issueDateTime?: string }>;
}

export interface ServiceRecord {
  index: number;
  name: string;
  enable: boolean;
  type: string;
  status: 'ACTIVE' | 'INACTIVE';
  actionStatus: ActionStatus;
  error: string;
  setting: ServiceSetting;
  /** Texts after a journey as JSON, like `updatedAt`. */
  startedAt: Date | string;
  updatedAt: Date | string;
  /** Fields of its own. */
  [other: string]: unknown;
}

/** A field that couldn't be read says so in the user's language. */
export interface DiagnosisInfo {
  osName: string;
  osBuildVersion: string;
  /** JSON text: the number of certificates by token name. */
  tokenCertsCount: string;
  hvlInitStatus: string;
  /** A `TokenRegStatus`. */
  hvlRegStatus: string;
  /** Some field couldn't be read. */
  issueEnc: boolean;
}
