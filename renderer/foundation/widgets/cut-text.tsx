import { useState } from 'react';
import { Tooltip, type TooltipProps } from '../../kit';
import './widgets.css';

export interface CutTextProps {
  text: string;
  placement?: TooltipProps['placement'];
}

/** A text on one line, in full as a tooltip where it is cut off. */
export function CutText({ text, placement }: CutTextProps) {
  const [isTipOpen, setTipOpen] = useState(false);
  return (
    <Tooltip title={text} placement={placement} open={isTipOpen}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: assistive technology reads the whole text anyway. */}
      <span
        className="cut-text"
        onMouseEnter={({ currentTarget }) =>
          setTipOpen(currentTarget.scrollWidth > currentTarget.clientWidth)
        }
        onMouseLeave={() => setTipOpen(false)}
      >
        {text}
      </span>
    </Tooltip>
  );
}
