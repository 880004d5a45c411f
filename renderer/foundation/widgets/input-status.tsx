import { faCircleCheck, faCircleExclamation } from '@fortawesome/free-solid-svg-icons';
import { Icon } from '../../kit';
import './widgets.css';

export interface InputStatusProps {
  status: 'success' | 'error';
  message?: string;
}

/** The line under a field. */
export function InputStatus({ status, message }: InputStatusProps) {
  if (!message) return null;
  return (
    <div className={`input-status input-status-${status}`} role={status === 'error' ? 'alert' : 'status'}>
      <Icon icon={status === 'error' ? faCircleExclamation : faCircleCheck} /> {message}
    </div>
  );
}
