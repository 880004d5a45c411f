import type { MenuEntry } from '../menu-entries';
import { letOthersToFront } from './foreground';
import {
  AppendMenu,
  CreatePopupMenu,
  DestroyMenu,
  GetCursorPos,
  type Handle,
  PostMessage,
  SetForegroundWindow,
  TrackPopupMenu,
} from './system-calls';

const MF_GRAYED = 0x1;
const MF_CHECKED = 0x8;
const MF_POPUP = 0x10;
const MF_SEPARATOR = 0x800;
const TPM_RIGHTBUTTON = 0x2;
const TPM_NONOTIFY = 0x80;
const TPM_RETURNCMD = 0x100;
const WM_NULL = 0;

/** Opens a menu at the mouse and waits for the user. Gives the id of the chosen entry, or 0. */
export function chooseFromMenu(window: bigint, entries: MenuEntry[]): number {
  const menu = build(entries);
  const place = { x: 0, y: 0 };
  GetCursorPos(place);
  // The menu of a window that isn't in front would stay open when the user clicks elsewhere.
  SetForegroundWindow(window);
  try {
    const flags = TPM_RETURNCMD | TPM_NONOTIFY | TPM_RIGHTBUTTON;
    return TrackPopupMenu(menu, flags, place.x, place.y, 0, window, null);
  } finally {
    letOthersToFront();
    // Without a next message the menu after this one would close at once.
    PostMessage(window, WM_NULL, 0, 0);
    DestroyMenu(menu);
  }
}

function build(entries: MenuEntry[]): Handle {
  const menu: Handle = CreatePopupMenu();
  for (const { id, label, isChecked, isDisabled, entries: inner } of entries) {
    const state = (isChecked ? MF_CHECKED : 0) | (isDisabled ? MF_GRAYED : 0);
    if (label === undefined) AppendMenu(menu, MF_SEPARATOR, 0, null);
    else if (inner) AppendMenu(menu, MF_POPUP, build(inner), escapeLabel(label));
    else AppendMenu(menu, state, id, escapeLabel(label));
  }
  return menu;
}

/** A single "&" would mark the next letter as the entry's key. */
const escapeLabel = (label: string) => label.replaceAll('&', '&&');
