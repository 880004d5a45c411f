/*
 * Draws one token from data the page has already loaded: the name with its lock, the quick
 * actions, the banners and the table of certificates. Two hooks turn the state of the token and
 * its certificates into menu entries and row actions. Most of these open nothing themselves; they
 * hand a drawing function to showDialog, and the page draws it with the token, onClose and reload.
 * Nothing loaded is copied into state here, so a change shows once the page has loaded again and
 * passes new props.
 */
import { faLock, faLockOpen } from '@fortawesome/free-solid-svg-icons';
import { type ReactNode, useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { CertStatus } from '../../../common/enums';
import { AppContext } from '../../foundation/app-context';
import type { CertDto } from '../../foundation/records/cert-dto';
import type { TokenDto } from '../../foundation/records/token-dto';
import type { RunEntry } from '../../foundation/scripts/post-action-runs';
import { RunScripts } from '../../foundation/scripts/run-scripts';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { useSingleRun } from '../../foundation/use-single-run';
import { CertDetailsModal, HKWModal, rowAction } from '../../foundation/widgets';
import { Icon, type RowAction, Tooltip } from '../../kit';
import { type CertRow, CertTable, getDefaultTokenCertTableColumns } from './cert-table';
import type { DrawDialog, ShowDialog } from './dialog-props';
import { CertStatusModal } from './dialogs/cert-status';
import { ChangePinModal } from './dialogs/change-pin';
import { DecryptModal } from './dialogs/decrypt';
import { DeleteModal } from './dialogs/delete-cert';
import { EncryptModal } from './dialogs/encrypt';
import { ExportModal } from './dialogs/export-cert';
import { GenCsrModal } from './dialogs/generate-csr';
import { ImportCertModal } from './dialogs/import-cert';
import { InitTokenModal } from './dialogs/init-token';
import { ResetPinModal } from './dialogs/reset-pin';
import { RestoreTokenModal } from './dialogs/restore-token';
import { SignModal } from './dialogs/sign';
import { FAILED_SCRIPTS_COLUMN, FailedScriptsBanner, failedScriptsColumn } from './failed-scripts';
import { clickLoginToken, clickLogoutToken } from './login';
import { getKeyStorePolicy, getPinPolicy } from './policies';
import { PqcBanner } from './pqc-banner';
import { type MenuEntry, QuickActions } from './quick-actions';
import { viewInfoMenu } from './view-info';
import './token-view.css';

/**
 * These belong to one load and are replaced together. The page passes an empty failedScripts for a
 * QRE token and also when the runs couldn't be read, so an empty map doesn't prove that no script
 * failed.
 */
export interface TokenUXProps {
  token: TokenDto;
  /** The certificates of all tokens. */
  allCerts: CertDto[];
  /** The certificates of this one. */
  certTableRows: CertRow[];
  /** The runs that failed for certificates of this token, by SPKI hash. */
  failedScripts: ReadonlyMap<string, RunEntry[]>;
  /**
   * Takes a function, not a finished element, because token, onClose and reload come from the
   * page. A further call replaces the open dialog, and the new one starts with fresh state.
   */
  showDialog: ShowDialog;
  /** Loads the page's data anew. */
  reload(): void;
}

export interface BaseTokenUXProps extends TokenUXProps {
  /** Stand at the end of the quick actions. */
  additionalDropdownItems?: MenuEntry[];
  /** The quick actions are about to open. */
  onDropdownClick?(): void;
  /** Stands below the certificates. */
  children?: ReactNode;
}

/** A token's state, its certificates, and all that can be done with them. */
export function BaseTokenUX(props: BaseTokenUXProps) {
  const { token, certTableRows, failedScripts } = props;
  const { t } = useTranslation();
  // Only rows of the table count: a failed run whose hash matches no row brings up neither banner
  // nor column.
  const hasFailedScripts = certTableRows.some(({ cert }) => failedScripts.has(cert.spkiHash));
  const getActions = useCertActions(props);
  const quickActions = [...useTokenActions(props), ...(props.additionalDropdownItems ?? [])];
  // The splice below changes this array in place, so each call must give a new one; a shared array
  // would gain a column with every render. With columns A, B, C, the splice at -1 gives A, B,
  // scripts, C.
  const columns = getDefaultTokenCertTableColumns(t, certTableRows);
  // What tells CA certificates apart stays last.
  if (hasFailedScripts) columns.splice(-1, 0, failedScriptsColumn(t('cert.script-status'), failedScripts));
  // One flag governs the banner, the extra column and its forced display, so the banner doesn't
  // point to failures that the table leaves out.
  return (
    <div className="table-page">
      <BaseTokenHeader token={token} />
      <QuickActions title={t('token.quick-actions')} items={quickActions} onClick={props.onDropdownClick} />
      <PqcBanner certs={certTableRows.map(({ cert }) => cert)} />
      {hasFailedScripts && <FailedScriptsBanner />}
      <CertTable
        certs={certTableRows}
        columns={columns}
        forceShowColumns={hasFailedScripts ? [FAILED_SCRIPTS_COLUMN] : undefined}
        getActions={getActions}
      />
      {props.children}
    </div>
  );
}

/** The token's name, and whether it is unlocked where that can change. */
export function BaseTokenHeader({ token }: { token: TokenDto }) {
  const { t } = useTranslation();
  // Matters only where login is enabled; for other tokens the whole lock is left out, whatever
  // this says.
  const isLoggedIn = token.isLoggedIn();
  return (
    <header className="token-header">
      <h1>{token.tokenInfo.label}</h1>
      {token.loginEnabled() && (
        <Tooltip
          // It refers to the quick actions, so it must not cover them.
          placement="right"
          trigger={['hover', 'focus']}
          title={t(isLoggedIn ? 'token.login.label.logged-in' : 'token.logout.label.logged-out')}
        >
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must bring up the text too. */}
          <span className="token-lock" tabIndex={0}>
            <Icon icon={isLoggedIn ? faLockOpen : faLock} />
            {isLoggedIn ? <strong>{t('token.unlock')}</strong> : t('token.lock')}
          </span>
        </Tooltip>
      )}
    </header>
  );
}

/**
 * What doesn't apply is left as undefined in its place in the list, also inside the groups, so the
 * order stays the same in every state of the token.
 */
function useTokenActions({ token, showDialog }: TokenUXProps): MenuEntry[] {
  // Passed on whole to the login and logout functions, which run on a click, where hooks can't be
  // called.
  const tools = useScreenTools();
  const { t } = tools;
  // The PIN's window takes a while to come, and a second one would take the keyboard from the first.
  const login = useSingleRun(() => clickLoginToken(token, tools));

  const isInitialized = token.isInitialized();
  // A token without login counts as open. It gets neither login nor logout, since logout asks for
  // loginEnabled as well. With login enabled, exactly one of the two is offered.
  const isOpen = !token.loginEnabled() || token.isLoggedIn();
  // The label is translated only if the entry is offered. The void drops what the handler returns,
  // so nobody waits for a promise from it.
  const entry = (condition: boolean, key: string, onClick: () => unknown) =>
    condition ? { label: t(key), onClick: () => void onClick() } : undefined;
  const dialog = (condition: boolean, key: string, draw: DrawDialog) =>
    entry(condition, key, () => showDialog(draw));
  // Shared by both policy entries, so they come and go together. OSKS and ANV tokens get neither,
  // even with policyEnabled.
  const hasPolicies = token.policyEnabled() && isInitialized && !token.isOSKS() && !token.isANV();

  // Changing the PIN normally needs an open token, but mustChangePIN offers it on a locked one
  // too: locked with allowChangePIN alone gives no entry, locked with mustChangePIN does.
  // Resetting doesn't depend on login at all.
  return [
    entry(!isOpen, 'token.login.title', login),
    entry(token.loginEnabled() && isOpen, 'token.logout.title', () => clickLogoutToken(token, tools)),
    dialog(isInitialized && isOpen, 'import-cert.title', (frame) => <ImportCertModal {...frame} />),
    dialog(isInitialized && isOpen, 'gen-csr.title', (frame) => <GenCsrModal {...frame} />),
    'divider',
    isInitialized ? viewInfoMenu(t, showDialog) : undefined,
    dialog(!isInitialized, 'init-token.title', (frame) => <InitTokenModal {...frame} />),
    dialog(!isInitialized, 'restore-token.title', (frame) => <RestoreTokenModal {...frame} />),
    {
      title: t('token.policies.view'),
      items: [
        dialog(hasPolicies, 'token.policies.keystore', ({ onClose }) => (
          <HKWModal
            title={t('token.policies.keystore')}
            mapData={getKeyStorePolicy(token)}
            onClose={onClose}
          />
        )),
        dialog(hasPolicies, 'token.policies.pin', ({ onClose }) => (
          <HKWModal title={t('token.policies.pin')} mapData={getPinPolicy(token)} onClose={onClose} />
        )),
      ],
    },
    {
      title: t('token.management.pin'),
      items: [
        dialog((token.allowChangePIN() && isOpen) || token.mustChangePIN(), 'button.change-pin', (frame) => (
          <ChangePinModal {...frame} />
        )),
        dialog(token.allowResetPIN(), 'button.reset-pin', (frame) => <ResetPinModal {...frame} />),
      ],
    },
  ];
}

/**
 * The hooks run here, once per render, because the returned function is meant for a single row and
 * the number of rows varies.
 */
function useCertActions({
  token,
  allCerts,
  failedScripts,
  showDialog,
}: TokenUXProps): (row: CertRow) => RowAction[] {
  const { t } = useTranslation();
  const { dlInstruction } = useContext(AppContext);
  return ({ cert }) => {
    // Unlike the menu's entries, an action that doesn't apply stays in the list and is marked as
    // not visible.
    const action = (title: string, draw: DrawDialog, isVisible = true) =>
      rowAction(t(title), () => showDialog(draw), isVisible);
    // May be missing. The download action asserts that it is there, which holds only because that
    // action is visible just when a profileId exists.
    const { profileId } = cert;
    return [
      action('action.details', (frame) => <CertDetailsModal {...frame} cert={cert} />),
      action('button.export', (frame) => <ExportModal {...frame} cert={cert} certs={allCerts} />),
      action('button.delete', (frame) => <DeleteModal {...frame} cert={cert} />, cert.canDelete),
      action('gen-sign.title', (frame) => <SignModal {...frame} cert={cert} />, canSign(token, cert)),
      // Not offered: RSA alone takes no more than a few hundred bytes.
      action('button.encrypt', (frame) => <EncryptModal {...frame} cert={cert} />, false),
      action('button.decrypt', (frame) => <DecryptModal {...frame} cert={cert} />, false),
      action(
        'certStatus.title',
        (frame) => <CertStatusModal {...frame} cert={cert} />,
        cert.status !== CertStatus.EXPIRED,
      ),
      action(
        'token.rerun-fail',
        ({ onClose, reload }) => (
          <RunScripts
            isRerun
            cert={cert}
            runScripts={failedScripts.get(cert.spkiHash) ?? []}
            onClose={() => {
              onClose();
              // Needed because the failed runs were read when the page loaded: without it the
              // banner and column would still show the state before the rerun. It happens on every
              // close, whatever the outcome.
              reload();
            }}
          />
        ),
        failedScripts.has(cert.spkiHash),
      ),
      rowAction(
        t('profile.details.download-inst'),
        () => dlInstruction(profileId!),
        Boolean(profileId) && cert.hasInstruction,
      ),
    ];
  };
}

function canSign(token: TokenDto, cert: CertDto): boolean {
  // Must come first, or the next check would offer signing with a CA certificate on a token
  // without login.
  if (cert.isCA) return false;
  // A token without login sessions asks for the PIN by itself when it has to.
  if (!token.loginEnabled() && cert.keyStoreType !== 'Platform') return true;
  // Reached by tokens with login and by 'Platform' certificates. All three must hold: a
  // certificate with a private key and canSign still isn't offered for signing while isLoggedIn is
  // false, and appears after login.
  return cert.privateKey && cert.canSign && token.isLoggedIn();
}
