/*
 * Offers a help button whose menu has one entry, which passes the given guide address to
 * `openLink` from the app context.
 */
import { faArrowUpRightFromSquare, faCircleQuestion } from '@fortawesome/free-solid-svg-icons';
import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { Icon } from '../../kit';
import { AppContext } from '../app-context';
import { HeaderMenu } from './header-button';

/** Leads to a user guide on the web. */
export function HelpMenu({ guideLink }: { guideLink: string }) {
  const { t } = useTranslation();
  const { openLink } = useContext(AppContext);
  const label = (
    <>
      {t('header.user-guide')} <Icon icon={faArrowUpRightFromSquare} />
    </>
  );
  // `void` drops what `openLink` returns, so the menu doesn't wait for the guide to open.
  const items = [{ key: 'guide', label, onClick: () => void openLink(guideLink) }];
  return <HeaderMenu title={t('header.help')} icon={faCircleQuestion} items={items} />;
}
