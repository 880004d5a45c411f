import { useLayoutEffect, useState } from 'react';
import { getTableDataFromLocalStorage, saveTableDataToLocalStorage } from '../storage';
import type { TableColumn } from '../types';
import { useStable } from './use-stable';

export interface ColumnToggle {
  columns: TableColumn[];
  newVisibleColumns: string[];
}

export interface VisibleColumnsOptions {
  columns: TableColumn[];
  visibleColumnKeys?: string[];
  saveDataName?: string;
  onColumnToggle?(toggle: ColumnToggle): void;
}

export function useVisibleColumns(options: VisibleColumnsOptions) {
  const { columns, visibleColumnKeys, saveDataName, onColumnToggle } = options;
  const [visibleKeys, setVisibleKeys] = useState(
    () => visibleColumnKeys ?? columns.filter(({ hidden }) => !hidden).map(({ key }) => key),
  );

  // Compared by content: an owner may write the list anew at each drawing.
  const givenKeys = visibleColumnKeys && JSON.stringify(visibleColumnKeys);
  useLayoutEffect(() => {
    if (givenKeys) setVisibleKeys(JSON.parse(givenKeys));
  }, [givenKeys]);

  // True for one drawing after a choice, in which placeholders stand for the columns.
  const [isChanging, setChanging] = useState(false);
  useLayoutEffect(() => {
    if (isChanging) setChanging(false);
  }, [isChanging]);

  const toggleColumns = useStable((toggled: TableColumn[]) => {
    const newVisibleColumns = columns
      .map(({ key }) => key)
      .filter((key) => visibleKeys.includes(key) !== toggled.some((column) => column.key === key));
    setChanging(true);
    setVisibleKeys(newVisibleColumns);
    onColumnToggle?.({ columns: toggled, newVisibleColumns });
    if (saveDataName) {
      const { meta } = getTableDataFromLocalStorage(saveDataName);
      saveTableDataToLocalStorage(saveDataName, { meta, visibleColumns: newVisibleColumns });
    }
  });

  /** Takes over the stored list, unless the owner gives one or none of its columns exists any more. */
  const restoreColumns = (storedKeys: string[]) => {
    const isUsable = columns.some(({ key }) => storedKeys.includes(key));
    if (isUsable && !visibleColumnKeys) setVisibleKeys(storedKeys);
  };

  return { visibleKeys, isChanging, toggleColumns, restoreColumns };
}
