/*
 * Shows tables that add rows to those already there, by a button or by scrolling, and a table
 * without rows. The table asks for more through onChange, and the new meta decides how many rows
 * it gets.
 */
import { useState } from 'react';
import { PaginationType, Table, type TableMeta } from '../../index';
import { certificates, columns, getRowKey } from '../certificates';

export const title = 'Growing and empty tables';

/**
 * Not a multiple of the page size of 25, so the last step is a partial one.
 */
const people = certificates.slice(0, 57);

function Growing({ type }: { type: PaginationType }) {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 25, totalItems: people.length });
  // The slice starts at 0, so earlier rows stay. With 57 rows, page 1 ends at 25, page 2 at 50 and
  // page 3 at 75; the slice then stops at 57 and haveNextPage turns false.
  const end = meta.currentPage * meta.pageSize;
  return (
    <div id={type}>
      <Table
        columns={columns.slice(0, 3)}
        items={people.slice(0, end)}
        meta={{ ...meta, haveNextPage: end < people.length }}
        onChange={setMeta}
        getRowKey={getRowKey}
        paginationType={type}
        onItemsCounterFetch={() => setMeta({ ...meta, itemsCountFetched: people.length })}
        disableCheckBoxes
        isAutoCellWidth
      />
    </div>
  );
}

export default function GrowingTables() {
  return (
    <>
      <Growing type={PaginationType.LOAD_MORE} />
      <Growing type={PaginationType.INFINITE_SCROLL} />
      <Table
        columns={columns}
        items={[]}
        meta={{ currentPage: 1, pageSize: 10, totalItems: 0 }}
        onChange={() => {}}
        getRowKey={getRowKey}
      />
    </>
  );
}
