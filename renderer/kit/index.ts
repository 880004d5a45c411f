/** The component kit. Loading it sets up its texts, its look and its date formats. */
import './styles/base.css';
import { applyCssVariables } from './theme';

// Custom properties set on the root element are inherited by the whole page. The call runs on
// import and needs a `document`. Although it stands above the exports, the modules they name are
// evaluated before it, since a module's dependencies load ahead of its own statements; none of
// them may count on its effect while loading.
applyCssVariables(document.documentElement);

export * from './constants';
export * from './contexts';
export * from './dates';
export * from './display/accordion';
export * from './display/button';
export * from './display/card';
export * from './display/copy-to-clipboard';
export * from './display/page-level-banner';
export * from './display/pie-chart';
export * from './display/spinner';
export * from './display/tag';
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
export * from './navigation/navigation';
export * from './navigation/types';
export * from './storage';
export * from './table/column';
export * from './theme-provider';
export * from './tooltip';
export * from './types';
export * from './use-handle-outside-click';
