import { type ReactNode, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { ContextPath } from '../../common/context-path';
import { IPCMessage } from '../../common/ipc-message';
import { Spinner, ThemeProvider } from '../kit';
import { AppProvider } from './app-provider';
import { bridge } from './bridge';
import { ErrorBoundary } from './error-boundary';
import { startTranslation } from './i18n';
import { IPCProvider } from './ipc-context';
import { MainWindow } from './main-window';
import type { Contents, Pages, Windows } from './routes';
import { ToastProvider } from './toast-provider';

/** Shows in this window what its address asks for. */
export async function openWindow(contents: Contents): Promise<void> {
  const target = new URLSearchParams(window.location.search).get('target');
  const first =
    target === null ? contents.pages[ContextPath.DASHBOARD] : contents.windows[target as keyof Windows];
  // What fails here fails again, and is shown, when the content is drawn.
  const preloading = first?.preload?.().catch(() => undefined);
  await startTranslation();
  await preloading;
  createRoot(document.getElementById('root')!).render(
    <ErrorBoundary>
      <ThemeProvider>
        <WindowContent target={target} {...contents} />
      </ThemeProvider>
    </ErrorBoundary>,
  );
}

function WindowContent({ target, windows, ...contents }: Contents & { target: string | null }): ReactNode {
  if (target === null) {
    return (
      <ToastProvider>
        <IPCProvider>
          <AppProvider
            onLoad={() => {
              reportFinishLoad();
              void preloadPages(contents.pages);
            }}
          >
            <MainWindow {...contents} />
          </AppProvider>
        </IPCProvider>
      </ToastProvider>
    );
  }
  const Content = Object.hasOwn(windows, target) && windows[target as keyof Windows];
  if (!Content) throw new Error(`No window is called "${target}"`);
  const content = (
    <Suspense fallback={<Spinner />}>
      <Content />
    </Suspense>
  );
  switch (target as keyof Windows) {
    case 'enroll':
      return (
        <ToastProvider>
          <IPCProvider>
            <AppProvider>{content}</AppProvider>
          </IPCProvider>
        </ToastProvider>
      );
    case 'termsAndConditions':
      return (
        <IPCProvider>
          <AppProvider loadConfigOnly>{content}</AppProvider>
        </IPCProvider>
      );
    case 'pinpad':
      return content;
  }
}

/** The main process holds back what it has to tell until it hears this. */
function reportFinishLoad(): void {
  const message = IPCMessage.create('Dashboard', { type: 'Window', event: 'FinishLoad' });
  bridge.invoke('main', message).catch((error) => console.error('FinishLoad:', error));
}

/** No page keeps the user waiting once this has run; one at a time, so that he doesn't notice. */
async function preloadPages(pages: Pages): Promise<void> {
  for (const page of Object.values(pages)) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await page.preload?.().catch(() => undefined);
  }
}
