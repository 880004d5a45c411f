import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { IPCMessage } from '../../common/ipc-message';
import { ThemeProvider } from '../kit';
import { AppProvider } from './app-provider';
import { bridge } from './bridge';
import { ErrorBoundary } from './error-boundary';
import { startTranslation } from './i18n';
import { IPCProvider } from './ipc-context';
import { MainWindow } from './main-window';
import type { Contents, Windows } from './routes';
import { ToastProvider } from './toast-provider';

/** Shows in this window what its address asks for. */
export async function openWindow(contents: Contents): Promise<void> {
  await startTranslation();
  const target = new URLSearchParams(window.location.search).get('target');
  createRoot(document.getElementById('root')!).render(
    <ErrorBoundary>
      <ThemeProvider>
        <WindowContent target={target} {...contents} />
      </ThemeProvider>
    </ErrorBoundary>,
  );
}

function WindowContent({ target, windows, pages }: Contents & { target: string | null }): ReactNode {
  if (target === null) {
    return (
      <ToastProvider>
        <IPCProvider>
          <AppProvider onLoad={reportFinishLoad}>
            <MainWindow pages={pages} />
          </AppProvider>
        </IPCProvider>
      </ToastProvider>
    );
  }
  const Content = Object.hasOwn(windows, target) && windows[target as keyof Windows];
  if (!Content) throw new Error(`No window is called "${target}"`);
  switch (target as keyof Windows) {
    case 'enroll':
      return (
        <ToastProvider>
          <IPCProvider>
            <AppProvider>
              <Content />
            </AppProvider>
          </IPCProvider>
        </ToastProvider>
      );
    case 'termsAndConditions':
      return (
        <IPCProvider>
          <AppProvider loadConfigOnly>
            <Content />
          </AppProvider>
        </IPCProvider>
      );
    case 'pinpad':
    case 'question':
      return <Content />;
  }
}

/** The main process holds back what it has to tell until it hears this. */
function reportFinishLoad(): void {
  const message = IPCMessage.create('Dashboard', { type: 'Window', event: 'FinishLoad' });
  bridge.invoke('main', message).catch((error) => console.error('FinishLoad:', error));
}
