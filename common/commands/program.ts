import type { ProxySettings, ServiceSetting } from '../configuration';
import type { ActionStatus, TokenRegStatus } from '../enums';
import type { Action } from '../notice';
import type { Command } from './command';

export interface ProgramCommands {
  hello: Command<undefined, { version: string }>;
  service: Command<undefined, { services: ServiceRecord[] }>;
  /** Loads the dashboard's page anew. */
  reload: Command;
  /** Runs the action that a notice offers. Without a parameter it lists all actions. */
  action: Command<{ id: string } | undefined, { actions?: Action[] }>;
  /** The password comes encrypted for the client that chose the nonce. */
  proxy: Command<{ nonce: string }, { proxySettings?: Omit<ProxySettings, 'source'> }>;
  localInfo: Command<{ localInfoType: 'SID' | 'DomainName' }, { info: string }>;
  'diagnostics/data': Command<undefined, { diagnosisInfo?: DiagnosisInfo }>;
  'diagnostics/archive': Command<{ zippwd: string; issueDateTime: string }>;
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

export interface DiagnosisInfo {
  osName: string;
  osBuildVersion: string;
  /** JSON text: the number of certificates by token name. */
  tokenCertsCount: string;
  hvlInitStatus: string;
  hvlRegStatus: TokenRegStatus;
  /** Some field couldn't be read. */
  issueEnc: boolean;
}
