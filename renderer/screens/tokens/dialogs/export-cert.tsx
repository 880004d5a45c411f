import { Switch } from 'antd';
import { useState } from 'react';
import type { CertificateFileFormat } from '../../../../common/certificate';
import { isPostQuantum } from '../../../../common/key-family';
import { GLCK, PKCS12, X509 } from '../../../foundation/download';
import { Misc } from '../../../foundation/misc';
import { PKIUtils } from '../../../foundation/pki-utils';
import type { CertDto } from '../../../foundation/records/cert-dto';
import type { TokenDto } from '../../../foundation/records/token-dto';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { CertName, HKWModal, PasswordField, RadioField, readPin } from '../../../foundation/widgets';
import { Button, Select } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';
import { findIssuers } from '../export/issuers';
import { hasPrivateKey } from './certificate-file';
import './dialogs.css';

const FORMATS: { value: CertificateFileFormat; label: string }[] = [
  { value: 'X509', label: 'X.509 (.pem)' },
  { value: 'PKCS7', label: 'PKCS#7 (.p7b)' },
  { value: 'PKCS12', label: 'PKCS#12 (.pfx)' },
  { value: 'GLCK', label: 'GLCK (.glck)' },
];

const P12_ENC_ALGO_DEFAULT = 'AES-256-CBC';
const MIN_PASSWORD_LENGTH = 8;
const PASSWORD_ID = 'export-password';

export interface ExportModalProps extends CertDialogProps {
  /** Where issuers are looked for: the certificates of all tokens. */
  certs: CertDto[];
}

function isOffered(format: CertificateFileFormat, token: TokenDto, cert: CertDto): boolean {
  if (!token.allowKeyExport(format)) return false;
  if (!hasPrivateKey(format)) return true;
  return token.canExportPrivKey() && cert.extractable && !(format === 'GLCK' && isPostQuantum(cert.keyType));
}

/** Saves a certificate as a file, on demand with its private key and issuers. */
export function ExportModal({ token, cert, certs, onClose }: ExportModalProps) {
  const { client, t, pushToast } = useScreenTools();
  const formats = FORMATS.filter(({ value }) => isOffered(value, token, cert));
  const [format, setFormat] = useState(formats[0]?.value);
  const [encAlgo, setEncAlgo] = useState(P12_ENC_ALGO_DEFAULT);
  // The password itself stays in its field until it is used.
  const [passwordLength, setPasswordLength] = useState(0);
  const [chosenCAs, setChosenCAs] = useState<CertDto[]>([]);
  const issuers = findIssuers(cert, certs);
  const isDisabled = !format || (hasPrivateKey(format) && passwordLength < MIN_PASSWORD_LENGTH);

  const chooseFormat = (chosen: CertificateFileFormat) => {
    setFormat(chosen);
    if (!hasPrivateKey(chosen)) setPasswordLength(0);
    if (chosen === 'X509') setChosenCAs([]);
  };

  /** Gives the reason when nothing could be offered. */
  const offerFile = async (): Promise<string | undefined> => {
    const { pem } = cert;
    if (!pem) return t('export-cert.msg.pem-not-found');
    const cas = issuers.filter((ca) => chosenCAs.includes(ca) && ca.isCA && ca.pem);
    switch (format) {
      case 'X509':
        X509.download('certificate.pem', PKIUtils.appendHeader('CERTIFICATE', PKIUtils.fmt2pem(pem)));
        return;
      case 'PKCS7': {
        // It stands on a large library.
        const { PKCS7 } = await import('../export/pkcs7');
        PKCS7.download('certificate.p7b', PKCS7.generate([...cas.map((ca) => ca.pem), pem]));
        return;
      }
      case 'PKCS12':
      case 'GLCK': {
        const authorities = cas.map(({ thumbprintSha256 }) => thumbprintSha256);
        try {
          const password = readPin(PASSWORD_ID);
          const { exported } = await client.exportCert(
            token.id,
            cert.id,
            format,
            password,
            authorities,
            encAlgo,
          );
          if (!exported) return t('export-cert.msg.failed');
          if (format === 'GLCK') GLCK.download('certificate.glck', exported);
          else PKCS12.download('certificate.p12', exported);
          return;
        } catch (error) {
          return t('export-cert.msg.error', { error: Misc.getErrMsg(error) });
        }
      }
      default:
        return t('export-cert.msg.unsupported-format');
    }
  };

  const clickExport = traced('ExportModal.clickExport', async () => {
    const message = await offerFile();
    if (message) pushToast({ type: 'Error', title: t('export-cert.title'), message });
    else pushToast({ message: t('configsettings.proxy.success.export'), isUnseen: true, isPassing: true });
    return !message;
  });

  const toggle = (ca: CertDto, isOn: boolean) =>
    setChosenCAs((before) => (isOn ? [...before, ca] : before.filter((other) => other !== ca)));

  return (
    <HKWModal
      title={t('export-cert.title')}
      body={
        <>
          <CertName cert={cert} />
          <Select
            label={t('export-cert.label.select-format')}
            options={formats}
            value={format}
            onChange={chooseFormat}
          />
          {hasPrivateKey(format) && (
            <>
              <RadioField
                label={t('export-cert.label.enc-algo')}
                options={[
                  { value: 'AES-256-CBC', label: t('export-cert.label.enc-algo-aes256') },
                  { value: 'DES-EDE3-CBC', label: t('export-cert.label.enc-algo-3des') },
                ]}
                value={encAlgo}
                onChange={setEncAlgo}
              />
              <PasswordField
                id={PASSWORD_ID}
                label={t('label.pwd')}
                placeHolder={t('export-cert.label.8-char-req', { format })}
                handleChange={({ target }) => setPasswordLength(target.value.length)}
              />
            </>
          )}
          {format !== 'X509' && issuers.length > 0 && (
            <fieldset className="choice-list">
              <legend>{t('export-cert.label.select-cas')}</legend>
              {issuers.map((ca, position) => (
                <div key={ca.pem}>
                  <Switch
                    id={`export-ca-${position}`}
                    size="small"
                    checked={chosenCAs.includes(ca)}
                    onChange={(isOn) => toggle(ca, isOn)}
                  />{' '}
                  <label htmlFor={`export-ca-${position}`}>{ca.getCn() || ca.serial}</label>
                </div>
              ))}
            </fieldset>
          )}
        </>
      }
      submitBtn={
        <Button type="submit" disabled={isDisabled}>
          {t('button.export')}
        </Button>
      }
      disableSubmit={() => isDisabled}
      onSubmit={clickExport}
      onClose={onClose}
    />
  );
}
