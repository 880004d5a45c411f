import { faCheck } from '@fortawesome/free-solid-svg-icons';
import { Fragment, type ReactNode } from 'react';
import { t } from '../i18n';
import { Icon } from '../icon';

export const DEFAULT_MAX_DOWNLOAD = 10_000;

/** Compares the two kinds of report. */
export function DescriptionTooltip({ maxDownloadQuantity = DEFAULT_MAX_DOWNLOAD }) {
  const text = (key: string, fallback: string) => t(`table.report.tooltip.${key}`, fallback);
  const check = <Icon icon={faCheck} />;
  const rows: [subject: string, custom: ReactNode, instant: ReactNode][] = [
    [' ', text('customReport', 'Custom report'), text('instantReport', 'Instant report')],
    [
      text('exportRecords', 'Export records'),
      text('unlimited', 'Unlimited'),
      `${text('limitedTo', 'Limited to')} ${maxDownloadQuantity.toLocaleString()} ${text('records', 'records')}`,
    ],
    [text('recurringReport', 'Recurring report'), check, text('noRecurrence', 'No recurrence')],
    [text('keepFilters', 'Keep filters and columns'), check, check],
    [text('columnsAdjustment', 'Columns adjustment'), check, text('notAvailable', 'Not available')],
    [
      text('getReportInMinutes', 'Get report in minutes'),
      text('inMinutes', 'In minutes'),
      text('immediately', 'Immediately'),
    ],
  ];
  return (
    <div className="kit-report-types">
      {rows.map(([subject, custom, instant]) => (
        <Fragment key={subject}>
          <span>{subject}</span>
          <span>{custom}</span>
          <span>{instant}</span>
        </Fragment>
      ))}
    </div>
  );
}
