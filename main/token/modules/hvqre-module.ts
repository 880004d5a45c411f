/*
 * Readies the tokens of a key store whose library may start only once its configuration is on
 * disk. The inherited load() calls prepareLibrary() while the library isn't initialised, and a
 * failed step there ends the load with an empty list. Once the library runs, prepareToken() adds a
 * login flag to what the base class sets up for a slot.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { ContextUtils } from '../../core/context-utils';
import type { KeyStore } from '../../core/key-store';
import { libraryFolder } from '../../core/library-paths';
import { Misc } from '../../core/misc';
import { writeWholeFile } from '../../core/whole-file';
import type { Slot } from '../../pkcs11/slot';
import type { BaseToken } from '../base-token';
import { failed, succeeded } from '../outcome';
import { HWModule } from './hw-module';

const ENVIRONMENT_FILE = 'env_config.json';

/** The document-signing agent. Its library reads two files in the agent's home when it starts. */
export class HVQREModule extends HWModule {
  /** Puts the environment file that ships with the program into the agent's home, unless there is one. */
  async CopyEnvConfFile(): Promise<Result> {
    const source = join(libraryFolder(), 'qre-pkcs11', 'config', ENVIRONMENT_FILE);
    this.log.info(`CopyEnvConfFile():source = ${source}`);
    try {
      // Checked before the destination, so a missing source fails the step even when the home has
      // its copy already.
      if (!existsSync(source)) throw new Error(`configuration file not found: ${source}`);
      const destination = join(ContextUtils.getQreHomeDir(), 'config', ENVIRONMENT_FILE);
      if (existsSync(destination)) {
        this.log.info(`CopyEnvConfFile():${destination} is there already`);
      } else {
        mkdirSync(dirname(destination), { recursive: true });
        writeWholeFile(destination, readFileSync(source));
        this.log.info(`CopyEnvConfFile():copied to ${destination}`);
      }
      return succeeded();
    } catch (error) {
      this.log.error(`CopyEnvConfFile():${Misc.getErrMsg(error)}`);
      // Errors come back as a result, since prepareLibrary() looks at success and catches nothing
      // itself.
      return failed(Misc.getErrMsg(error));
    }
  }

  protected override async prepareLibrary(): Promise<boolean> {
    // Wrapped in functions so that the second step doesn't begin until the first has succeeded.
    const steps = [() => ConfigManager.getInstance().createQREConfig(), () => this.CopyEnvConfFile()];
    for (const step of steps) {
      const { success, error } = await step();
      if (success) continue;
      this.log.error(`load():${error}`);
      return false;
    }
    return true;
  }

  protected override async prepareToken(keyStore: KeyStore, slot: Slot, slotNumber: number) {
    // The base method sets token.crypto and throws when opening fails, so the assertion below
    // holds.
    const token: BaseToken = await super.prepareToken(keyStore, slot, slotNumber);
    // That is how the library learns the user's region.
    token.crypto!.alwaysLogsIn = true;
    return token;
  }

  /**
   * The base class stores this as the token's pinQuality, in place of a record made from the PIN
   * lengths.
   */
  protected override async readPinQuality(): Promise<undefined> {
    return undefined;
  }
}
