import { handleAction } from './actions';
import * as certificates from './certificates';
import type { Command } from './command';
import * as program from './program';
import * as tokens from './tokens';

/** Every command that windows and clients of the local API can run. */
export const commands: ReadonlyMap<string, Command> = new Map([
  ['/api/v1/hello', program.handleHello],
  ['/api/v1/token', tokens.handleToken],
  ['/api/v1/service', program.handleService],
  ['/api/v1/keystore', tokens.handleKeyStore],
  ['/api/v1/certificate', certificates.handleCertificate],
  ['/api/v1/generate', tokens.handleGenerate],
  ['/api/v1/sign', tokens.handleSign],
  ['/api/v1/parseFile', certificates.handleParseFile],
  ['/api/v1/importCert', certificates.handleImportCert],
  ['/api/v1/exportCert', certificates.handleExportCert],
  ['/api/v1/deleteCert', certificates.handleDeleteCert],
  ['/api/v1/login', tokens.handleLogin],
  ['/api/v1/logout', tokens.handleLogout],
  ['/api/v1/changepin', tokens.handleChangePIN],
  ['/api/v1/verifypin', tokens.handleVerifyPIN],
  ['/api/v1/resetpin', tokens.handleResetPIN],
  ['/api/v1/refresh', tokens.handleRefresh],
  ['/api/v1/initToken', tokens.handleInitToken],
  ['/api/v1/backupToken', tokens.handleBackupToken],
  ['/api/v1/restoreToken', tokens.handleRestoreToken],
  ['/api/v1/registerProvider', tokens.handleRegisterProvider],
  ['/api/v1/encrypt', tokens.handleEncrypt],
  ['/api/v1/decrypt', tokens.handleDecrypt],
  ['/api/v1/registerToken', tokens.handleRegisterToken],
  ['/api/v1/action', handleAction],
  ['/api/v1/reload', program.handleReload],
]);
