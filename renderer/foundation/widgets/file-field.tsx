import { type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import './fields.css';
import './widgets.css';

export interface FileFieldProps {
  /** Stands in place of "Select file". */
  label?: ReactNode;
  /** Stands after the chosen file. */
  children?: ReactNode;
  disabled?: boolean;
  onChoose(file: File): void;
}

/** A file chooser in the window's language. The browser's own lies over it, unseen, and takes every click. */
export function FileField({ label, children, disabled, onChoose }: FileFieldProps) {
  const { t } = useTranslation();
  const id = useId();
  const [name, setName] = useState('');
  return (
    <div className="file-field">
      <div className="file-field-chooser">
        <input
          id={id}
          type="file"
          disabled={disabled}
          onChange={({ target }) => {
            const file = target.files?.[0];
            // The same file may be chosen again once it has been mended.
            target.value = '';
            if (!file) return;
            setName(file.name);
            onChoose(file);
          }}
        />
        <label htmlFor={id}>{label ?? t('file.select')}</label>
        <span className="cut-text">{name}</span>
      </div>
      {children}
    </div>
  );
}
