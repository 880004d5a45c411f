/*
 * Wraps Ant Design's Collapse in an accordion built from a list of panel descriptions. Accordion
 * decides which keys are open, either from its own state or from the caller's activeKey, and tells
 * each header whether its panel is open. The header holds headline, tag and edit button; the end
 * of the line holds actions and the overflow menu. Since these controls sit inside an area that
 * itself reacts to clicks and keys, much of the code decides which events may travel on to it.
 */
import { faAngleDown, faEllipsisVertical, faPencil } from '@fortawesome/free-solid-svg-icons';
import { Collapse, type CollapseProps, Dropdown, type MenuProps } from 'antd';
import { type MouseEvent, type ReactNode, type SyntheticEvent, useId, useState } from 'react';
import { classNames } from '../class-names';
import { controlLocale } from '../control-locales';
import { t } from '../i18n';
import { Icon } from '../icon';
import { ThemeProvider } from '../theme-provider';
import { AccordionTypes } from '../types';
import './accordion.css';

/**
 * Describes one panel. Most fields are optional, and a part without its field is left out of the
 * header.
 */
export interface AccordionPanel {
  /**
   * Must be unique in the list and is compared with the open keys as a string.
   */
  key: string;
  headline?: ReactNode;
  /**
   * Turns the headline into a link. The target and onHeadlineClick have an effect only together
   * with it.
   */
  headlineUrl?: string;
  headlineTarget?: string;
  onHeadlineClick?(event: MouseEvent<HTMLAnchorElement>): void;
  description?: ReactNode;
  managerIcon?: ReactNode;
  tag?: ReactNode;
  /**
   * Its presence brings up the edit button. It is called with the event and this same panel
   * object, so one handler can serve several panels.
   */
  onEdit?(event: MouseEvent<HTMLButtonElement>, panel: AccordionPanel): void;
  editIcon?: ReactNode;
  /**
   * Each becomes a button showing only the icon, so the icon has to bring its own text for screen
   * readers. The handler gets no arguments.
   */
  actions?: { icon: ReactNode; onClick(): void }[];
  /**
   * Any list brings up the menu button, even an empty one; leave the field out to have none.
   */
  overflowMenu?: MenuProps['items'];
  view?: ReactNode;
  /** Faded, and out of reach. */
  disablePanel?: boolean;
  /**
   * Means that the user can't toggle the panel, not that it is open: it is open only if its key is
   * among the open keys.
   */
  notCollapsible?: boolean;
  /**
   * Becomes the id of the header's element, as a target for links, so it must be unique in the
   * whole page and not just in this accordion.
   */
  anchorId?: string;
}

/**
 * The omitted props are those that this component sets itself or offers in another form; the rest
 * go straight to Collapse.
 */
export interface AccordionProps
  extends Omit<CollapseProps, 'items' | 'accordion' | 'expandIcon' | 'bordered' | 'onChange' | 'children'> {
  accordionData: AccordionPanel[];
  type?: AccordionTypes | `${AccordionTypes}`;
  showArrow?: boolean;
  /** Opening one panel closes the other. */
  oneByOne?: boolean;
  /**
   * Gets the complete list of open keys after the change, not just the key that was toggled.
   */
  onChange?(openKeys: string[]): void;
  /** Shown in every panel, after its `view`. */
  children?: ReactNode;
}

/**
 * Stops the event from reaching the header around a control, but leaves what the control itself
 * does untouched.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation();

export function Accordion({
  accordionData,
  type = AccordionTypes.STANDARD,
  showArrow = true,
  collapsible,
  activeKey,
  defaultActiveKey = '1',
  oneByOne = false,
  onChange,
  children,
  ...rest
}: AccordionProps) {
  // Accepts one key or a list, as numbers or strings: 3 becomes ['3'] and ['1', 2] becomes ['1',
  // '2']. The default is read at the first render only; a later change of it has no effect.
  const [ownKeys, setOwnKeys] = useState([defaultActiveKey].flat().map(String));
  // The caller's activeKey wins whenever it is given, even as an empty list, which closes
  // everything. The same strings are needed for Collapse and for the isOpen check below.
  const openKeys = activeKey === undefined ? ownKeys : [activeKey].flat().map(String);
  return (
    <section className={classNames('kit-accordion', `kit-accordion-${type}`)}>
      <ThemeProvider>
        <Collapse
          {...rest}
          activeKey={openKeys}
          onChange={(keys) => {
            // Also done when the caller controls the keys. It then changes nothing on screen until
            // the caller passes a new activeKey.
            setOwnKeys(keys);
            onChange?.(keys);
          }}
          collapsible={collapsible}
          accordion={oneByOne}
          bordered={type !== AccordionTypes.STANDARD}
          expandIcon={({ isActive }) => (
            <Icon icon={faAngleDown} className={classNames('kit-accordion-arrow', isActive && 'kit-open')} />
          )}
          items={accordionData.map((panel) => ({
            key: panel.key,
            showArrow,
            label: <PanelHeader panel={panel} isOpen={openKeys.includes(panel.key)} />,
            extra: <PanelEnd panel={panel} />,
            className: classNames(
              panel.disablePanel && 'kit-panel-disabled',
              panel.notCollapsible && 'kit-panel-fixed',
            ),
            // Without these the keyboard could still open what the pointer can't.
            ...((panel.notCollapsible || panel.disablePanel) && { collapsible: 'disabled' as const }),
            children: (
              <>
                {panel.view}
                {children}
              </>
            ),
          }))}
        />
      </ThemeProvider>
    </section>
  );
}

/** Keys pressed on a control inside the header stay there: the header takes Enter as a click of its own. */
function PanelHeader({ panel, isOpen }: { panel: AccordionPanel; isOpen: boolean }) {
  // Generated, so that several accordions with the same panel keys can stand in one page.
  const headlineId = useId();
  const editId = useId();
  // The edit button is labelled by itself and the headline together, so a screen reader can tell
  // the edit buttons of different panels apart: its own label comes first, then for example
  // 'Certificate'.
  return (
    <div id={panel.anchorId}>
      <div className="kit-panel-line">
        {panel.managerIcon}
        <span className="kit-panel-headline" id={headlineId}>
          {panel.headlineUrl ? (
            <a
              href={panel.headlineUrl}
              target={panel.headlineTarget}
              onKeyDown={stop}
              onClick={(event) => {
                // Following the link must not open or close the panel as well.
                event.stopPropagation();
                panel.onHeadlineClick?.(event);
              }}
            >
              {panel.headline}
            </a>
          ) : (
            panel.headline
          )}
        </span>
        {panel.tag}
        {panel.onEdit && (
          <button
            type="button"
            className="kit-icon-button"
            id={editId}
            aria-label={controlLocale.Text?.edit}
            aria-labelledby={`${editId} ${headlineId}`}
            disabled={panel.disablePanel}
            onKeyDown={stop}
            onClick={(event) => {
              // The click goes on to the header, which opens a closed panel and would close an open one.
              if (isOpen) event.stopPropagation();
              // Runs whether the panel was open or closed. On a closed panel, one click both edits
              // and opens it.
              panel.onEdit?.(event, panel);
            }}
          >
            {panel.editIcon ?? <Icon icon={faPencil} />}
          </button>
        )}
      </div>
      {panel.description && <p className="kit-panel-description">{panel.description}</p>}
    </div>
  );
}

/**
 * Shows the action buttons and the menu at the end of the header line. The menu pops up elsewhere
 * in the document, but React passes its events along the component tree, so the wrapper around it
 * still catches its clicks. A disabled panel disables these buttons one by one, which also takes
 * them out of the keyboard's reach.
 */
function PanelEnd({ panel: { actions, overflowMenu, disablePanel } }: { panel: AccordionPanel }) {
  if (!actions && !overflowMenu) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps key presses from the header.
    <div className="kit-panel-end" onKeyDown={stop}>
      {actions && (
        <div className="kit-panel-actions">
          {actions.map(({ icon, onClick }, position) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: actions have no other identity.
              key={position}
              type="button"
              className="kit-icon-button"
              disabled={disablePanel}
              onClick={() => onClick()}
            >
              {icon}
            </button>
          ))}
        </div>
      )}
      {overflowMenu && (
        // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: clicks in the menu must not reach the header either.
        <div onClick={stop}>
          <Dropdown menu={{ items: overflowMenu }} trigger={['click']} disabled={disablePanel}>
            <button
              type="button"
              className="kit-icon-button"
              aria-label={t('common.moreActions', 'More actions')}
              disabled={disablePanel}
            >
              <Icon icon={faEllipsisVertical} />
            </button>
          </Dropdown>
        </div>
      )}
    </div>
  );
}
