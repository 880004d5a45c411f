import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { isCertIssuanceSupported } from '../../../common/key-family';
import { AppContext } from '../../foundation/app-context';
import { Misc } from '../../foundation/misc';
import type { CertProfile } from '../../foundation/records/cert-profile';
import { InstructionLinks, MapData } from '../../foundation/widgets';
import { Accordion, PageLevelBanner } from '../../kit';
import { describeExtension, describeIssuer, describeSubject } from './profile-texts';
import './certificate-profiles.css';

/** All that a profile says. */
export function CertProfileDetails({ certProf }: { certProf: CertProfile }) {
  const { t } = useTranslation();
  const { config } = useContext(AppContext);
  const isDiagnosis = config?.setting.diagnosis === true;

  type Line = [title: string, value: unknown];
  const panel = (key: string, headline: string, lines: (Line | false)[]) => ({
    key,
    headline,
    view: <MapData data={new Map(lines.filter((line) => line !== false))} />,
  });

  const general = (): (Line | false)[] => [
    [t('label.name'), certProf.name],
    [t('profile.details.version'), certProf.version],
    Boolean(certProf.description) && [t('profile.details.description'), certProf.description],
    [t('profile.details.system-name'), certProf.systemName],
    isDiagnosis && [t('profile.details.id'), certProf.id],
    isDiagnosis && [t('profile.details.system-type'), certProf.systemType],
    isDiagnosis && [t('profile.details.external-id'), certProf.externalId],
    Boolean(certProf.instructions?.length) && [
      t('profile.details.instructions'),
      <InstructionLinks key="instructions" profile={certProf} />,
    ],
  ];

  const account = (): Line[] => [
    [t('profile.details.account-id'), certProf.accountId],
    [t('profile.details.external-account-id'), certProf.extAcctId],
  ];

  const policy = (): (Line | false)[] => {
    const { allowedKeyStores, deleteInactiveCerts, hkwRecover, allowedUserGroups, scriptData, ...flags } =
      certProf.policy;
    const recovery = hkwRecover?.auto
      ? 'profile.details.key-recovery-manual-auto'
      : 'profile.details.key-recovery-manual';
    return [
      [
        t('profile.allowed-keystore-ids'),
        allowedKeyStores?.length ? JSON.stringify(allowedKeyStores) : t('profile.all-keystores'),
      ],
      [t('profile.details.allow-exprt-keystores'), flags.allowPrivateKeyExport],
      [t('profile.renewal-win-days'), certProf.isForImport ? '—' : flags.renewalWindowDays],
      [t('profile.details.delete-inactive-certs'), deleteInactiveCerts?.enable ?? false],
      deleteInactiveCerts?.enable === true && [
        t('profile.details.delete-inactive-certs-status'),
        [deleteInactiveCerts.inactiveCertStatus ?? []]
          .flat()
          .map(String)
          .map((status) => status.charAt(0).toUpperCase() + status.slice(1).toLowerCase()),
      ],
      [t('profile.details.auto-enroll'), flags.autoEnroll],
      [t('profile.details.dupe-allowed'), flags.allowDuplicate],
      [t('profile.key-escrowed'), flags.keyEscrowed],
      flags.keyEscrowed === true && [
        t('profile.details.key-recoverable'),
        hkwRecover?.enable ? t(recovery) : false,
      ],
      Boolean(allowedUserGroups?.size) && [
        t('profile.details.allowed-user-groups'),
        <TextList
          key="groups"
          texts={[...(allowedUserGroups ?? [])].map(([group, value]) => `${group} : ${value}`)}
        />,
      ],
      Boolean(scriptData?.length) && [t('profile.pp-script'), scriptData?.map(({ name }) => name)],
      flags.requireAdobeTnc === true && [t('profile.details.require-adobe-tnc'), true],
    ];
  };

  const format = (): (Line | false)[] => {
    const { signature, subjectPublicKeyInfo, validity, extensions = [] } = certProf.x509;
    const issuer = describeIssuer(certProf, certProf.hksCerts?.[0]?.hkwCert);
    return [
      issuer !== '' && [t('cert.issuer'), issuer],
      [t('cert.subject'), describeSubject(certProf)],
      [t('cert.sign-algo'), describeAlgorithm(signature)],
      [t('cert.key-algo'), describeAlgorithm(subjectPublicKeyInfo?.algorithm)],
      [t('cert.key-size'), subjectPublicKeyInfo?.keySize],
      [t('profile.details.validity-days'), validity?.days],
      [
        t('cert.extensions'),
        <ul key="extensions" className="profile-extensions">
          {extensions.map((extension) => {
            const { alias, text, names } = describeExtension(extension, t('cert.genByCa'));
            return (
              <li key={alias}>
                {text}
                {names && <TextList texts={names} />}
              </li>
            );
          })}
        </ul>,
      ],
    ];
  };

  return (
    <>
      {!isCertIssuanceSupported(Misc.isMac(), certProf, certProf.policy.allowedKeyStores) && (
        <PageLevelBanner bannerType="warning" description={t('profile.pqc-unsupported-mac')} />
      )}
      <Accordion
        defaultActiveKey="general-info"
        accordionData={[
          panel('general-info', t('profile.details.section.general-info'), general()),
          ...(isDiagnosis ? [panel('account', t('profile.details.section.account'), account())] : []),
          panel('policy', t('profile.details.section.policy'), policy()),
          ...(certProf.isForImport
            ? []
            : [panel('cert-format', t('profile.details.section.cert-format'), format())]),
        ]}
      />
    </>
  );
}

const describeAlgorithm = (algorithm?: { name: string; oid: string }) =>
  algorithm && `${algorithm.name} (${algorithm.oid})`;

function TextList({ texts }: { texts: string[] }) {
  return (
    <ul className="profile-extensions">
      {texts.map((text) => (
        <li key={text}>{text}</li>
      ))}
    </ul>
  );
}
