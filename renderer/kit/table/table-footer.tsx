/*
 * Draws the line beneath a table's rows in one of two forms: page numbers with a count, or a
 * growing table's status line that loads further rows by button or by scrolling. The settings and
 * the row list come from the table's contexts, and whatever the user asks for leaves through
 * onPageChange as a full copy of the settings with one or two fields changed. Nothing is fetched
 * here: the footer waits until new settings and rows come back through the contexts. The effects
 * for endless scrolling depend on that round trip, since each arrival of rows lets them check
 * again whether the table is full.
 */
import { faChevronDown, faChevronUp } from '@fortawesome/free-solid-svg-icons';
import { Pagination, type PaginationProps, Select } from 'antd';
import {
  cloneElement,
  type MouseEvent,
  type ReactElement,
  type RefObject,
  useEffect,
  useEffectEvent,
  useState,
} from 'react';
import { classNames } from '../class-names';
import { rowsPerPageOptions } from '../constants';
import { PaginationContext, SelectionContext, useTableContext } from '../contexts';
import { Button } from '../display/button';
import { Spinner } from '../display/spinner';
import { t } from '../i18n';
import { Icon } from '../icon';
import { ThemeProvider } from '../theme-provider';
import { Tooltip } from '../tooltip';
import { ButtonType, PaginationType } from '../types';
import './table-footer.css';

export interface TableFooterProps {
  paginationType?: PaginationType;
  /** The element that scrolls. */
  tableRef: RefObject<HTMLElement | null>;
  /**
   * Used by the growing forms alone. Without it their left slot stays an empty div, so the other
   * two parts keep their places.
   */
  onItemsCounterFetch?(event: MouseEvent): void;
}

export function TableFooter({ paginationType, tableRef, onItemsCounterFetch }: TableFooterProps) {
  const { settings, onPageChange } = useTableContext(PaginationContext, 'TableFooter');
  const { disableCheckBoxes, items } = useTableContext(SelectionContext, 'TableFooter');
  const { currentPage, pageSize, totalItems, haveNextPage } = settings;
  const isInfinite = paginationType === PaginationType.INFINITE_SCROLL;
  const loadsMore = isInfinite || paginationType === PaginationType.LOAD_MORE;

  // The highest page asked for from here. While it is greater than the page in the settings, the
  // answer is still on its way and the loading text shows. Zero means nothing was requested yet,
  // as pages count from 1.
  const [requestedPage, setRequestedPage] = useState(0);
  const loadNextPage = () => {
    setRequestedPage(currentPage + 1);
    onPageChange({ ...settings, currentPage: currentPage + 1 });
  };

  // An effect event reads the settings of the latest render, so the listener below need not be
  // attached again whenever the page changes.
  const onScroll = useEffectEvent(() => {
    const { scrollTop, clientHeight, scrollHeight } = tableRef.current!;
    // The end is reached when the hidden part above plus the visible height covers the content:
    // 600 + 400 >= 1000 loads, 500 + 400 does not.
    if (scrollTop + clientHeight >= scrollHeight && haveNextPage) loadNextPage();
  });
  useEffect(() => {
    const table = tableRef.current;
    if (!isInfinite || !table) return;
    // Removal needs the very function that was added, so it is kept in a constant for the cleanup.
    const listener = () => onScroll();
    table.addEventListener('scroll', listener);
    return () => table.removeEventListener('scroll', listener);
  }, [isInfinite, tableRef]);
  // Rows that don't fill the table leave nothing to scroll.
  const fillTable = useEffectEvent(() => {
    const { clientHeight, scrollHeight } = tableRef.current!;
    if (scrollHeight <= clientHeight && haveNextPage) loadNextPage();
  });
  // The count is the effect's trigger: every batch that changes it leads to another check, until
  // the rows overflow the table or no next page is left. An empty table is passed over, so the
  // first rows have to come from the owner.
  const itemCount = items.length;
  useEffect(() => {
    if (isInfinite && itemCount > 0) fillTable();
  }, [isInfinite, itemCount]);

  // A growing table needs a known total above zero. A paged one also shows its footer while the
  // total is unknown, and hides it when even the smaller of page size and first option holds all
  // records: with 25 and 10, a total of 10 hides it and 11 shows it.
  const isShown = loadsMore
    ? Boolean(totalItems)
    : totalItems === undefined || totalItems > Math.min(pageSize, rowsPerPageOptions[0]!);
  // This exit has to stay below all hooks, which React requires in the same order on every render.
  if (!isShown) return null;

  // The paged form counts the rows up to the end of the current page: page 3 with 25 rows gives
  // 75. The total caps it, so page 3 of 57 records reads 57.
  return (
    <ThemeProvider>
      {/* biome-ignore lint/a11y/useSemanticElements: rows of flexible width are no table elements. */}
      <div
        role="rowgroup"
        className={classNames('kit-table-footer', disableCheckBoxes && 'kit-table-footer-narrow')}
      >
        {loadsMore ? (
          <>
            <div>{onItemsCounterFetch && <RecordsCounter onFetch={onItemsCounterFetch} />}</div>
            <div className="kit-table-more" role="status">
              {isInfinite && haveNextPage && requestedPage > currentPage && (
                <>
                  <Spinner size="sm" /> {t('table.loadingMore', 'Loading more data')}
                </>
              )}
              {!isInfinite && haveNextPage && (
                <Button type="button" small onClick={loadNextPage}>
                  {t('table.loadMore', 'Load more')}
                </Button>
              )}
              {!haveNextPage &&
                (isInfinite
                  ? t('table.noMoreData', 'No more records to load.')
                  : t('table.noMoreRecords', 'No more records to load.'))}
            </div>
            <div className="kit-table-footer-end">
              <PageSizeChooser />
              <BackToTop tableRef={tableRef} />
            </div>
          </>
        ) : (
          <>
            <span>
              {t('table.showing', 'Showing')} {Math.min(currentPage * pageSize, totalItems ?? 0)}{' '}
              {t('table.of', 'of')} {totalItems ?? 0}
            </span>
            <Pagination
              size="small"
              showSizeChanger={false}
              showTitle
              current={currentPage}
              pageSize={pageSize}
              total={totalItems ?? 0}
              itemRender={nameItems(currentPage)}
              onChange={(page) => onPageChange({ ...settings, currentPage: page })}
            />
            <PageSizeChooser />
          </>
        )}
      </div>
    </ThemeProvider>
  );
}

/**
 * Another page size also goes back to page 1, because the old page number would point at other
 * rows or past the end.
 */
function PageSizeChooser() {
  const { settings, onPageChange } = useTableContext(PaginationContext, 'TableFooter');
  // Serves as the visible text and as part of the spoken names. The visible copy is hidden from
  // screen readers so that they don't hear it twice.
  const rowsPerPage = t('table.rowsPerPage', 'Rows per page');
  return (
    <div className="kit-table-page-size">
      <span aria-hidden="true">{rowsPerPage}</span>
      <Select
        aria-label={`${rowsPerPage} ${t('common.comboBox', 'combo box')}`}
        value={settings.pageSize}
        options={rowsPerPageOptions.map((size) => ({
          value: size,
          label: size,
          'aria-label': `${rowsPerPage} ${size}`,
          title: '',
        }))}
        size="small"
        popupMatchSelectWidth={false}
        placement="topRight"
        suffix={<Icon icon={faChevronDown} size="sm" />}
        onChange={(size: number) => onPageChange({ ...settings, pageSize: size, currentPage: 1 })}
      />
    </div>
  );
}

function BackToTop({ tableRef }: Pick<TableFooterProps, 'tableRef'>) {
  const name = t('table.backToTop', 'Back to top');
  return (
    <Tooltip title={name} mouseEnterDelay={1}>
      <Button
        type="button"
        className="kit-icon-button kit-table-to-top"
        aria-label={name}
        onClick={() => tableRef.current?.scrollTo({ top: 0, behavior: 'smooth' })}
      >
        <Icon icon={faChevronUp} size="sm" />
      </Button>
    </Tooltip>
  );
}

/**
 * Builds the render function that the pagination calls for its items. It keeps the given element
 * and adds a spoken name.
 */
function nameItems(currentPage: number): PaginationProps['itemRender'] {
  return (page, type, element) => {
    // The general name also remains for the items that jump several pages, since they match none
    // of the cases below.
    let name = `${t('table.pagination.goToPage', 'Go to page')} ${page}`;
    if (type === 'prev') name = t('table.pagination.prev', 'Go to previous page');
    else if (type === 'next') name = t('table.pagination.next', 'Go to next page');
    else if (type === 'page' && page === currentPage) {
      name = `${t('table.pagination.currentPage', 'Current page')} ${page}`;
    }
    return cloneElement(element as ReactElement<{ 'aria-label': string }>, { 'aria-label': name });
  };
}

function RecordsCounter({ onFetch }: { onFetch(event: MouseEvent): void }) {
  const { isItemsCountFetching, itemsCountFetched } = useTableContext(
    PaginationContext,
    'TableFooter',
  ).settings;
  // A running count comes first, so the spinner also replaces a number fetched earlier.
  if (isItemsCountFetching) return <Spinner size="sm" />;
  if (itemsCountFetched) return `${t('table.totalRecords', 'Total records:')} ${itemsCountFetched}`;
  return (
    <Button type="button" small buttonType={ButtonType.SECONDARY} onClick={onFetch}>
      {t('table.getRecordsNumber', 'Show total records')}
    </Button>
  );
}
