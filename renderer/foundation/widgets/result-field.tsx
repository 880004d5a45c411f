import { FormFieldContainer } from '../../kit';
import './fields.css';

export interface ResultFieldProps {
  label: string;
  text: string;
  /** Keeps the lines of the text as they are. */
  keepsLines?: boolean;
}

/** Shows a text that is meant to be copied. */
export function ResultField({ label, text, keepsLines }: ResultFieldProps) {
  return (
    <FormFieldContainer label={label}>
      <textarea
        // A new field shows its text from the beginning, also when it gets the focus.
        key={text}
        className="result-field"
        rows={3}
        wrap={keepsLines ? 'off' : 'soft'}
        readOnly
        value={text}
      />
    </FormFieldContainer>
  );
}
