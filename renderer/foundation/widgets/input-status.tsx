import { faCircleCheck, faCircleExclamation } from '@fortawesome/free-solid-svg-icons';
import { Icon } from '../../kit';
import './widgets.css';

export interface InputStatusProps {
  id?: string;
  status: 'success' | 'error';
  message?: string;
}

/** The line under a field. Its place is always there: screen readers speak only of what changes in one that they know. */
export function InputStatus({ id, status, message }: InputStatusProps) {
  return (
    <div className="input-status-place" role={status === 'error' ? 'alert' : 'status'}>
      {message && (
        <div id={id} className={`input-status input-status-${status}`}>
          <Icon icon={status === 'error' ? faCircleExclamation : faCircleCheck} /> {message}
        </div>
      )}
    </div>
  );
}
