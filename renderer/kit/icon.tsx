import { config, type IconDefinition, type SizeProp } from '@fortawesome/fontawesome-svg-core';
import '@fortawesome/fontawesome-svg-core/styles.css';
import { FontAwesomeIcon } from '@fortawesome/react-fontawesome';

// The style sheet above comes with the bundle, so the library needs to add none to the page.
config.autoAddCss = false;

export interface IconProps {
  icon: IconDefinition;
  size?: SizeProp;
  color?: string;
  className?: string;
}

/** Decoration only: assistive technology skips it, so the control around it needs a name. */
export function Icon(props: IconProps) {
  return <FontAwesomeIcon {...props} />;
}

export function SvgTableSettingsIcon() {
  return (
    <svg
      width="18"
      height="18"
      viewBox="0 0 18 18"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      aria-hidden="true"
    >
      <rect x="1.75" y="2.75" width="14.5" height="12.5" rx="1.5" />
      <path d="M1.75 6.5h14.5M6.6 6.5v8.75M11.4 6.5v8.75" />
    </svg>
  );
}
