import { faInfoCircle } from '@fortawesome/free-solid-svg-icons';
import { Icon, Tooltip } from '../../kit';
import './widgets.css';

/** An icon that explains what stands before it. */
export function InfoTip({ text }: { text: string }) {
  return (
    <Tooltip title={text} trigger={['hover', 'focus']}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must bring up the text too. */}
      <span role="img" aria-label={text} tabIndex={0} className="info-tip">
        <Icon icon={faInfoCircle} />
      </span>
    </Tooltip>
  );
}
