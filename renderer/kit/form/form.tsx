/*
 * Draws a form and shares an error count with everything inside it through `FormContext`. A field
 * calls `registerError` when it comes into error and calls the function it gets back once the
 * error is gone or the field unmounts.
 */
import { type FormHTMLAttributes, useCallback, useMemo, useState } from 'react';
import { classNames } from '../class-names';
import { FormContext } from '../contexts';
import { FormSize } from '../types';
import './form.css';

export interface FormProps extends FormHTMLAttributes<HTMLFormElement> {
  center?: boolean;
  verticalPadding?: boolean;
  horizontalPadding?: boolean;
  size?: FormSize | `${FormSize}`;
}

/** Counts the fields inside that have an error, shown or not. `SubmitButton` waits for none. */
export function Form({
  center,
  verticalPadding,
  horizontalPadding,
  size = FormSize.XXL,
  className,
  children,
  ...rest
}: FormProps) {
  const [errorCount, setErrorCount] = useState(0);
  // Must keep its identity: fields have it among their effect's dependencies, so a new function
  // per render would make them release and register again each time.
  const registerError = useCallback(() => {
    // Lets each registration be taken back once; a second call of the release leaves the count
    // alone.
    let isHeld = true;
    setErrorCount((count) => count + 1);
    return () => {
      if (isHeld) setErrorCount((count) => count - 1);
      isHeld = false;
    };
  }, []);
  const context = useMemo(() => ({ registerError, errorCount }), [registerError, errorCount]);

  return (
    <FormContext.Provider value={context}>
      <form
        // biome-ignore lint/a11y/noRedundantRoles: browsers give the role only to forms with a name.
        role="form"
        {...rest}
        className={classNames(
          'kit-form',
          `kit-size-${size}`,
          center && 'kit-form-center',
          verticalPadding && 'kit-form-vertical',
          horizontalPadding && 'kit-form-horizontal',
          className,
        )}
      >
        {children}
      </form>
    </FormContext.Provider>
  );
}
