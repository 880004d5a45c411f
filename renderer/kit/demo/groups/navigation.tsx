/*
 * Runs the navigation without a router. The current path is plain state: the navigation reads it
 * through a small history object and changes it through push, and a text field edits the same path
 * by hand. Reports of collapsing are collected and printed beside it.
 */
import { faFileLines, faGear, faHouse, faKey } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import { type NavItem, Navigation } from '../../index';
import { BrandMark } from '../../navigation/brand';
import { say } from '../say';

export const title = 'Navigation';

/**
 * Each sub-item repeats the id of the item it sits in as its parent, so the two must be changed
 * together.
 */
const items: NavItem[] = [
  { id: 'home', name: say('Dashboard', 'Übersicht', 'ダッシュボード'), path: '/dashboard', icon: faHouse },
  {
    id: 'tokens',
    name: say('Tokens', 'Token', 'トークン'),
    path: '/tokens',
    icon: faKey,
    subItems: [
      { id: 'token-1', parent: 'tokens', name: 'Software', path: '/tokens/1' },
      { id: 'token-2', parent: 'tokens', name: 'YubiKey 5 NFC', path: '/tokens/2' },
    ],
  },
  {
    id: 'profiles',
    name: say('Certificate profiles', 'Zertifikatsprofile', '証明書プロファイル'),
    path: '/profiles',
    icon: faFileLines,
  },
  { id: 'settings', name: say('Settings', 'Einstellungen', '設定'), path: '/settings', icon: faGear },
];

export default function NavigationDemo() {
  // Starts on a sub-item, so the demo opens with a nested entry as the current one.
  const [path, setPath] = useState('/tokens/2');
  const [reports, setReports] = useState<boolean[]>([]);
  // The lookahead splits before the question mark and keeps it: '/tokens/2?page=3' gives
  // '/tokens/2' and '?page=3'. A path without one has a single part, and search falls back to ''.
  const [pathname = '', search = ''] = path.split(/(?=\?)/);
  // Holds only location and push. As push is the state setter, a move in the navigation renders
  // this component again with the new location.
  const history = { location: { pathname, search }, push: setPath };
  return (
    <div style={{ display: 'flex', gap: 24, height: 420 }}>
      <Navigation
        appNavigation={items}
        history={history}
        header={{ appIcon: <BrandMark />, appLogo: <strong>Keyward</strong> }}
        onChange={(isCollapsed) => setReports((all) => [...all, isCollapsed])}
      />
      <div>
        <input id="path" aria-label="Path" value={path} onChange={(event) => setPath(event.target.value)} />
        <output id="reports">{reports.join()}</output>
      </div>
    </div>
  );
}
