import type { TFunction } from 'i18next';
import { FreeTextFilter, type RowAction, SelectFilter, type TableColumn, Tag } from '../../kit';

type Key<Row> = Extract<keyof Row, string>;

/** A sortable column that shows a field as it is, with a free text filter. */
export function textColumn<Row extends object>(key: Key<Row>, title: string): TableColumn<Row> {
  return {
    key,
    title,
    sorter: true,
    renderFilter: () => <FreeTextFilter columnKey={key} label={title} />,
    render: (row) => String(row[key] ?? ''),
  };
}

/** A sortable column that is filtered by one of a few values, given with their labels. */
export function choiceColumn<Row extends object>(
  key: Key<Row>,
  title: string,
  choices: Readonly<Record<string, string>>,
): TableColumn<Row> {
  const items = Object.entries(choices).map(([value, label]) => ({ value, label }));
  return {
    ...textColumn(key, title),
    renderFilter: () => (
      <SelectFilter columnKey={key} label={title} multi={false} minSearchLength={1} items={items} />
    ),
  };
}

/** Says by a tag whether each record is active. */
export function statusColumn<Row extends { status: 'ACTIVE' | 'INACTIVE' }>(
  title: string,
  t: TFunction,
): TableColumn<Row> {
  const labels = { active: t('label.active'), inactive: t('label.inactive') };
  return {
    ...choiceColumn<Row>('status' as Key<Row>, title, labels),
    render: ({ status }) => {
      const type = status === 'ACTIVE' ? 'active' : 'inactive';
      return <Tag type={type}>{labels[type]}</Tag>;
    },
  };
}

/** An entry in the menu of a row. */
export function rowAction(title: string, onClick: () => unknown, isVisible = true): RowAction {
  return { title, isVisible, onClick: () => void onClick() };
}
