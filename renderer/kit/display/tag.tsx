/*
 * Draws an inline label styled by `type`; a given `className` is added to the kit's classes, and
 * other attributes reach the span.
 */
import type { HTMLAttributes } from 'react';
import { classNames } from '../class-names';
import { TagType } from '../types';
import './tag.css';

export interface TagProps extends HTMLAttributes<HTMLSpanElement> {
  type?: TagType | `${TagType}`;
}

export function Tag({ type = TagType.ACTIVE, className, ...rest }: TagProps) {
  return <span {...rest} className={classNames('kit-tag', `kit-tag-${type}`, className)} />;
}
