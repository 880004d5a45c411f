import type { ButtonHTMLAttributes } from 'react';

/** A button that looks like a link, for use within a text. */
export function TextButton(props: ButtonHTMLAttributes<HTMLButtonElement>) {
  return <button type="button" className="kit-text-button" {...props} />;
}
