import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { IPCMessage } from '../../common/ipc-message';
import { AppProvider, type AppProviderProps } from './app-provider';
import { bridge } from './bridge';
import { IPCClient } from './client/ipc-client';
import { ErrorBoundary } from './error-boundary';
import { startTranslation, switchLanguage } from './i18n';
import { IPCProvider, invokeAhead } from './ipc-context';
import { MainWindow } from './main-window';
import { type Contents, findRoute, type Pages, type Windows } from './routes';
import { ToastProvider } from './toast-provider';

const LONGEST_WAIT_MS = 1000;

/** Shows in this window what its address asks for. */
export async function openWindow(contents: Contents): Promise<void> {
  const query = new URLSearchParams(window.location.search);
  const target = query.get('target');
  void findContent(contents.windows, target)?.load?.();
  if (target === null) askAhead();
  // Loaded anew, the main window stays on its page: no empty one must flash up before it.
  const last = findRoute(query.get('page') ?? '');
  const loading = last && contents.pages[last.route]?.load?.().catch(() => undefined);
  await Promise.all([startTranslation(), loading]);
  // Where no settings are loaded, the address names the language.
  await switchLanguage(query.get('locale') ?? 'en');
  createRoot(document.getElementById('root')!).render(
    <ErrorBoundary>
      <WindowContent target={target} {...contents} />
    </ErrorBoundary>,
  );
}

/** What the main window begins with comes while the window is prepared. Who needs it hears of a failure. */
function askAhead(): void {
  const client = IPCClient.create(invokeAhead);
  const config = invokeAhead(IPCMessage.create('Dashboard', { type: 'Config', event: 'Get' }));
  void Promise.allSettled([config, client.getTokens(), client.getUserInfos()]);
}

function WindowContent({ target, windows, pages }: Contents & { target: string | null }): ReactNode {
  if (target === null) {
    const onLoad = () => {
      reportFinishLoad();
      // The first page is in view. The others are there before anybody opens them.
      requestIdleCallback(() => loadAll(pages), { timeout: LONGEST_WAIT_MS });
    };
    return <ToastProvider>{withState(<MainWindow pages={pages} />, { onLoad })}</ToastProvider>;
  }
  const Content = findContent(windows, target);
  if (!Content) throw new Error(`No window is called "${target}"`);
  switch (target as keyof Windows) {
    case 'enroll':
      return <ToastProvider>{withState(<Content />)}</ToastProvider>;
    case 'termsAndConditions':
      return withState(<Content />, { loadConfigOnly: true });
    case 'pinpad':
    case 'question':
      return <Content />;
  }
}

const withState = (content: ReactNode, options?: Omit<AppProviderProps, 'children'>) => (
  <IPCProvider>
    <AppProvider {...options}>{content}</AppProvider>
  </IPCProvider>
);

function findContent(windows: Windows, target: string | null): Windows[keyof Windows] {
  return target !== null && Object.hasOwn(windows, target) ? windows[target as keyof Windows] : undefined;
}

function loadAll(pages: Pages): void {
  for (const page of Object.values(pages)) void page.load?.();
}

/** The main process holds back what it has to tell until it hears this. */
function reportFinishLoad(): void {
  const message = IPCMessage.create('Dashboard', { type: 'Window', event: 'FinishLoad' });
  bridge.invoke('main', message).catch((error) => console.error('FinishLoad:', error));
}
