/*
 * Draws a message bar whose icon, colour class and screen reader role follow from its type.
 * Closing it has two paths: with `onDismiss` the click goes to the owner and the banner stays
 * until the owner removes it, otherwise the banner hides itself through its own state.
 */
import {
  faCheckCircle,
  faExclamationCircle,
  faExclamationTriangle,
  faInfoCircle,
  faXmark,
  type IconDefinition,
} from '@fortawesome/free-solid-svg-icons';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { controlLocale } from '../control-locales';
import { Icon } from '../icon';
import { PageLevelBannerType } from '../types';
import './page-level-banner.css';

export interface PageLevelBannerProps {
  bannerType: PageLevelBannerType | `${PageLevelBannerType}`;
  title?: ReactNode;
  description?: ReactNode;
  /** For an owner who tells screen readers of it himself. */
  isSilent?: boolean;
  showDismissIcon?: boolean;
  /** When given, the owner decides whether the banner goes. */
  onDismiss?(event: MouseEvent<HTMLButtonElement>): void;
}

/**
 * Serves twice: the `Record` type makes the compiler ask for an icon for each banner type, and the
 * keys are the list that the component checks `bannerType` against.
 */
const icons: Record<PageLevelBannerType, IconDefinition> = {
  [PageLevelBannerType.INFO]: faInfoCircle,
  [PageLevelBannerType.SUCCESS]: faCheckCircle,
  [PageLevelBannerType.WARNING]: faExclamationTriangle,
  [PageLevelBannerType.ERROR]: faExclamationCircle,
};

export function PageLevelBanner({
  bannerType,
  title,
  description,
  isSilent,
  showDismissIcon,
  onDismiss,
}: PageLevelBannerProps) {
  // Lasts as long as the component stays mounted; new texts in the props don't bring a dismissed
  // banner back.
  const [isDismissed, setDismissed] = useState(false);
  // `Object.hasOwn` looks at own keys alone, so an inherited name such as "toString" is refused
  // too.
  if (!Object.hasOwn(icons, bannerType)) throw new Error('Unknown bannerType');
  if (isDismissed) return null;
  // An alert interrupts what a screen reader is saying, a status waits for a pause.
  const role = bannerType === PageLevelBannerType.ERROR ? 'alert' : 'status';
  return (
    <div className={`kit-banner kit-banner-${bannerType}`} role={isSilent ? undefined : role}>
      <Icon icon={icons[bannerType]} size="lg" className="kit-banner-icon" />
      <div className="kit-banner-text">
        {title && (
          <>
            <strong>{title}</strong>
            <br />
          </>
        )}
        {description}
      </div>
      {showDismissIcon && (
        <button
          type="button"
          className="kit-icon-button"
          aria-label={controlLocale.global?.close}
          onClick={onDismiss ?? (() => setDismissed(true))}
        >
          <Icon icon={faXmark} />
        </button>
      )}
    </div>
  );
}
