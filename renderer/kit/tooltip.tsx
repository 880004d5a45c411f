import { Tooltip as AntdTooltip, type TooltipProps as AntdTooltipProps } from 'antd';
import type { ReactNode } from 'react';
import { tokens } from './theme';
import { ThemeProvider } from './theme-provider';
import { useWindowEvent } from './use-window-event';

export type TooltipProps = AntdTooltipProps & { theme?: 'dark' | 'light' };

/** An `overlayClassName` of the caller takes the place of the theme's look. */
export function Tooltip({ theme = 'dark', overlayClassName, ...rest }: TooltipProps) {
  return (
    <ThemeProvider>
      <AntdTooltip
        classNames={{ root: overlayClassName ?? 'kit-tooltip' }}
        color={theme === 'light' && !overlayClassName ? tokens.color.surface : undefined}
        {...rest}
      />
    </ThemeProvider>
  );
}

export interface ShownTooltipProps extends Pick<TooltipProps, 'placement'> {
  title: ReactNode;
  /** The Escape key. */
  onClose(): void;
}

/** A tooltip at the element of the class "kit-anchored" around it, open for as long as it is drawn. */
export function ShownTooltip({ title, placement, onClose }: ShownTooltipProps) {
  // First of all: while a tooltip is open, the control kit keeps the key from the dialog under it.
  useWindowEvent(['keydown'], ({ key }) => key === 'Escape' && onClose(), true);
  return (
    <Tooltip open title={title} placement={placement}>
      <span className="kit-anchor" />
    </Tooltip>
  );
}
