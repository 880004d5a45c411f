import { faCircleQuestion } from '@fortawesome/free-solid-svg-icons';
import { useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { AppContext } from '../app-context';
import { type HeaderButtonProps, HeaderMenu } from './header-button';

export interface HelpMenuProps {
  /** Address of the user guide. */
  guide: string;
  icon?: HeaderButtonProps['icon'];
}

export function HelpMenu({ guide, icon = faCircleQuestion }: HelpMenuProps) {
  const { t } = useTranslation();
  const { openLink } = useContext(AppContext);
  const items = [{ key: 'guide', label: t('header.user-guide'), onClick: () => void openLink(guide) }];
  return <HeaderMenu title={t('header.help')} icon={icon} items={items} />;
}
