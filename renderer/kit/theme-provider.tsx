import { ConfigProvider } from 'antd';
import { type ComponentType, createContext, type ReactNode, useContext } from 'react';
import { controlLocale } from './control-locales';
import { t } from './i18n';
import { antdTheme } from './theme';

const motion = !matchMedia('(prefers-reduced-motion: reduce)').matches;
const theme = { ...antdTheme, token: { ...antdTheme.token, motion } };

const renderEmpty = () => <div className="kit-empty">{t('common.noData', 'No Data')}</div>;

/** What hangs at a control of a dialog is part of the dialog: on a Mac nobody hears what lies outside of an open one. */
const findPopupContainer = (control?: HTMLElement) =>
  control?.closest<HTMLElement>('.ant-modal-container') ?? document.body;

const IsThemed = createContext(false);

/** Gives the kit's look to controls of the control kit. */
export function ThemeProvider({ children }: { children?: ReactNode }) {
  // Setting the theme costs more than most controls, and a table holds a hundred of them.
  if (useContext(IsThemed)) return children;
  return (
    <IsThemed value>
      <ConfigProvider
        theme={theme}
        locale={controlLocale}
        renderEmpty={renderEmpty}
        getPopupContainer={findPopupContainer}
      >
        {children}
      </ConfigProvider>
    </IsThemed>
  );
}

/** A control of the control kit, or a page with many of them, for which the theme is then set once. */
export const themed =
  <Props extends object>(Content: ComponentType<Props>) =>
  (props: Props) => (
    <ThemeProvider>
      <Content {...props} />
    </ThemeProvider>
  );
