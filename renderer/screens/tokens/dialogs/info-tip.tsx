import { faInfoCircle } from '@fortawesome/free-solid-svg-icons';
import { Icon, Tooltip } from '../../../kit';

export function InfoTip({ text }: { text: string }) {
  return (
    <Tooltip title={text}>
      <span role="img" aria-label={text} className="info-tip">
        <Icon icon={faInfoCircle} />
      </span>
    </Tooltip>
  );
}
