import { Dropdown } from 'antd';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { classNames } from './class-names';
import { ThemeProvider } from './theme-provider';
import { useHandleOutsideClick } from './use-handle-outside-click';
import './popup.css';

/** Time until the control kit has put a new pop-up into its place. */
const PLACEMENT_MS = 25;
const CONTROLS = ':is(button, input, a[href], [tabindex]):not(:disabled, [tabindex="-1"])';
/** The control kit opens the lists and calendars of fields outside the pop-up that holds the field. */
const CONTROL_KIT_LISTS = '.ant-select-dropdown, .ant-picker-dropdown';

const controlsIn = (box: Element | null) =>
  [...(box?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])].filter((control) => control.checkVisibility());

export interface PopupProps {
  /** A click outside, the Escape key, or the Tab key on the last control. */
  onClose(): void;
  placement?: 'bottomLeft' | 'bottomRight';
  className?: string;
  children: ReactNode;
}

/**
 * A box under the element of the class "kit-anchored" around it, open for as long as it is drawn. The focus goes
 * to its first control, or to the box itself, and back to where it came from at the end.
 */
export function Popup({ onClose, placement = 'bottomLeft', className, children }: PopupProps) {
  const anchorRef = useRef<HTMLSpanElement>(null);
  const boxRef = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const opener = document.activeElement;
    const timer = setTimeout(
      () => (controlsIn(boxRef.current)[0] ?? boxRef.current)?.focus({ preventScroll: true }),
      PLACEMENT_MS,
    );
    return () => {
      clearTimeout(timer);
      const isFocusInside = boxRef.current?.contains(document.activeElement);
      if (isFocusInside && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  useHandleOutsideClick(({ target }) => {
    const element = target as Element;
    const isInside =
      boxRef.current?.contains(element) ||
      anchorRef.current?.parentElement?.contains(element) ||
      element.closest(CONTROL_KIT_LISTS);
    if (!isInside) onClose();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // A dialog around the table acts on Enter and Escape itself, and the control kit on Tab.
    event.stopPropagation();
    if (event.key === 'Escape') onClose();
    if (event.key === 'Tab') {
      const lastControl = controlsIn(boxRef.current).at(event.shiftKey ? 0 : -1);
      if (lastControl && event.target !== lastControl) return;
      event.preventDefault();
      onClose();
    }
  };

  return (
    <ThemeProvider>
      <Dropdown
        open
        trigger={[]}
        placement={placement}
        align={{ offset: [0, 0] }}
        popupRender={() => (
          // It takes the focus of a click on its texts, so that the Escape key goes on closing it.
          // biome-ignore lint/a11y/noStaticElementInteractions: it listens for the controls inside.
          <div ref={boxRef} className="kit-popup" tabIndex={-1} onKeyDown={onKeyDown}>
            <div className={classNames('kit-popup-box', className)}>{children}</div>
          </div>
        )}
      >
        <span ref={anchorRef} className="kit-anchor" />
      </Dropdown>
    </ThemeProvider>
  );
}

/** Moves the focus with the arrow keys through the entries of the list that it is in. */
export function moveByArrowKeys(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const list = (event.target as HTMLElement).closest('.kit-menu');
  if (!step || !list) return;
  event.preventDefault();
  const entries = [...list.children].flatMap((entry) => controlsIn(entry)[0] ?? []);
  const position = entries.indexOf(event.target as HTMLElement);
  entries.at((position + step) % entries.length)?.focus();
}
