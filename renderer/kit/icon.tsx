import { config, type IconDefinition, type SizeProp } from '@fortawesome/fontawesome-svg-core';
import '@fortawesome/fontawesome-svg-core/styles.css';
import { FontAwesomeIcon } from '@fortawesome/react-fontawesome';
import { LineIcon } from './line-icon';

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
    <LineIcon>
      <rect x="1.75" y="2.75" width="14.5" height="12.5" rx="1.5" />
      <path d="M1.75 6.5h14.5M6.6 6.5v8.75M11.4 6.5v8.75" />
    </LineIcon>
  );
}
