import type { IconDefinition, SizeProp } from '@fortawesome/fontawesome-svg-core';
import '@fortawesome/fontawesome-svg-core/styles.css';
import { classNames } from './class-names';
import { LineIcon } from './line-icon';

export interface IconProps {
  icon: IconDefinition;
  size?: SizeProp;
  color?: string;
  className?: string;
}

/**
 * Decoration only: assistive technology skips it, so the control around it needs a name. The icons' own component would
 * be a tenth of the script that a window waits for.
 */
export function Icon({ icon: { iconName, icon }, size, color, className }: IconProps) {
  const [width, height, , , path] = icon;
  return (
    <svg
      className={classNames('svg-inline--fa', `fa-${iconName}`, size && `fa-${size}`, className)}
      viewBox={`0 0 ${width} ${height}`}
      color={color}
      aria-hidden="true"
    >
      <path fill="currentColor" d={String(path)} />
    </svg>
  );
}

export function SvgTableSettingsIcon() {
  return (
    <LineIcon>
      <rect x="1.75" y="2.75" width="14.5" height="12.5" rx="1.5" />
      <path d="M1.75 6.5h14.5M6.6 6.5v8.75M11.4 6.5v8.75" />
    </LineIcon>
  );
}
