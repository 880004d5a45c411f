import { faCircleQuestion } from '@fortawesome/free-solid-svg-icons';
import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { AppContext } from '../app-context';
import { USER_GUIDE_LINK } from '../settings';
import { HeaderMenu } from './header-button';

export function HelpMenu() {
  const { t } = useTranslation();
  const { openLink } = useContext(AppContext);
  const items = [
    { key: 'guide', label: t('header.user-guide'), onClick: () => void openLink(USER_GUIDE_LINK) },
  ];
  return <HeaderMenu title={t('header.help')} icon={faCircleQuestion} items={items} />;
}
