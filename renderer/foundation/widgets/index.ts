/** What the screens share beside the kit. */
export { CopyToClipboard } from '../../kit';
export * from './columns';
export * from './cut-text';
export * from './dropdown-select';
export * from './file-field';
export * from './hkw-modal';
export * from './hkw-spinner';
export * from './hkw-table';
export * from './input-status';
export * from './map-data';
export * from './menu-dropdown';
export * from './password-field';
export * from './password-input';
export * from './pin-field';
export * from './radio-field';
export * from './result-field';
export * from './use-outside-click';
