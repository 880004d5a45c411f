import type { TFunction } from 'i18next';
import { PKCS11CertAttributes, UserType } from '../../../common/enums';
import { IPCException } from '../../foundation/client/ipc-exception';
import type { CertDto } from '../../foundation/records/cert-dto';
import { traced } from '../../foundation/traced';
import type { ScreenTools } from '../../foundation/use-screen-tools';
import { textColumn } from '../../foundation/widgets';
import { type TableColumn, Tag } from '../../kit';
import { type CertRow, CNCell, getDefaultTokenCertTableColumns } from './cert-table';

/** A certificate of the document-signing agent, with what the agent says of the credential behind it. */
export interface CredentialRow extends CertRow {
  certificateType: string;
  region: string;
  /** "ACTIVE" for a credential that needs no unlocking. */
  status: string;
}

const { CERT_STATUS, CERT_TYPE, CKA_APPLICATION, CKA_CERT_USER_NAME } = PKCS11CertAttributes;

const attributeOf = ({ certAttributes }: CertDto, type: PKCS11CertAttributes) => certAttributes?.[type] ?? '';

export function toCredentialRow(row: CertRow): CredentialRow {
  return {
    ...row,
    certificateType: attributeOf(row.cert, CERT_TYPE),
    region: attributeOf(row.cert, CKA_APPLICATION),
    status: attributeOf(row.cert, CERT_STATUS),
  };
}

export const isActive = ({ status }: CredentialRow) => status === 'ACTIVE';

export function getCredentialColumns(
  t: TFunction,
  rows: readonly CredentialRow[],
): TableColumn<CredentialRow>[] {
  const general = new Map(getDefaultTokenCertTableColumns(t, rows).map((column) => [column.key, column]));
  const widthWithRows = (flexWidth: number) => (rows.length > 0 ? flexWidth : undefined);
  const wrappedColumn = (key: 'certificateType' | 'region', title: string): TableColumn<CredentialRow> => ({
    ...textColumn(key, title),
    hideTooltip: true,
    render: (row) => <span className="wrapped-cell">{row[key]}</span>,
  });
  return [
    {
      ...general.get('CN')!,
      render: ({ CN, status }) => (
        <CNCell cn={CN} showExpired={status === 'EXPIRED'} expiredTooltip={t('certStatus.status.EXPIRED')} />
      ),
    },
    { ...wrappedColumn('certificateType', t('cert.certificate-type')), flexWidth: widthWithRows(1.7) },
    { ...general.get('notBefore')!, hidden: true },
    // Beside so many columns a date needs more room.
    { ...general.get('notAfter')!, flexWidth: 1.5 },
    { ...wrappedColumn('region', t('cert.region')), flexWidth: widthWithRows(1.5) },
    {
      ...textColumn<CredentialRow>('status', t('cert.qrestatus')),
      flexWidth: widthWithRows(1.2),
      render: (row) => <Tag type={isActive(row) ? 'active' : 'danger'}>{row.status}</Tag>,
    },
  ];
}

const TEXTS = {
  sync: {
    title: 'token.sync-credential.title',
    success: 'token.sync-credential.msg.success',
    failure: 'token.sync-credential.msg.failed',
  },
  unsync: {
    title: 'token.unsync-credential.title',
    success: 'token.unsync-credential.msg.success',
    failure: 'token.unsync-credential.msg.failed',
  },
  unlock: {
    title: 'token.unlock-credential.title',
    success: 'token.unlock-credential.msg.success',
    failure: 'token.unlock-credential.msg.failed',
  },
};

/** The agent takes its instructions in place of a PIN. */
const requestOperation = traced(
  'QRETokenUX.clickSyncCredential',
  async (
    tokenId: string,
    operation: keyof typeof TEXTS,
    region: string,
    { client, t, pushToast }: ScreenTools,
  ) => {
    const texts = TEXTS[operation];
    const title = t(texts.title);
    try {
      await client.login(tokenId, UserType.USER, region);
      pushToast({ type: 'Success', title, message: t(texts.success) });
    } catch (error) {
      const message = t(error instanceof IPCException ? texts.failure : 'error.internal-err');
      pushToast({ type: 'Error', title, message });
    }
  },
);

/** Brings the credentials of all regions from the signing service. */
export function syncCredentials(tokenId: string, tools: ScreenTools): Promise<void> {
  return requestOperation(tokenId, 'sync', 'HKW_ALL_REGIONS', tools);
}

export function unsyncCredentials(tokenId: string, tools: ScreenTools): Promise<void> {
  return requestOperation(tokenId, 'unsync', 'HKW_UNSYNC', tools);
}

export async function unlockCredential(cert: CertDto, tools: ScreenTools): Promise<void> {
  const region = attributeOf(cert, CKA_APPLICATION);
  const userName = attributeOf(cert, CKA_CERT_USER_NAME);
  if (region && userName) {
    await requestOperation(cert.tokenId, 'unlock', `${region}/${userName}`, tools);
    return;
  }
  const title = tools.t('error.internal-err');
  tools.pushToast({ type: 'Error', title, message: 'Missing certificate attributes' });
}
