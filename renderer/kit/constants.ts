/** Row actions shown as icon buttons when a table doesn't say how many. */
export const DEFAULT_BUTTONS_QUANTITY = 2;
/** Position of the first action that may become an icon button. */
export const START_INDEX = 0;
export const rowsPerPageOptions = [10, 25, 50, 100];
/** Length from which the search text of a select filter narrows its options. */
export const DEFAULT_INPUT_MIN_CHARACTERS = 3;
export const EVENT_KEYS = { ENTER: 'Enter' } as const;
/** Stands for the table settings menu where the open pop-up is named by a column's key. */
export const configMenuKey = '*';
