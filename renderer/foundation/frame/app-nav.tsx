import {
  faAddressCard,
  faHouse,
  faKey,
  faRightToBracket,
  faScrewdriverWrench,
} from '@fortawesome/free-solid-svg-icons';
import { useContext, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import appIcon from '../../../assets/icons/keyward.svg';
import { ContextPath } from '../../../common/context-path';
import { type NavItem, Navigation, type NavigationHistory } from '../../kit';
import { AppContext, ContextType } from '../app-context';
import { useContextPath, windowHistory } from '../history';
import { ADVANCED_PAGES, NAVI_I18N_MAP, type Pages, type Route } from '../routes';

/** So many clicks on the application's icon bring up what only support needs. */
const CLICKS_FOR_SUPPORT = 5;

/** The entry of all tokens has no page of its own. */
const TOKEN_GROUP = 'token-parent';

/** The side navigation of the main window. */
export function AppNav({ pages }: { pages: Pages }) {
  const { t } = useTranslation();
  const { tokens, config, userInfos, loadContexts } = useContext(AppContext);
  const [clicks, setClicks] = useState(0);
  const path = useContextPath();
  const isSigningIn = path === ContextPath.SIGN_IN;
  const isAdvanced = config?.setting.diagnosis ?? false;
  const isForSupport = clicks >= CLICKS_FOR_SUPPORT;
  const hasUser = userInfos.length > 0;

  const items = useMemo(() => {
    const page = (path: string, name = t(NAVI_I18N_MAP[path]!)): NavItem => ({
      id: `nav${path}`,
      name,
      path,
    });
    const group = (item: NavItem, subItems: NavItem[]): NavItem => ({
      ...item,
      subItems: subItems.map((subItem) => ({ ...subItem, parent: item.id })),
    });
    const tokenPages = tokens
      .filter(({ enable, available }) => enable && available)
      .map(({ id, path, tokenInfo }) => page(`${ContextPath.TOKENS}/${path}/${id}`, tokenInfo.label));
    const advancedPages = [
      ...ADVANCED_PAGES.filter((path) => hasUser || path !== ContextPath.DEVICES).map((path) => page(path)),
      ...(isForSupport
        ? [page(ContextPath.PREFERENCES), page(ContextPath.SCRIPT_RUNNER, 'Script runner')]
        : []),
    ].filter(({ path }) => pages[path as Route]);
    const tokenGroup = { id: 'nav-tokens', name: t('token.nav'), path: TOKEN_GROUP, icon: faKey };
    const advancedGroup = { id: 'nav-advanced', name: t('header.advanced'), icon: faScrewdriverWrench };
    return [
      { ...page(ContextPath.DASHBOARD), icon: faHouse },
      group(tokenGroup, tokenPages),
      ...(hasUser && pages[ContextPath.CERTIFICATE_PROFILES]
        ? [{ ...page(ContextPath.CERTIFICATE_PROFILES), icon: faAddressCard }]
        : []),
      ...(isSigningIn ? [{ ...page(ContextPath.SIGN_IN), icon: faRightToBracket }] : []),
      ...(isAdvanced && advancedPages.length > 0 ? [group(advancedGroup, advancedPages)] : []),
    ];
  }, [t, pages, tokens, hasUser, isSigningIn, isAdvanced, isForSupport]);

  const history: NavigationHistory = {
    location: windowHistory.location,
    push(next) {
      if (next !== TOKEN_GROUP) windowHistory.push(next);
      // The page of a token shows it anew.
      else if (path.startsWith(`${ContextPath.TOKENS}/`)) void loadContexts(ContextType.TOKEN);
    },
  };
  const header = {
    appIcon: (
      // biome-ignore lint/a11y/useKeyWithClickEvents: nothing that a user needs is behind it.
      // biome-ignore lint/a11y/noStaticElementInteractions: as above.
      <img src={appIcon} alt="" onClick={() => setClicks(clicks + 1)} />
    ),
    appLogo: <strong>Halvern Keyward</strong>,
  };
  return <Navigation appNavigation={items} history={history} header={header} displayBranding={false} />;
}
