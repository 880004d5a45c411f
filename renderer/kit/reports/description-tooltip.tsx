/*
 * Draws a grid of three columns that sets custom reports against instant ones. The texts are
 * translated at each drawing, and the limit of the instant report comes from the caller so that it
 * agrees with the panel around it.
 */
import { faCheck } from '@fortawesome/free-solid-svg-icons';
import { Fragment, type ReactNode } from 'react';
import { t } from '../i18n';
import { Icon } from '../icon';

/**
 * Also the default limit of the report panel, where it decides whether the instant download is
 * offered.
 */
export const DEFAULT_MAX_DOWNLOAD = 10_000;

/** Compares the two kinds of report. */
export function DescriptionTooltip({ maxDownloadQuantity = DEFAULT_MAX_DOWNLOAD }) {
  // One element can stand in several cells, since React elements are immutable descriptions.
  const check = <Icon icon={faCheck} />;
  const limitedTo = t('table.report.tooltip.limitedTo', 'Limited to');
  const records = t('table.report.tooltip.records', 'records');
  // The first row is the heading, with a blank above the subjects. Subjects are the React keys
  // too, so they must differ from each other in every language.
  const rows: [subject: string, custom: ReactNode, instant: ReactNode][] = [
    [
      ' ',
      t('table.report.tooltip.customReport', 'Custom report'),
      t('table.report.tooltip.instantReport', 'Instant report'),
    ],
    [
      t('table.report.tooltip.exportRecords', 'Export records'),
      t('table.report.tooltip.unlimited', 'Unlimited'),
      `${limitedTo} ${maxDownloadQuantity.toLocaleString()} ${records}`,
    ],
    [
      t('table.report.tooltip.recurringReport', 'Recurring report'),
      check,
      t('table.report.tooltip.noRecurrence', 'No recurrence'),
    ],
    [t('table.report.tooltip.keepFilters', 'Keep filters and columns'), check, check],
    [
      t('table.report.tooltip.columnsAdjustment', 'Columns adjustment'),
      check,
      t('table.report.tooltip.notAvailable', 'Not available'),
    ],
    [
      t('table.report.tooltip.getReportInMinutes', 'Get report in minutes'),
      t('table.report.tooltip.inMinutes', 'In minutes'),
      t('table.report.tooltip.immediately', 'Immediately'),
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
