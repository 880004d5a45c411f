import type { ReactNode } from 'react';
import { ApiHelperButton, type ApiHelperButtonProps } from '../reports/api-helper-button';
import { ReportsDropdownButton, type ReportsDropdownButtonProps } from '../reports/reports-dropdown-button';
import { TableFrame, type TableFrameProps } from './table-frame';
import { TableSettingsButton } from './table-settings';

export interface TableTopButtons {
  /** The left side of the bar. */
  actionButtons?: ReactNode;
  /** The beginning of the group on the right side. */
  actionGroupButtons?: ReactNode;
  isApiHelperButton?: boolean;
  apiHelperButtonProps?: ApiHelperButtonProps;
  reportButtonProps?: ReportsDropdownButtonProps;
  /** Puts the table's settings into the bar instead of the header line. */
  isTableSettingsButton?: boolean;
}

export interface TableProps<Row extends object = object> extends TableFrameProps<Row> {
  topButtons?: TableTopButtons;
}

/** Shows the rows that its owner gives, and reports every wish for other ones. */
export function Table<Row extends object>({ topButtons, ...table }: TableProps<Row>) {
  const { loading, columns, paginationType, TableColumnToggleListComponent } = table;
  return (
    <TableFrame
      {...table}
      hideSettingsToggle={topButtons?.isTableSettingsButton}
      topBar={
        topButtons && (
          <div className="kit-table-bar">
            <div className="kit-table-bar-group">{topButtons.actionButtons}</div>
            <div className="kit-table-bar-group">
              {topButtons.actionGroupButtons}
              {topButtons.isApiHelperButton && !loading && (
                <ApiHelperButton {...topButtons.apiHelperButtonProps} />
              )}
              {topButtons.reportButtonProps && (
                <ReportsDropdownButton {...topButtons.reportButtonProps} paginationType={paginationType} />
              )}
              {topButtons.isTableSettingsButton && !loading && (
                <TableSettingsButton
                  columns={columns}
                  TableColumnToggleListComponent={TableColumnToggleListComponent}
                />
              )}
            </div>
          </div>
        )
      }
    />
  );
}
