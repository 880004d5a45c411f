import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../kit';
import { bridge } from '../bridge';
import { SmallWindow, WindowContent } from '../frame/small-window';
import { switchLanguage } from '../i18n';
import { MapData } from '../widgets/map-data';

/** A page can choose a moment in which the user clicks or types elsewhere: a yes follows a pause. */
const PAUSE_MS = 1_000;

/** Asks whether a web page may have what it wants. Whatever ends the window but its one button means no. */
export default function Question() {
  const { t } = useTranslation();
  const query = new URLSearchParams(window.location.search);
  const [isReady, setReady] = useState(false);
  const [canAllow, setCanAllow] = useState(false);
  /** When a key or button went down last, and how long there was none before. */
  const input = useRef({ atMs: 0, pauseMs: 0 });

  const locale = query.get('locale') ?? 'en';
  useEffect(() => {
    void switchLanguage(locale).then(() => setReady(true));
  }, [locale]);
  useEffect(() => {
    if (!isReady) return;
    input.current.atMs = performance.now();
    const timer = setTimeout(() => setCanAllow(true), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [isReady]);
  useEffect(() => {
    const takeInput = (event: Event) => {
      const atMs = performance.now();
      input.current = { atMs, pauseMs: atMs - input.current.atMs };
      const key = event instanceof KeyboardEvent ? event.key : '';
      if (key === 'Escape') window.close();
      // Whoever writes means another window. His next Space is a no.
      if (key.length === 1 && key !== ' ') document.getElementById('decline')?.focus();
    };
    const events = ['keydown', 'pointerdown'];
    for (const name of events) window.addEventListener(name, takeInput);
    return () => {
      for (const name of events) window.removeEventListener(name, takeInput);
    };
  }, []);

  const allow = () => {
    const { atMs, pauseMs } = input.current;
    // A screen reader presses the button without either.
    if (Math.max(pauseMs, performance.now() - atMs) >= PAUSE_MS) bridge.send('question', true);
  };

  if (!isReady) return null;
  const subject = query.get('subject');
  const details = new Map<string, unknown>([
    [t('question.asker'), <strong key="asker">{query.get('asker') || t('question.unknown')}</strong>],
    [t('question.request'), t(`question.wish.${query.get('wish')}`)],
  ]);
  // It may come from the page, and must not turn the text around it.
  if (subject) details.set(t('question.subject'), <bdi>{subject}</bdi>);
  return (
    <SmallWindow>
      <WindowContent
        buttons={
          <>
            <Button buttonType="destructive" disabled={!canAllow} onClick={allow}>
              {t('question.allow')}
            </Button>
            <Button id="decline" autoFocus onClick={() => window.close()}>
              {t('button.decline')}
            </Button>
          </>
        }
      >
        <h1>{t('question.title')}</h1>
        <MapData data={details} />
        <p>{t('question.hint')}</p>
      </WindowContent>
    </SmallWindow>
  );
}
