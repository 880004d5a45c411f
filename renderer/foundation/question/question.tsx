import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Wish } from '../../../common/question';
import { Button } from '../../kit';
import { useWindowEvent } from '../../kit/use-window-event';
import { bridge } from '../bridge';
import { SmallWindow, WindowContent } from '../frame/small-window';
import { MapData } from '../widgets/map-data';
import { WISH_TEXTS } from './wish-texts';

/** A page can choose a moment in which the user clicks or types elsewhere: a yes follows a pause. */
const PAUSE_MS = 1_000;
/** Whoever has typed elsewhere may take the mouse next. */
const PAUSE_AFTER_TEXT_MS = 5_000;
const LOOK_MS = 100;

/** Asks whether a web page may have what it wants. Whatever ends the window but its one button means no. */
export default function Question() {
  const { t } = useTranslation();
  const query = new URLSearchParams(window.location.search);
  const [canAllow, setCanAllow] = useState(false);
  /** When the pause after all keys and clicks is over, and whether the last of them came after such a pause. */
  const pause = useRef({ endMs: performance.now() + PAUSE_MS, wasOver: false });

  useEffect(() => {
    if (canAllow) return;
    const look = setInterval(() => setCanAllow(performance.now() >= pause.current.endMs), LOOK_MS);
    return () => clearInterval(look);
  }, [canAllow]);
  useWindowEvent(['keydown', 'pointerdown'], (event) => {
    const key = event instanceof KeyboardEvent ? event.key : '';
    const isText = key.length === 1 && key !== ' ';
    const nowMs = performance.now();
    const wasOver = nowMs >= pause.current.endMs;
    const nextMs = nowMs + (isText ? PAUSE_AFTER_TEXT_MS : PAUSE_MS);
    pause.current = { endMs: Math.max(pause.current.endMs, nextMs), wasOver };
    if (key === 'Escape') window.close();
    // Other keys lead to the button, or press it: they would lose it.
    if (isText || (!key && !wasOver)) setCanAllow(false);
    // In a form it leads on to the next field, so here only the way back leads to "Allow".
    const isOnward = key === 'Tab' && !(event as KeyboardEvent).shiftKey;
    if (isOnward) event.preventDefault();
    // Whoever writes means another window. His next Space is a no, however long he pauses before.
    if (isText || isOnward) document.getElementById('decline')?.focus();
  });

  const allow = () => {
    // A screen reader presses the button without a key.
    const { endMs, wasOver } = pause.current;
    if (wasOver || performance.now() >= endMs) bridge.send('question', true);
  };

  const subject = query.get('subject');
  const details = new Map<string, unknown>([
    [
      t('question.asker'),
      <strong key="asker" id="asker">
        {query.get('asker') || t('question.unknown')}
      </strong>,
    ],
    [
      t('question.request'),
      <span key="request" id="request">
        {t(WISH_TEXTS[query.get('wish') as Wish])}
      </span>,
    ],
  ]);
  // It may come from the page, and must not turn the text around it.
  if (subject) details.set(t('question.subject'), <bdi id="subject">{subject}</bdi>);
  return (
    <SmallWindow>
      <WindowContent
        buttons={
          <>
            <Button buttonType="destructive" disabled={!canAllow} onClick={allow}>
              {t('question.allow')}
            </Button>
            {/* Screen readers read the button that has the focus, and what describes it. */}
            <Button
              id="decline"
              aria-describedby="title asker request subject"
              autoFocus
              onClick={() => window.close()}
            >
              {t('button.decline')}
            </Button>
          </>
        }
      >
        <h1 id="title">{t('question.title')}</h1>
        <MapData data={details} />
        <p>{t('question.hint')}</p>
      </WindowContent>
    </SmallWindow>
  );
}
