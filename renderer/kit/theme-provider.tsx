import { ConfigProvider } from 'antd';
import type { ReactNode } from 'react';
import { controlLocales } from './dates';
import { resolvedLanguage, t } from './i18n';
import { antdTheme } from './theme';

const motion = !matchMedia('(prefers-reduced-motion: reduce)').matches;
const theme = { ...antdTheme, token: { ...antdTheme.token, motion } };

const renderEmpty = () => <div className="kit-empty">{t('common.noData', 'No Data')}</div>;

/** Gives the kit's look to controls of the control kit. */
export function ThemeProvider({ children }: { children?: ReactNode }) {
  return (
    <ConfigProvider theme={theme} locale={controlLocales[resolvedLanguage]} renderEmpty={renderEmpty}>
      {children}
    </ConfigProvider>
  );
}
