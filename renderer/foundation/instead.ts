import type { SyntheticEvent } from 'react';

/** Does the work in place of what the browser does with a link or a form: it would leave the page. */
export const instead = (work: () => unknown) => (event: SyntheticEvent) => {
  event.preventDefault();
  void work();
};
