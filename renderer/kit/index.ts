/** The component kit. Loading it sets up its texts, its look and its date formats. */
import './styles/base.css';
import { applyCssVariables } from './theme';

applyCssVariables(document.documentElement);

export * from './constants';
export * from './contexts';
export * from './dates';
export * from './display/button';
export * from './form/checkbox';
export * from './form/date-picker';
export * from './form/form';
export * from './form/form-field-container';
export * from './form/form-group';
export * from './form/input';
export type { InputProps } from './form/input-props';
export * from './form/map-error';
export * from './form/select';
export * from './form/submit-button';
export { resolvedLanguage } from './i18n';
export * from './icon';
export * from './storage';
export * from './table/column';
export * from './theme-provider';
export * from './tooltip';
export * from './types';
export * from './use-handle-outside-click';
