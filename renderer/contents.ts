import type { Contents } from './foundation/routes';

/** What each window and each path of the main window shows; it is loaded when first needed. */
export const contents: Contents = {
  pages: {},
  windows: {},
};
