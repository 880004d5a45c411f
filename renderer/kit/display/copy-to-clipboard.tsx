import { faCheckCircle, faCopy } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import { Icon } from '../icon';
import { Tooltip } from '../tooltip';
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

  const copy = async () => {
    try {
      await navigator.clipboard.writeText(String(valueToBeCopied));
    } catch {
      console.warn('write text is not supported');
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
      onClick={copy}
      onMouseEnter={() => setTipOpen(true)}
      onMouseLeave={() => setTipOpen(false)}
      onFocus={() => setTipOpen(true)}
      onBlur={() => setTipOpen(false)}
    >
      <span className="kit-copy-value">{valueToBeCopied}</span>
      <Tooltip title={tip} open={isTipOpen} placement="top">
        <span>
          <Icon icon={isCopied ? faCheckCircle : faCopy} />
        </span>
      </Tooltip>
      <span className="kit-visually-hidden" role="status">
        {tip}
      </span>
    </button>
  );
}
