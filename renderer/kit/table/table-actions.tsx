/*
 * Draws a row's actions either as icon buttons with an overflow menu or as one bulk button with a
 * menu. The open state lives in TableActions and is passed down, so the wrapper's class, the
 * button and the menu stay in step. Both forms share one menu area and one list, which calls the
 * chosen action with the row's key and then closes. Arrow keys move through the list and its side
 * lists.
 */
import {
  faAngleDown,
  faChevronRight,
  faEllipsisVertical,
  faInfoCircle,
} from '@fortawesome/free-solid-svg-icons';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { classNames } from '../class-names';
import { DEFAULT_BUTTONS_QUANTITY, START_INDEX } from '../constants';
import { Button } from '../display/button';
import { t } from '../i18n';
import { Icon } from '../icon';
import { moveByArrowKeys, Popup } from '../popup';
import { ActionType, type RowAction, type RowKey, type RowSubAction } from '../types';
import { HoverTooltip } from './hover-tooltip';
import './table-actions.css';

export interface TableActionsProps {
  /**
   * Handed to the onClick of the chosen action, so that it knows its row.
   */
  id: RowKey;
  /** Of the element that says which row it is: all buttons have the same name. */
  rowNameId?: string;
  actions: RowAction[];
  /**
   * Used instead of actions when actionType is BULK; the two lists are never shown together.
   */
  bulkActions: RowAction[];
  actionType?: ActionType;
  /**
   * How many visible actions get a button of their own before the rest go into the menu.
   */
  actionsButtonsQuantity?: number;
  className?: string;
}

interface ModeProps {
  id: RowKey;
  isOpened: boolean;
  actions: RowAction[];
  /** Opens and closes the menu. */
  changeValue(isOpened: boolean): void;
}

/** The actions of one row, in sight while the pointer or the focus is there. */
export function TableActions(props: TableActionsProps) {
  const { id, rowNameId, actions, bulkActions, actionType, actionsButtonsQuantity, className } = props;
  // Kept above both forms because the wrapper needs it too: its class marks the actions as open
  // while the menu is.
  const [isOpened, setOpened] = useState(false);
  const mode = { id, isOpened, changeValue: setOpened };
  return (
    <div className={classNames('kit-actions', isOpened && 'kit-actions-open', className)}>
      {actionType === ActionType.BULK ? (
        <BulkActions {...mode} actions={bulkActions} />
      ) : (
        <IconsActions
          {...mode}
          rowNameId={rowNameId}
          actions={actions}
          actionsButtonsQuantity={actionsButtonsQuantity}
        />
      )}
    </div>
  );
}

export function IconsActions({
  id,
  rowNameId,
  isOpened,
  actions,
  changeValue,
  actionsButtonsQuantity = DEFAULT_BUTTONS_QUANTITY,
}: ModeProps & Pick<TableActionsProps, 'rowNameId' | 'actionsButtonsQuantity'>) {
  // Hidden actions are dropped before the split, so they use up no button place.
  const visible = actions.filter(({ isVisible }) => isVisible);
  // If START_INDEX is 0 and the quantity is 3, five visible actions give three buttons and a menu
  // of two. With three or fewer the menu button is not drawn at all.
  const firstInMenu = START_INDEX + actionsButtonsQuantity;
  const inMenu = visible.slice(firstInMenu);
  return (
    <>
      {visible.slice(START_INDEX, firstInMenu).map(({ title, icon, disabled, onClick }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: actions have no key but their place.
        <HoverTooltip key={index} title={title} withFocus>
          <Button
            type="button"
            className="kit-icon-button"
            disabled={disabled}
            aria-label={typeof title === 'string' ? title : undefined}
            aria-describedby={rowNameId}
            onClick={(event) => {
              event.preventDefault();
              onClick(id);
            }}
          >
            {icon}
          </Button>
        </HoverTooltip>
      ))}
      {inMenu.length > 0 && (
        <MenuArea isOpened={isOpened} changeValue={changeValue} id={id} actions={inMenu}>
          <HoverTooltip title={t('common.moreActions', 'More actions')}>
            <button
              type="button"
              className="kit-icon-button"
              aria-label={t('common.moreActions', 'More actions')}
              aria-describedby={rowNameId}
              aria-haspopup="menu"
              aria-expanded={isOpened}
              onClick={() => changeValue(!isOpened)}
            >
              <Icon icon={faEllipsisVertical} size="lg" />
            </button>
          </HoverTooltip>
        </MenuArea>
      )}
    </>
  );
}

/**
 * Unlike the icons, this passes on the whole list, and ActionsList hides the entries that are not
 * visible.
 */
export function BulkActions({ id, isOpened, actions, changeValue }: ModeProps) {
  // One visible action is enough. With none, the button is disabled and the menu stays shut even
  // if isOpened is still true, as can happen when the selection changes while it is open.
  const isEnabled = actions.some(({ isVisible }) => isVisible);
  return (
    <MenuArea isOpened={isOpened && isEnabled} changeValue={changeValue} id={id} actions={actions}>
      <button
        type="button"
        className="kit-bulk-button"
        disabled={!isEnabled}
        aria-haspopup="menu"
        aria-expanded={isOpened}
        onClick={() => changeValue(!isOpened)}
      >
        {t('common.table.buttons.bulkActions', 'Bulk actions')}
        {isEnabled ? (
          <Icon icon={faAngleDown} />
        ) : (
          <HoverTooltip
            title={t(
              'table.noBulkActionsReasonTooltip',
              'No common bulk actions available for the selected rows',
            )}
          >
            <Icon icon={faInfoCircle} />
          </HoverTooltip>
        )}
      </button>
    </MenuArea>
  );
}

/** A button with its menu. The menu closes when the pointer leaves the two. */
function MenuArea({ children, ...menu }: ModeProps & { children: ReactNode }) {
  // The pop-up is a child of the span that listens, so moving from the button onto the menu does
  // not count as leaving.
  const close = () => menu.changeValue(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the menu through the pop-up.
    <span className="kit-anchored" onMouseLeave={close}>
      {children}
      {menu.isOpened && (
        <Popup onClose={close} placement="bottomRight">
          <ActionsList {...menu} />
        </Popup>
      )}
    </span>
  );
}

export function ActionsList({ id, isOpened, actions, changeValue }: ModeProps) {
  // Without entries there is no menu element, rather than an empty box.
  if (!isOpened || actions.length === 0) return null;
  // Serves entries and side entries alike; both receive the row's key. An action without onClick,
  // such as one that merely heads a side list, just closes the menu.
  const choose = (action: RowAction | RowSubAction) => {
    action.onClick?.(id);
    changeValue(false);
  };
  return (
    <div role="menu" className="kit-menu" onKeyDown={moveThroughMenu}>
      {actions.map((action, index) => {
        // The side list is in the page from the start and the style sheet shows it, which is why
        // the arrow keys can find it without any state.
        const children = action.children ?? [];
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: actions have no key but their place.
          <div key={index} hidden={!action.isVisible}>
            <button
              type="button"
              role="menuitem"
              className="kit-menu-entry"
              aria-haspopup={children.length > 0 ? 'menu' : undefined}
              onClick={() => choose(action)}
            >
              {action.title}
              {children.length > 0 && <Icon icon={faChevronRight} />}
            </button>
            {children.length > 0 && (
              <div role="menu" className="kit-menu kit-popup-box kit-side-list kit-submenu">
                {children.map((child, childIndex) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: as above.
                  <div key={childIndex}>
                    <button
                      type="button"
                      role="menuitem"
                      className="kit-menu-entry"
                      onClick={() => choose(child)}
                    >
                      {child.title}
                    </button>
                  </div>
                ))}
              </div>
            )}
          </div>
        );
      })}
    </div>
  );
}

/** Up and down through the entries, right into the list beside an entry, left back to the entry. */
function moveThroughMenu(event: KeyboardEvent<HTMLElement>): void {
  // The nearest entry around the focused button: inside a side list that is the side entry, not
  // the one it belongs to.
  const entry = (event.target as HTMLElement).closest('.kit-menu > div');
  // From a side entry, or an entry without a side list, nothing is found and the focus stays.
  if (event.key === 'ArrowRight') focusSideList(entry?.querySelector('.kit-submenu'));
  else if (event.key === 'ArrowLeft') {
    // Starts from the list around the entry, as a search from the entry itself would find that
    // same entry again. The first button of the outer entry is its own, because it stands before
    // the side list. In the outermost list no outer entry is found, so nothing moves.
    entry?.parentElement?.closest('.kit-menu > div')?.querySelector('button')?.focus();
  } else moveByArrowKeys(event);
}

/** The style sheet shows the list while the focus is in the entry, so not at the moment in which it moves. */
function focusSideList(list: HTMLElement | null | undefined): void {
  if (!list) return;
  // An element that is not displayed cannot take the focus, so the list is shown by an inline
  // style first. Once the focus is inside, clearing that style gives control back to the style
  // sheet; left in place, it would keep the list open for good.
  list.style.display = 'block';
  list.querySelector('button')?.focus();
  list.style.display = '';
}
