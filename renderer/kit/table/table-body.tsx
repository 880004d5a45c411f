/*
 * Draws the rows of the table, or a note when there are none. Selection reaches each row through
 * the context, while everything else comes down as one props object that the rows pass on to their
 * cells. That split lets a changed check mark redraw the rows without their memoized cells. The
 * first column's content also serves as the row's name for its check box and action buttons.
 */
import { faBoxOpen } from '@fortawesome/free-solid-svg-icons';
import { type CSSProperties, type MouseEvent, memo, type ReactNode, useId, useState } from 'react';
import { classNames } from '../class-names';
import { SelectionContext, useTableContext } from '../contexts';
import { Checkbox } from '../form/checkbox';
import { t } from '../i18n';
import { Icon } from '../icon';
import { ShownTooltip } from '../tooltip';
import type { ActionType, RowAction, RowKey } from '../types';
import { type DrawnColumn, isDerivedColumn } from './column';
import { TableActions } from './table-actions';

export interface TableBodyProps {
  columns: DrawnColumn[];
  /** One for each column. */
  styles: CSSProperties[];
  items: object[];
  /**
   * Must be unique among the items and stable between drawings: it is the React key and also what
   * the selection stores.
   */
  getRowKey(row: object): RowKey;
  getActions?(row: object): RowAction[];
  getBulkActions?(row: object): RowAction[];
  actionType?: ActionType;
  actionsButtonsQuantity?: number;
  pinFirstCol?: boolean;
}

export function TableBodyComponent(props: TableBodyProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: rows of flexible width are no table elements.
    <div role="rowgroup" className="kit-table-body">
      {props.items.map((row) => {
        const key = props.getRowKey(row);
        return <TableRow key={key} rowKey={key} row={row} table={props} />;
      })}
      {props.items.length === 0 && (
        <div className="kit-table-empty">
          <Icon icon={faBoxOpen} size="3x" />
          {t('common.noData', 'No Data')}
        </div>
      )}
    </div>
  );
}

/**
 * Skips drawing while all props are identical, so callers need to keep the same arrays and
 * functions. A new one makes a new props object, which redraws all cells as well.
 */
export const TableBody = memo(TableBodyComponent);

export interface TableRowProps {
  row: object;
  rowKey: RowKey;
  table: TableBodyProps;
}

/**
 * The props object of the body is passed whole as table, not spread or copied: RowCells compares
 * it by identity.
 */
export function TableRow({ row, rowKey, table }: TableRowProps) {
  const { selectedKeys, onSelect, disableCheckBoxes } = useTableContext(SelectionContext, 'TableRow');
  const nameId = useId();
  // Without a list of selected keys the row counts as not selected, and toggling it does nothing.
  const isSelected = selectedKeys?.includes(rowKey) ?? false;
  const toggle = () => {
    if (!selectedKeys) return;
    // A new array is made each time and the old one stays untouched. With keys 1 and 2 selected,
    // toggling 2 gives 1, and toggling 3 gives 1, 2 and 3.
    onSelect?.(isSelected ? selectedKeys.filter((key) => key !== rowKey) : [...selectedKeys, rowKey]);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: as above.
    // biome-ignore lint/a11y/useFocusableInteractive: the controls inside take the focus.
    <div role="row" className={classNames('tableRow', isSelected && 'kit-table-row-selected')}>
      {!disableCheckBoxes && (
        // biome-ignore lint/a11y/useSemanticElements: as above.
        <div role="cell" className="kit-table-check">
          <Checkbox checked={isSelected} onChange={toggle} aria-labelledby={nameId} />
        </div>
      )}
      <RowCells row={row} rowKey={rowKey} table={table} nameId={nameId} />
    </div>
  );
}

/** A change of the selection draws the rows again, but not their cells. */
const RowCells = memo(({ row, rowKey, table, nameId }: TableRowProps & { nameId: string }) => {
  // Worked out once per row and shared by the columns that display actions. The bulk list alone
  // does not bring them up: the cell asks for at least one entry in actions.
  const actions = table.getActions?.(row) ?? [];
  const bulkActions = table.getBulkActions?.(row) ?? [];
  return table.columns.map((column, index) => (
    <TableCell
      key={column.key}
      column={column}
      style={table.styles[index]}
      isPinned={table.pinFirstCol && index === 0}
      contentId={index === 0 ? nameId : undefined}
      content={column.renderSkeletonLoading?.() ?? contentOf(row, column)}
    >
      {column.displayRowActions && !column.renderSkeletonLoading && actions.length > 0 && (
        <TableActions
          id={rowKey}
          rowNameId={nameId}
          actions={actions}
          bulkActions={bulkActions}
          actionType={table.actionType}
          actionsButtonsQuantity={table.actionsButtonsQuantity}
        />
      )}
    </TableCell>
  ));
});

function contentOf(row: object, column: DrawnColumn): ReactNode {
  // A derived column has no field of its own in the row, so without a render function it stays
  // empty instead of reading one by its key.
  if (column.render || isDerivedColumn(column)) return column.render?.(row);
  // The field is drawn as it is, so it has to be something React can draw, such as text or a
  // number; a plain object would throw.
  return (row as Record<string, ReactNode>)[column.key];
}

interface TableCellProps {
  column: DrawnColumn;
  style?: CSSProperties;
  isPinned?: boolean;
  contentId?: string;
  content: ReactNode;
  /** The row's actions, behind the content. */
  children: ReactNode;
}

export function TableCell({ column, style, isPinned, contentId, content, children }: TableCellProps) {
  const [isTipOpen, setTipOpen] = useState(false);
  // Placeholders get no tooltip, as there is no text to show yet.
  const hasTip = !column.hideTooltip && !column.renderSkeletonLoading;
  const closeTip = () => setTipOpen(false);
  // Measured when the pointer enters, since the width can change between drawings. Content 240
  // pixels wide in a box of 180 opens the tooltip; content that fits does not.
  const openWhenCutOff = ({ currentTarget }: MouseEvent) =>
    setTipOpen(hasTip && currentTarget.scrollWidth > currentTarget.clientWidth);
  return (
    // biome-ignore lint/a11y/useSemanticElements: as above.
    <div
      role="cell"
      data-column={column.key}
      className={classNames('kit-table-cell', isPinned && 'kit-table-pinned')}
      style={style}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: assistive technology reads the whole text anyway. */}
      <div id={contentId} className="kit-table-content" onMouseEnter={openWhenCutOff} onMouseLeave={closeTip}>
        {content}
      </div>
      {isTipOpen && <ShownTooltip title={content} onClose={closeTip} />}
      {children}
    </div>
  );
}
