/*
 * Shows a value as a button that writes it to the clipboard when pressed. Hover or visible
 * keyboard focus opens a tooltip, and the result of a copy decides the icon and the tooltip's
 * text. That text is also kept in a hidden status element, so screen readers hear of the change
 * even while the tooltip is closed.
 */
import { faCheckCircle, faCopy } from '@fortawesome/free-solid-svg-icons';
import { useId, useState } from 'react';
import { Icon } from '../icon';
import { ShownTooltip } from '../tooltip';
import './copy-to-clipboard.css';

export interface CopyToClipboardProps {
  valueToBeCopied: string | number;
  toolTipMessage?: string;
  copiedToolTipMessage?: string;
  onCopiedToClipboardSuccessfully?(): void;
  onCopiedToClipboardFailed?(): void;
}

export function CopyToClipboard({
  valueToBeCopied,
  toolTipMessage,
  copiedToolTipMessage,
  onCopiedToClipboardSuccessfully,
  onCopiedToClipboardFailed,
}: CopyToClipboardProps) {
  const [isCopied, setCopied] = useState(false);
  const [isTipOpen, setTipOpen] = useState(false);
  const [tip, setTip] = useState(toolTipMessage);

  const tipId = useId();
  const closeTip = () => setTipOpen(false);
  const copy = async () => {
    try {
      // Where the browser offers no `navigator.clipboard`, this throws inside the `try` as well,
      // so a missing clipboard and a refused write end in the same branch.
      await navigator.clipboard.writeText(String(valueToBeCopied));
    } catch {
      console.warn('write text is not supported');
      // Takes back the success text that an earlier copy may have left.
      setTip(toolTipMessage);
      onCopiedToClipboardFailed?.();
      return;
    }
    setCopied(true);
    setTip(copiedToolTipMessage);
    onCopiedToClipboardSuccessfully?.();
  };

  return (
    <button
      type="button"
      className="kit-copy"
      aria-describedby={tipId}
      onClick={copy}
      onMouseEnter={() => setTipOpen(true)}
      onMouseLeave={closeTip}
      // A dialog that opens puts the focus here too, and the tooltip would cover the text above.
      onFocus={({ target }) => target.matches(':focus-visible') && setTipOpen(true)}
      onBlur={closeTip}
    >
      <span className="kit-copy-value">
        <span>{valueToBeCopied}</span>
      </span>
      <span className="kit-anchored">
        <Icon icon={isCopied ? faCheckCircle : faCopy} />
        {isTipOpen && tip && <ShownTooltip title={tip} onClose={closeTip} />}
      </span>
      <span id={tipId} className="kit-visually-hidden" role="status">
        {tip}
      </span>
    </button>
  );
}
