/*
 * Draws a faint full circle with a quarter arc on top, both in the current text colour, so the
 * classes for size, alignment and colour decide the look.
 */
import { SpinnerAlignmentTypes, SpinnerColorTypes, SpinnerSizeTypes } from '../types';
import './spinner.css';

export interface SpinnerProps {
  size?: SpinnerSizeTypes | `${SpinnerSizeTypes}`;
  alignment?: SpinnerAlignmentTypes | `${SpinnerAlignmentTypes}`;
  color?: SpinnerColorTypes | `${SpinnerColorTypes}`;
}

export function Spinner({
  size = SpinnerSizeTypes.LARGE,
  alignment = SpinnerAlignmentTypes.CENTER,
  color = SpinnerColorTypes.BLUE,
}: SpinnerProps) {
  // Radius 17 plus half the stroke, 2, makes 19, which stays inside the view box's half width of
  // 20.
  return (
    <span className={`kit-spinner kit-spinner-${size} kit-spinner-${alignment} kit-spinner-${color}`}>
      <svg viewBox="0 0 40 40" fill="none" stroke="currentColor" strokeWidth="4" aria-hidden="true">
        <circle cx="20" cy="20" r="17" opacity="0.2" />
        <path d="M20 3a17 17 0 0 1 17 17" strokeLinecap="round" />
      </svg>
    </span>
  );
}
