import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Wish } from '../../../common/question';
import { Button } from '../../kit';
import { useWindowEvent } from '../../kit/use-window-event';
import { bridge } from '../bridge';
import { SmallWindow, WindowContent } from '../frame/small-window';
import { MapData } from '../widgets/map-data';
import { AllowGuard, type Press } from './allow-guard';
import { WISH_TEXTS } from './wish-texts';

const LOOK_MS = 100;

function pressOf(event: Event): Press {
  if (!(event instanceof KeyboardEvent)) return 'pointer';
  // Space presses buttons.
  return event.key.length === 1 && event.key !== ' ' ? 'text' : 'key';
}

/** Asks whether a web page may have what it wants. Whatever ends the window but its one button means no. */
export default function Question() {
  const { t } = useTranslation();
  const query = new URLSearchParams(window.location.search);
  const [guard] = useState(() => new AllowGuard(performance.now()));
  const [canAllow, setCanAllow] = useState(false);

  useEffect(() => {
    const look = setInterval(() => setCanAllow(guard.look(performance.now())), LOOK_MS);
    return () => clearInterval(look);
  }, [guard]);
  useWindowEvent(['keydown', 'pointerdown'], (event) => {
    const press = pressOf(event);
    setCanAllow(guard.press(press, performance.now()));
    if (!(event instanceof KeyboardEvent)) return;
    if (event.key === 'Escape') window.close();
    // In a form it leads on to the next field, so here only the way back leads to "Allow".
    const isOnward = event.key === 'Tab' && !event.shiftKey;
    if (isOnward) event.preventDefault();
    // Whoever writes means another window. His next Space is a no, however long he pauses before.
    if (press === 'text' || isOnward) document.getElementById('decline')?.focus();
  });

  const allow = () => {
    if (guard.takesYes(performance.now())) bridge.send('question', true);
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
