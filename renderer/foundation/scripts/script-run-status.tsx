import { faExclamationCircle } from '@fortawesome/free-solid-svg-icons';
import { Icon, Spinner, Tag, TagType, Tooltip } from '../../kit';
import { PostActionStatus } from './post-action-runs';

const LOOKS: Record<PostActionStatus, { label: string; tag: TagType }> = {
  [PostActionStatus.IN_PROGRESS]: { label: 'In progress', tag: TagType.INFO },
  [PostActionStatus.PENDING]: { label: 'Pending', tag: TagType.WARNING },
  [PostActionStatus.FAILED]: { label: 'Failed', tag: TagType.DANGER },
  [PostActionStatus.SUSPENDED]: { label: 'Suspended', tag: TagType.INACTIVE },
  [PostActionStatus.COMPLETED]: { label: 'Completed', tag: TagType.ACTIVE },
};

export interface ScriptRunStatusProps {
  status: PostActionStatus;
  errorMessage: string;
}

/** How far the run of a script is, and why it has failed. */
export function ScriptRunStatus({ status, errorMessage }: ScriptRunStatusProps) {
  const { label, tag } = LOOKS[status];
  return (
    <span className="script-status">
      {status === PostActionStatus.IN_PROGRESS && <Spinner size="sm" alignment="left" />}
      {status === PostActionStatus.FAILED && (
        <Tooltip title={errorMessage} placement="left">
          <span className="script-error" role="img" aria-label={errorMessage}>
            <Icon icon={faExclamationCircle} />
          </span>
        </Tooltip>
      )}
      <Tag type={tag}>{label}</Tag>
    </span>
  );
}
