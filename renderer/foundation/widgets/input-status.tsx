import { faCircleCheck, faCircleExclamation } from '@fortawesome/free-solid-svg-icons';
import { Icon } from '../../kit';
import './widgets.css';

export interface InputStatusProps {
  id?: string;
  status: 'success' | 'error';
  message?: string;
}

/** The line under a field. */
export function InputStatus({ id, status, message }: InputStatusProps) {
  if (!message) return null;
  return (
    <div
      id={id}
      className={`input-status input-status-${status}`}
      role={status === 'error' ? 'alert' : 'status'}
    >
      <Icon icon={status === 'error' ? faCircleExclamation : faCircleCheck} /> {message}
    </div>
  );
}
