import { createContext } from 'react';
import type { PartialConfiguration } from '../../common/configuration';
import type { Result } from '../../common/result';
import type { UserInfo } from '../../common/user-info';
import type { IPCReply } from './ipc-context';
import type { TokenDto } from './records/token-dto';

export enum ContextType {
  ALL = 'ALL',
  CONFIG = 'CONFIG',
  TOKEN = 'TOKEN',
  USERINFO = 'USERINFO',
}

/** What a window knows of the program's state. */
export interface AppContextValue {
  tokens: TokenDto[];
  /** Absent when it couldn't be loaded. It holds the proxy password as plain text: never log it. */
  config?: PartialConfiguration;
  /** The signed-in users. */
  userInfos: UserInfo[];
  /** The whole window is busy. */
  isOverlay: boolean;
  setIsOverlay(on: boolean): void;
  updateConfig(newConfig: PartialConfiguration): Promise<Result>;
  exportConfig(): Promise<IPCReply>;
  /** Reads a part of the state anew; without `type` all of it. */
  loadContexts(type?: ContextType): Promise<void>;
  /** Goes to a page of the main window. */
  navi(path: string): void;
  /** Opens the address in the user's browser. */
  openLink(url: string, showError?: boolean): Promise<void>;
  /** Saves an instruction of the profile as a file; without `instId` the first. */
  dlInstruction(profileId: string, instId?: string): Promise<void>;
}

/** Whoever reads it stands inside the window's `AppProvider`. */
export const AppContext = createContext({} as AppContextValue);
