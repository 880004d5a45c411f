import { Tooltip as AntdTooltip, type TooltipProps as AntdTooltipProps } from 'antd';
import { tokens } from './theme';
import { ThemeProvider } from './theme-provider';

export type TooltipProps = AntdTooltipProps & { theme?: 'dark' | 'light' };

/** A `classNames` or `overlayClassName` of the caller takes the place of the theme's look. */
export function Tooltip({ theme = 'dark', ...rest }: TooltipProps) {
  return (
    <ThemeProvider>
      <AntdTooltip
        classNames={{ root: rest.overlayClassName ?? `kit-tooltip kit-tooltip-${theme}` }}
        color={theme === 'light' ? tokens.color.surface : undefined}
        {...rest}
      />
    </ThemeProvider>
  );
}
