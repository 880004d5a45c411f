import { type ReactNode, useState } from 'react';
import { later } from '../later';
import type { ShownTooltipProps } from '../tooltip';

const ShownTooltip = later<ShownTooltipProps>(async () => (await import('../tooltip')).ShownTooltip);

export interface HoverTooltipProps extends Pick<ShownTooltipProps, 'title' | 'placement'> {
  /** Shows the text for the keyboard too. */
  withFocus?: boolean;
  children: ReactNode;
}

/** A tooltip that is drawn only while it shows: a table has hundreds of them. */
export function HoverTooltip({ title, placement, withFocus, children }: HoverTooltipProps) {
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the tooltip repeats the name of the button inside.
    <span
      className="kit-anchored"
      onMouseEnter={() => setOpen(true)}
      onMouseLeave={close}
      onMouseDown={close}
      onFocus={(event) => withFocus && event.target.matches(':focus-visible') && setOpen(true)}
      onBlur={close}
    >
      {children}
      {isOpen && <ShownTooltip title={title} placement={placement} onClose={close} />}
    </span>
  );
}
