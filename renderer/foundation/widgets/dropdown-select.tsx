import { faChevronDown } from '@fortawesome/free-solid-svg-icons';
import { type CSSProperties, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Icon, Tooltip } from '../../kit';
import { MenuDropdown } from './menu-dropdown';
import './widgets.css';

export interface DropdownSelectItem<Value> {
  id: string | number;
  label: ReactNode;
  value: Value;
}

export interface DropdownSelectProps<Value> {
  items: readonly DropdownSelectItem<Value>[];
  onSelectOption(value: Value): void;
  label?: ReactNode;
  /** The text of the button, "Select" when empty. */
  selectedValue?: string;
  selectDisabled?: boolean;
  /** Puts the label above the button instead of beside it. */
  isVerticalDropdown?: boolean;
  style?: CSSProperties;
  className?: string;
}

/** A choice among a few items. */
export function DropdownSelect<Value>({
  items,
  onSelectOption,
  label,
  selectedValue,
  selectDisabled,
  isVerticalDropdown,
  style,
  className = '',
}: DropdownSelectProps<Value>) {
  const { t } = useTranslation();
  const id = useId();
  const labelId = `${id}-label`;
  const [isTipOpen, setTipOpen] = useState(false);
  const text = selectedValue || t('dropdown.select');
  const chosen = items
    .filter(({ label, value }) => label === selectedValue || value === selectedValue)
    .map(({ id }) => String(id));
  const choose = (key: string) => {
    const item = items.find((candidate) => String(candidate.id) === key);
    if (item) onSelectOption(item.value);
  };
  return (
    <div
      className={`dropdown-select ${isVerticalDropdown ? 'dropdown-select-vertical' : ''} ${className}`}
      style={style}
    >
      {label && (
        <label id={labelId} htmlFor={id}>
          {label}
        </label>
      )}
      <MenuDropdown
        disabled={selectDisabled}
        onOpenChange={() => setTipOpen(false)}
        classNames={{ root: 'dropdown-select-list' }}
        menu={{
          items: items.map((item) => ({ key: String(item.id), label: item.label })),
          selectable: true,
          selectedKeys: chosen,
          onClick: ({ key }) => choose(key),
        }}
      >
        <button
          type="button"
          className="kit-list-button"
          id={id}
          disabled={selectDisabled}
          aria-haspopup="menu"
          // The label alone would hide what is chosen.
          aria-labelledby={label ? `${labelId} ${id}` : undefined}
          onMouseEnter={({ currentTarget }) => {
            const { scrollWidth, clientWidth } = currentTarget.firstElementChild!;
            setTipOpen(scrollWidth > clientWidth);
          }}
          onMouseLeave={() => setTipOpen(false)}
        >
          <Tooltip title={text} open={isTipOpen}>
            <span>{text}</span>
          </Tooltip>
          <Icon icon={faChevronDown} />
        </button>
      </MenuDropdown>
    </div>
  );
}
