import { createElement, Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

export interface TransProps {
  i18nKey: string;
  values?: Record<string, unknown>;
}

const MARKUP = /(<strong>.*?<\/strong>|<br \/>)/s;

/**
 * A text with bold words and line breaks. Values are filled in after the markup has been read, so that the
 * name of a certificate or file stays a name.
 */
export function Trans({ i18nKey, values = {} }: TransProps) {
  const { t, i18n } = useTranslation();
  const fill = (part: string) => i18n.services.interpolator.interpolate(part, values, i18n.language, {});
  const nodes: ReactNode[] = [];
  for (const part of t(i18nKey, { ...values, skipInterpolation: true }).split(MARKUP)) {
    const [, bold] = /^<strong>(.*)<\/strong>$/s.exec(part) ?? [];
    if (part === '<br />') nodes.push(<br />);
    else nodes.push(bold === undefined ? fill(part) : <strong>{fill(bold)}</strong>);
  }
  return createElement(Fragment, null, ...nodes);
}
