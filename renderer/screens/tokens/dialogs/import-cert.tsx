import { useContext, useState } from 'react';
import { YubiKeySlot } from '../../../../common/enums';
import type { ImportOptions } from '../../../../common/token-results';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { IPCException } from '../../../foundation/client/ipc-exception';
import { Misc } from '../../../foundation/misc';
import type { CertDto, ParsedCert } from '../../../foundation/records/cert-dto';
import { HVLRegBanner } from '../../../foundation/registration/hvl-reg-banner';
import { traced } from '../../../foundation/traced';
import { useLatest } from '../../../foundation/use-latest';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import {
  FileField,
  HKWModal,
  InfoTip,
  InputStatus,
  PasswordField,
  RadioField,
  readPin,
} from '../../../foundation/widgets';
import { Button, Checkbox, PageLevelBanner, type PageLevelBannerProps } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';
import { type CertificateFile, openCertificateFile, readCertificateFile } from './certificate-file';
import { SlotField } from './slot-field';
import './dialogs.css';

const PASSWORD_ID = 'import-password';
const FORMATS = '[ X.509 (.pem|.crt|.cer|.der), PKCS#7 (.p7b), PKCS#12 (.pfx|.p12),';

const firstCn = (cert: ParsedCert) => cert.subjectMap.get('CN')?.[0];
/** CA certificates are chosen by it: those that share a name go together. */
const caName = (cert: ParsedCert) => firstCn(cert) || cert.serial;

/** Brings certificates from a file onto a token, with the private key where the file has one. */
export function ImportCertModal({ token, onClose }: TokenDialogProps) {
  const { loadContexts } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [source, setSource] = useState<CertificateFile>();
  const [fileError, setFileError] = useState('');
  // The password itself stays in its field until it is used.
  const [hasPassword, setHasPassword] = useState(false);
  const [passwordError, setPasswordError] = useState('');
  const [chosenExtractable, setExtractable] = useState<boolean>();
  /** On the token, with the key of the file. */
  const [present, setPresent] = useState<CertDto>();
  const [chosenCAs, setChosenCAs] = useState<string[]>([]);
  const [isForCaStore, setForCaStore] = useState(true);
  const [slot, setSlot] = useState(YubiKeySlot.Authentication);
  const beginRead = useLatest();

  const { certs = [], hasPrivKey = false, isVerified = false } = source ?? {};
  const cas = certs.filter(({ isCA }) => isCA);
  const endEntities = certs.filter(({ isCA }) => !isCA);
  const hasEndEntity = endEntities.length > 0;
  const isOpen = hasEndEntity || isVerified;
  const isVerifyStep = hasPrivKey && !isOpen;
  const isDisabled = isVerifyStep ? !hasPassword : !isVerified && !hasEndEntity && chosenCAs.length === 0;
  // A locked token doesn't say it of its keys. They then stay as they are unless the user chooses.
  const isHidden = present?.privateKey === false;
  const isExtractable = chosenExtractable ?? (isHidden ? undefined : (present?.extractable ?? false));
  const isMacYubiKey = token.isYubiKey() && Misc.isMac();

  const changeFile = traced('ImportCertModal.changeFile', async (file: File) => {
    const isLatest = beginRead();
    setSource(undefined);
    setFileError('');
    setHasPassword(false);
    setPasswordError('');
    setExtractable(undefined);
    setPresent(undefined);
    setChosenCAs([]);
    setForCaStore(true);
    try {
      const read = await readCertificateFile(file, client, t);
      if (isLatest()) setSource(read);
    } catch (error) {
      if (isLatest()) setFileError(Misc.getErrMsg(error));
    }
  });

  const clickVerify = traced('ImportCertModal.clickVerify', async (closed: CertificateFile) => {
    setPasswordError('');
    try {
      const opened = await openCertificateFile(closed, readPin(PASSWORD_ID), client, t);
      const onToken = (await client.getCertificates()).filter(({ tokenId }) => tokenId === token.id);
      const isSameKey = ({ isCA, spkiHash }: ParsedCert) =>
        !isCA && opened.certs.some((cert) => cert.spkiHash === spkiHash);
      setPresent(onToken.find(isSameKey));
      setSource(opened);
    } catch (error) {
      setPasswordError(Misc.getErrMsg(error));
    }
    return false;
  });

  const clickImport = traced('ImportCertModal.clickImport', async ({ file, format }: CertificateFile) => {
    const title = t('import-cert.title');
    const authorities = cas.filter((ca) => chosenCAs.includes(caName(ca)));
    const options: ImportOptions = {};
    if (isForCaStore && chosenCAs.length > 0) options.installToCaStore = true;
    if (token.isYubiKey()) options.slot = slot;
    const password = hasPrivKey ? readPin(PASSWORD_ID) : '';
    try {
      const data = await Misc.readFileAsBase64(file);
      const { warning } = await client.importCert(
        token.id,
        format,
        data,
        password,
        authorities.map(({ thumbprintSha256 }) => thumbprintSha256),
        isExtractable,
        options,
      );
      await loadContexts(ContextType.TOKEN);
      const message = t('import-cert.msg.success');
      if (warning) pushToast({ type: 'Warning', title, message: `${message} ${warning}` });
      else pushToast({ type: 'Success', title, message });
    } catch (error) {
      const isRefusal = error instanceof IPCException && error.isRefusal;
      const message = isRefusal
        ? error.what || t('import-cert.msg.failed')
        : t('import-cert.msg.error', { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', title, message });
    }
    return true;
  });

  const findBanner = (): PageLevelBannerProps | undefined => {
    if (fileError) return { bannerType: 'error', description: fileError };
    if (!source || isVerifyStep || !token.isYubiKey()) return undefined;
    if (isMacYubiKey && !hasEndEntity) {
      return { bannerType: 'warning', description: t('import-cert.banner.yubi-mac-no-entity') };
    }
    const notes = [
      isMacYubiKey && cas.length > 0 && t('import-cert.banner.yubi-mac-instl-ca'),
      endEntities.length > 1 && t('import-cert.banner.yubi-multi-ee'),
    ].filter(Boolean);
    return notes.length > 0 ? { bannerType: 'info', description: notes.join(' ') } : undefined;
  };
  const banner = findBanner();

  const passwordPart = (
    <>
      <PasswordField
        id={PASSWORD_ID}
        label={t('label.pwd')}
        placeHolder={t(
          source?.format === 'GLCK' ? 'import-cert.label.pass-for-glck' : 'import-cert.label.pass-for-pfx',
        )}
        readOnly={isOpen}
        handleChange={({ target }) => setHasPassword(target.value !== '')}
        error={passwordError}
      >
        {hasEndEntity && <InputStatus status="success" message="Verified" />}
      </PasswordField>
      {token.canExportPrivKey() && (
        <RadioField
          label={t('import-cert.label.key-extractable')}
          options={[
            { value: true, label: 'Yes' },
            { value: false, label: 'No' },
          ]}
          value={isExtractable}
          onChange={setExtractable}
        />
      )}
    </>
  );

  const caPart = (
    <fieldset className="choice-list">
      <legend>{t('import-cert.label.select-cas', { count: cas.length })}</legend>
      {cas.map((ca, position) => {
        const name = caName(ca);
        return (
          <Checkbox
            key={ca.pem}
            label={`CA-${position}: ${name}`}
            checked={chosenCAs.includes(name)}
            onChange={({ checked }) =>
              setChosenCAs(checked ? [...chosenCAs, name] : chosenCAs.filter((other) => other !== name))
            }
          />
        );
      })}
    </fieldset>
  );

  const tokenLabel = token.tokenInfo.label || t('import-cert.label.current-token');
  const caStores = [
    {
      value: true,
      label: t('import-cert.label.os-trusted-cas'),
      tip: t('import-cert.label.os-cas-tooltip'),
    },
    {
      value: false,
      label: tokenLabel,
      tip: t('import-cert.label.install-ca-to-token', { tokenLabel }),
    },
  ];

  return (
    <HKWModal
      title={t('import-cert.title')}
      body={
        <>
          {token.isHVL() && <HVLRegBanner tokenId={token.id} />}
          <div className="kit-field">
            <p>
              {t('import-cert.label.supp-formats')}
              {FORMATS}
              {t('import-cert.label.or')}GLCK (.glck) ]
            </p>
            <FileField onChoose={changeFile} />
          </div>
          {hasPrivKey && passwordPart}
          {hasEndEntity && (
            <div>
              <p>{t('import-cert.label.select-ees', { count: endEntities.length })}</p>
              {endEntities.map((cert) => (
                <p key={cert.pem}>
                  {t('import-cert.label.cn')}: <strong>{cert.subjectMap.get('CN')?.join(',')}</strong>
                </p>
              ))}
            </div>
          )}
          {banner && <PageLevelBanner {...banner} />}
          {cas.length > 0 && !isMacYubiKey && caPart}
          {Misc.isWin() && chosenCAs.length > 0 && (
            <RadioField
              label={t('import-cert.label.install-ca')}
              options={(token.isYubiKey() ? caStores.slice(0, 1) : caStores).map(({ value, label, tip }) => ({
                value,
                label: (
                  <>
                    {label} <InfoTip text={tip} />
                  </>
                ),
              }))}
              value={isForCaStore}
              onChange={setForCaStore}
            />
          )}
          {token.isYubiKey() && (
            <SlotField
              label={t('import-cert.label.yubikey-options')}
              help={t('import-cert.label.yubikey-options-desc')}
              value={slot}
              onChange={setSlot}
            />
          )}
        </>
      }
      submitBtn={
        <Button type="submit" disabled={isDisabled}>
          {t(isVerifyStep ? 'button.verify' : 'button.import')}
        </Button>
      }
      disableSubmit={() => isDisabled}
      onSubmit={() => source && (isVerifyStep ? clickVerify(source) : clickImport(source))}
      onClose={onClose}
    />
  );
}
