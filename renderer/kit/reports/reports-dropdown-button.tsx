/*
 * Offers reports of a table, either through a pop-up panel or through a plain button that hands
 * its click to the owner. The button keeps the open state, and the panel closes itself through
 * `onDone` once an action was started. The number of records decides what is drawn: none hides the
 * button, and more than the limit takes away the instant download.
 */
import { type MouseEvent, useRef, useState } from 'react';
import { Button } from '../display/button';
import { t } from '../i18n';
import { BarMenu } from '../table/bar-menu';
import { Tooltip } from '../tooltip';
import { ButtonType, ControlType, PaginationType } from '../types';
import { DEFAULT_MAX_DOWNLOAD, DescriptionTooltip } from './description-tooltip';
import { ReportIcon } from './report-icons';
import './reports.css';

export interface ReportsDropdownButtonProps {
  onDownloadTableData(): void;
  /** Without it no custom report is offered. */
  onCreateReport?(): void;
  /** Records that a report of the table would hold. */
  quantity: number;
  maxDownloadQuantity?: number;
  paginationType?: PaginationType;
  controlType?: ControlType;
  /**
   * Receives the click only when `controlType` is not the dropdown; the dropdown uses it to open
   * and close.
   */
  onButtonClickHandler?(event: MouseEvent): void;
}

export function ReportsDropdownButton(props: ReportsDropdownButtonProps) {
  const { quantity, controlType = ControlType.DROPDOWN, onButtonClickHandler } = props;
  const [isOpen, setOpen] = useState(false);
  // Must stay below the state hook, because React needs the same hooks at every drawing.
  if (quantity === 0) return null;
  // For the other kinds `isOpen` is passed as undefined, and the bar menu then draws neither the
  // arrow nor the pop-up.
  const isDropdown = controlType === ControlType.DROPDOWN;
  return (
    <BarMenu
      tip={t('table.report.createReportTooltip', 'Create report')}
      name={t('table.reportButtonLabel', 'Table report')}
      icon={<ReportIcon />}
      isOpen={isDropdown ? isOpen : undefined}
      onClick={isDropdown ? () => setOpen(!isOpen) : onButtonClickHandler}
      onClose={() => setOpen(false)}
    >
      <ReportPanel {...props} onDone={() => setOpen(false)} />
    </BarMenu>
  );
}

function ReportPanel({
  quantity,
  maxDownloadQuantity = DEFAULT_MAX_DOWNLOAD,
  paginationType,
  onCreateReport,
  onDownloadTableData,
  onDone,
}: ReportsDropdownButtonProps & { onDone(): void }) {
  // The comparison is placed inside this element, so a click in it counts as inside the pop-up and
  // does not close it.
  const panelRef = useRef<HTMLDivElement>(null);
  // With LOAD_MORE the number is left out of the labels, though it still counts against the limit
  // below.
  const isCounted = paginationType !== PaginationType.LOAD_MORE && quantity > 0;
  const count = isCounted ? ` (${quantity.toLocaleString()} ${t('table.report.records', 'records')})` : '';
  // The limit itself is included: with the default, 10,000 records can be downloaded and 10,001
  // cannot. The comparison of report types disappears together with the download.
  const isDownloadAllowed = quantity <= maxDownloadQuantity;
  // Wraps an action into a click handler that closes the panel afterwards; if the action throws,
  // the panel stays open.
  const run = (action: () => void) => () => {
    action();
    onDone();
  };
  return (
    <div ref={panelRef} className="kit-report-panel">
      <strong>{t('table.report.createReportRecords', 'Create report') + count}</strong>
      {isDownloadAllowed && (
        <Tooltip
          theme="light"
          trigger="click"
          placement="topRight"
          getPopupContainer={() => panelRef.current!}
          classNames={{ root: 'kit-report-types-tip' }}
          title={<DescriptionTooltip maxDownloadQuantity={maxDownloadQuantity} />}
        >
          <button type="button" className="kit-text-button">
            {t('table.report.compareReportTypes', 'Compare report types')}
          </button>
        </Tooltip>
      )}
      {onCreateReport && (
        <Button type="button" onClick={run(onCreateReport)}>
          {t('table.report.createCustomReport', 'Create custom report')}
        </Button>
      )}
      {isDownloadAllowed && (
        <>
          <span>
            {t('table.report.for', 'For')} {maxDownloadQuantity.toLocaleString()}{' '}
            {t('table.report.recordsOrFewer', 'records or fewer')}
          </span>
          <Button type="button" buttonType={ButtonType.SECONDARY} onClick={run(onDownloadTableData)}>
            {t('table.report.instantDownload', 'Instant download') + count}
          </Button>
        </>
      )}
    </div>
  );
}
