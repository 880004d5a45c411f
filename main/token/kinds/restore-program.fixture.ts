/*
 * Starts a token manager on the software key store and restores one backup in a process of its
 * own, which a test can kill. It needs a parent with a message channel: 'begun' goes out once the
 * manager is up, the result when the restore has ended.
 */
import { readFileSync } from 'node:fs';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { PIN, SO_PIN } from '../../../testbed/harness/tokens';
import { libraryFolder } from '../../core/library-paths';
import { tokenHooks } from '../token-hooks';
import { TokenManager } from '../token-manager';

/** As much of the program as restores a backup. Called with its file and password. */
const [file, password] = process.argv.slice(2) as [string, string];
const library = `${libraryFolder()}/hvswkeystore.dylib`;
configure(keyStore('HVSWKS', library, { type: 'SWToken', removable: false }));
const manager = new TokenManager();
tokenHooks.reloadKeyStoreOf = (token) => manager.reloadKeyStoreOf(token);
await manager.start();
process.send!('begun');
const { id } = manager.getHVLToken()!;
process.send!(
  await manager.restoreToken(id, {
    base64: readFileSync(file, 'base64'),
    sopin: SO_PIN,
    pin: PIN,
    pswd: password,
    archive: false,
  }),
);
// An open channel could keep the process from ending.
process.disconnect();
