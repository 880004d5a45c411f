import { faExclamationCircle } from '@fortawesome/free-solid-svg-icons';
import type { TFunction } from 'i18next';
import { CertStatus } from '../../../common/enums';
import { Misc } from '../../foundation/misc';
import type { CertDto } from '../../foundation/records/cert-dto';
import { CutText, choiceColumn, HKWTable, type HKWTableProps, textColumn } from '../../foundation/widgets';
import { DateRangeFilter, Icon, type TableColumn, type TableSort, Tooltip } from '../../kit';
import './cert-table.css';

/** A certificate as the table sorts and filters it. */
export interface CertRow {
  id: string;
  /** Position among the certificates of the token, from 1. */
  index: number;
  CN: string;
  notBefore: Date;
  notAfter: Date;
  serial: string;
  isCAStr: 'True' | 'False';
  cert: CertDto;
}

export function toCertRows(certs: readonly CertDto[]): CertRow[] {
  return certs.map((cert, position) => ({
    id: cert.id,
    index: position + 1,
    CN: cert.getCn(),
    notBefore: new Date(cert.notBefore),
    notAfter: new Date(cert.notAfter),
    serial: cert.serial,
    isCAStr: cert.isCA ? 'True' : 'False',
    cert,
  }));
}

export function getDefaultTokenCertTableColumns(
  t: TFunction,
  rows: readonly CertRow[],
): TableColumn<CertRow>[] {
  const widthWithRows = (flexWidth: number) => (rows.length > 0 ? flexWidth : undefined);
  const writeDate = Misc.dateWriter();
  const dateColumn = (key: 'notBefore' | 'notAfter', title: string): TableColumn<CertRow> => ({
    key,
    title,
    flexWidth: 1,
    sorter: true,
    renderFilter: (popupContainer) => (
      <DateRangeFilter columnKey={key} label={t('filter.select-range')} popupContainer={popupContainer} />
    ),
    render: (row) => <span className="wrapped-cell">{writeDate(row[key])}</span>,
  });
  return [
    {
      key: 'CN',
      title: t('cert.subject-cn'),
      flexWidth: widthWithRows(2),
      sorter: true,
      displayRowActions: true,
      hideTooltip: true,
      render: ({ CN, cert }) => (
        <CNCell
          cn={CN}
          showExpired={cert.status === CertStatus.EXPIRED}
          expiredTooltip={t('certStatus.status.EXPIRED')}
        />
      ),
    },
    dateColumn('notBefore', t('cert.valid-from')),
    dateColumn('notAfter', t('cert.valid-to')),
    {
      ...textColumn('serial', t('cert.serial-number')),
      flexWidth: widthWithRows(1.7),
      hidden: true,
      hideTooltip: true,
      render: ({ serial }) => <span className="wrapped-cell">{serial}</span>,
    },
    {
      ...choiceColumn('isCAStr', t('cert.ca'), { true: t('cert.true'), false: t('cert.false') }),
      flexWidth: 1,
      hidden: true,
      render: ({ isCAStr }) => t(isCAStr === 'True' ? 'cert.true' : 'cert.false'),
    },
  ];
}

export interface CNCellProps {
  cn: string;
  showExpired?: boolean;
  expiredTooltip?: string;
}

/** A name on one line, in full as a tooltip when it is cut off, and a mark behind it when it has expired. */
export function CNCell({ cn, showExpired, expiredTooltip }: CNCellProps) {
  return (
    <span className="cert-cn">
      <CutText text={cn} />
      {showExpired && (
        <Tooltip title={expiredTooltip} placement="right">
          <span className="cert-expired" role="img" aria-label={expiredTooltip}>
            <Icon icon={faExclamationCircle} />
          </span>
        </Tooltip>
      )}
    </span>
  );
}

export interface CertTableProps<Row extends CertRow>
  extends Omit<HKWTableProps<Row>, 'items' | 'saveDataName'> {
  certs?: readonly Row[];
  /** Under this name the user's choice of columns, filters and order is kept. */
  storageKey?: string;
}

const AS_LOADED: TableSort = { columnKey: 'index', order: 'ascend' };

export function CertTable<Row extends CertRow>({
  certs = [],
  storageKey = 'Keyward-UserStorage-Certificates',
  defaultSort = AS_LOADED,
  ...table
}: CertTableProps<Row>) {
  return <HKWTable keepsView items={certs} saveDataName={storageKey} defaultSort={defaultSort} {...table} />;
}
