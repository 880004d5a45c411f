/*
 * Two pictures drawn in the 18 by 18 box of the shared frame, which supplies their stroke and
 * hides them from screen readers.
 */
import { LineIcon } from '../line-icon';

/** A file with a small arrow down. */
export function ReportIcon() {
  return (
    <LineIcon>
      <path d="M10.5 1.75H4.25a1 1 0 0 0-1 1v12.5a1 1 0 0 0 1 1h9.5a1 1 0 0 0 1-1V6l-4.25-4.25V6h4.25" />
      <path d="M9 8.25v5M6.75 11 9 13.25 11.25 11" />
    </LineIcon>
  );
}

/** A window with small curly brackets. */
export function ApiIcon() {
  // The brackets set a stroke of 1.1 over the frame's 1.5.
  return (
    <LineIcon>
      <rect x="1.75" y="2.75" width="14.5" height="12.5" rx="1.5" />
      <path d="M1.75 6h14.5" />
      <path
        d="M7.75 8c-1 0-.9.5-.9 1.25s-.35 1.25-1.1 1.25c.75 0 1.1.5 1.1 1.25S6.75 13 7.75 13M10.25 8c1 0 .9.5.9 1.25s.35 1.25 1.1 1.25c-.75 0-1.1.5-1.1 1.25s.1 1.25-.9 1.25"
        strokeWidth="1.1"
      />
    </LineIcon>
  );
}
