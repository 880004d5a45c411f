import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../kit';
import { bridge } from '../bridge';
import { SmallWindow, WindowContent } from '../frame/small-window';
import { switchLanguage } from '../i18n';
import { MapData } from '../widgets/map-data';

/** A page can choose a moment in which the user clicks or types elsewhere. */
const ALLOW_AFTER_MS = 1_000;

/** Asks whether a web page may have what it wants. Whatever ends the window but its one button means no. */
export default function Question() {
  const { t } = useTranslation();
  const query = new URLSearchParams(window.location.search);
  const [isReady, setReady] = useState(false);
  const [canAllow, setCanAllow] = useState(false);

  const locale = query.get('locale') ?? 'en';
  useEffect(() => {
    void switchLanguage(locale).then(() => setReady(true));
  }, [locale]);
  useEffect(() => {
    if (!isReady) return;
    const timer = setTimeout(() => setCanAllow(true), ALLOW_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isReady]);
  useEffect(() => {
    const closeOnEscape = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') window.close();
    };
    window.addEventListener('keydown', closeOnEscape);
    return () => window.removeEventListener('keydown', closeOnEscape);
  }, []);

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
            <Button
              buttonType="destructive"
              disabled={!canAllow}
              onClick={() => bridge.send('question', true)}
            >
              {t('question.allow')}
            </Button>
            <Button autoFocus onClick={() => window.close()}>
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
