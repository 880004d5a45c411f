import { faExclamationCircle } from '@fortawesome/free-solid-svg-icons';
import {
  cloneElement,
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useId,
  useReducer,
  useState,
} from 'react';
import { classNames } from '../class-names';
import { FormContext } from '../contexts';
import { Icon } from '../icon';
import { ThemeProvider } from '../theme-provider';
import { type FieldErrors, mapError } from './map-error';
import './field.css';

/** What every field takes for the lines around it. */
export interface FieldFrameProps {
  label?: ReactNode;
  help?: ReactNode;
}

export interface FormFieldContainerProps extends FieldFrameProps {
  children: ReactElement<FieldElementProps>;
  errors?: FieldErrors;
  /** Found by the control itself; when not empty it takes the place of the element's validity state. */
  error?: string;
  value?: unknown;
  onChange?: unknown;
  onBlur?(event: FocusEvent<HTMLElement>): void;
  /** Hears of a key once the field has acted on it. */
  onKeyDown?(event: KeyboardEvent<HTMLElement>): void;
  disabled?: boolean;
  /** Shows an error at once, not only after the field was left. */
  validateChanges?: boolean;
}

interface FieldElementProps {
  id?: string;
  [name: string]: unknown;
}

/** Controls of the control kit hand out an object of their own, as a rule without a validity state. */
interface FieldHandle {
  validity?: ValidityState;
}

/** Label, help, field and error, one under the other. Reports the field's error to the form around it. */
export function FormFieldContainer({
  children,
  label,
  help,
  errors,
  error: givenError,
  value,
  onChange,
  onBlur,
  onKeyDown,
  disabled,
  validateChanges,
}: FormFieldContainerProps) {
  const [field, setField] = useState<FieldHandle | null>(null);
  const learnField = useCallback((handle: FieldHandle | null) => setField((known) => known ?? handle), []);
  const [isValidated, setValidated] = useState(false);
  const { registerError } = useContext(FormContext);
  const generatedId = useId();

  // The validity state belongs to the value that reached the element with the last drawing.
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value is the reason to draw again.
  useEffect(drawAgain, [value]);

  /** The form refuses to be sent because of this field. */
  const onInvalid = (event: FormEvent<HTMLInputElement>) => {
    const { validity } = event.currentTarget;
    // Where there is no message of ours, the browser shows its own.
    if (!givenError && !mapError(validity, label, errors)) return;
    event.preventDefault();
    setField(event.currentTarget);
    setValidated(true);
  };

  const error = givenError || (field?.validity ? mapError(field.validity, label, errors) : '');
  const hasError = error !== '';
  useEffect(() => (hasError ? registerError() : undefined), [hasError, registerError]);

  const isShown = hasError && (isValidated || Boolean(validateChanges));
  const id = children.props.id ?? generatedId;
  const helpId = help ? `${generatedId}-help` : '';
  const errorId = isShown ? `${generatedId}-error` : '';

  return (
    <ThemeProvider>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it listens for the field inside. */}
      <div
        className={classNames('kit-field', isShown && 'kit-field-invalid', disabled && 'kit-field-disabled')}
        // A number field that holds a lone "-" is in error, though its value hasn't changed.
        onInput={drawAgain}
        onKeyDown={onKeyDown}
      >
        <label className="kit-field-label" htmlFor={id}>
          {label}
        </label>
        {help && (
          <div className="kit-field-help" id={helpId}>
            {help}
          </div>
        )}
        {cloneElement(children, {
          id,
          ref: learnField,
          'aria-invalid': isShown || undefined,
          'aria-describedby': classNames(helpId, errorId) || undefined,
          onInvalid,
          onBlur: (event: FocusEvent<HTMLElement>) => {
            setValidated(true);
            onBlur?.(event);
          },
          ...(value !== undefined && { value }),
          ...(onChange !== undefined && { onChange }),
        })}
        {isShown && (
          <div className="kit-field-error" id={errorId} role="alert">
            <Icon icon={faExclamationCircle} /> {error}
          </div>
        )}
      </div>
    </ThemeProvider>
  );
}
