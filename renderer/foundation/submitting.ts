import type { FormEvent } from 'react';

/** Has `work` done when a form is submitted. By itself the browser would load the page anew. */
export const submitting = (work: () => unknown) => (event: FormEvent) => {
  event.preventDefault();
  void work();
};
