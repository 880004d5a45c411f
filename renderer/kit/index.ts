/** The component kit. Loading it sets up its texts, its look and its date formats. */
import './styles/base.css';
import { applyCssVariables } from './theme';

applyCssVariables(document.documentElement);

export * from './constants';
export * from './contexts';
export * from './dates';
export * from './display/button';
export * from './form/form-group';
export * from './form/submit-button';
export { resolvedLanguage } from './i18n';
export * from './icon';
export * from './storage';
export * from './table/column';
export * from './theme-provider';
export * from './tooltip';
export * from './types';
export * from './use-handle-outside-click';
