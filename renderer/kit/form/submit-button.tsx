import { useContext } from 'react';
import { FormContext } from '../contexts';
import { Button, type ButtonProps } from '../display/button';

/** Disabled while a field of the form around it has an error, shown or not. */
export function SubmitButton({ disabled, ...rest }: ButtonProps) {
  const { errorCount } = useContext(FormContext);
  return <Button {...rest} type="submit" disabled={disabled || errorCount !== 0} />;
}
