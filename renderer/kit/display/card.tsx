/*
 * Draws a box that stacks header, content and children inside one inner element. With `onClick`
 * the whole box also becomes a link that the keyboard can reach, described by that inner element's
 * id.
 */
import { type KeyboardEvent, type MouseEvent, type ReactNode, useId, useState } from 'react';
import { classNames } from '../class-names';
import { t } from '../i18n';
import { CardSizeTypes } from '../types';
import './card.css';

export interface CardProps {
  header?: ReactNode;
  content?: ReactNode;
  children?: ReactNode;
  size?: CardSizeTypes | `${CardSizeTypes}`;
  onClick?(event: MouseEvent<HTMLDivElement>): void;
  className?: string;
}

function clickOnEnter(event: KeyboardEvent<HTMLDivElement>): void {
  // Key presses bubble up from controls inside the card; comparing the two targets keeps Enter on
  // an inner button from also triggering the card. `click()` sends a real click event, so
  // `onClick` receives a mouse event here too.
  if (event.key === 'Enter' && event.target === event.currentTarget) event.currentTarget.click();
}

export function Card({ header, content, children, size, onClick, className }: CardProps) {
  // A size that is taken away leaves the last one in force.
  const [lastSize, setLastSize] = useState(size ?? CardSizeTypes.MEDIUM);
  // Setting state while rendering makes React start this render over; the comparison ends that
  // after one round.
  if (size && size !== lastSize) setLastSize(size);
  const id = useId();
  // All clickable cards share one name, so what tells them apart is their content.
  const link = onClick && {
    role: 'link',
    tabIndex: 0,
    'aria-label': t('common.cardAction', 'Card action'),
    'aria-describedby': id,
    onClick,
    onKeyDown: clickOnEnter,
  };
  return (
    <div
      className={classNames('kit-card', `kit-card-${lastSize}`, onClick && 'kit-card-clickable', className)}
      {...link}
    >
      <div id={id} className="kit-card-content">
        {header}
        {content}
        {children}
      </div>
    </div>
  );
}
