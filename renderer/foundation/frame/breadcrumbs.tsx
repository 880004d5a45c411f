import { useTranslation } from 'react-i18next';
import { useContextPath } from '../history';
import { NAVI_I18N_MAP } from '../routes';

/** Where the main window is, in words. */
export function Breadcrumbs() {
  const { t } = useTranslation();
  const segments = useContextPath().split('/');
  const titles = segments
    .filter((segment) => segment !== '')
    .map((segment) => {
      const key = NAVI_I18N_MAP[`/${segment}`];
      return key ? t(key) : (segment[0]!.toUpperCase() + segment.slice(1)).replaceAll('-', ' ');
    });
  // Screen readers tell of a new page then.
  return (
    <div className="breadcrumbs" role="status">
      {titles.join(' / ')}
    </div>
  );
}
