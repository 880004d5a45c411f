/*
 * Renders a telephone field: a country list with a search box beside an international number
 * input. The container gets the value and the owner's handlers, while the chosen country lives in
 * the state of the field and feeds both the check of the number and the flag shown in the list.
 * Without a `validate` from the owner, `checkNumber` supplies the error text, and an empty text
 * means valid. The list keeps its own open state and search text, and passes some keys from the
 * search box back to the select.
 */
import { faAngleDown, faMagnifyingGlass } from '@fortawesome/free-solid-svg-icons';
import { Input as AntdInput, Select as AntdSelect, type InputRef, type RefSelectProps } from 'antd';
import { useEffect, useRef, useState } from 'react';
import PhoneNumberInput, {
  type Country,
  isPossiblePhoneNumber,
  isSupportedCountry,
  parsePhoneNumber,
} from 'react-phone-number-input';
import flags from 'react-phone-number-input/flags';
import { resolvedLanguage, t } from '../i18n';
import { Icon } from '../icon';
import { blockedCountries, getSupportedCountries } from './countries';
import { FormFieldContainer } from './form-field-container';
import { inputClassName, type PhoneInputProps } from './input-props';

const SEARCH_FOCUS_DELAY_MS = 300;
/** The control kit's list of options hears only what is pressed in the select itself. */
const KEYS_OF_THE_LIST = ['ArrowUp', 'ArrowDown', 'Enter', 'Escape'];

const countryNames = new Intl.DisplayNames([resolvedLanguage], { type: 'region' });
const labels = Object.fromEntries(
  getSupportedCountries().map((code) => [code, countryNames.of(code) ?? code]),
);

/**
 * The order decides the message: a number of impossible length is reported first, then a blocked
 * country, then a mismatch. `+53 5 1234567` therefore gets the text on prohibited countries even
 * while another country is chosen.
 */
function checkNumber(number: string, chosenCountry: Country): string {
  const country = parsePhoneNumber(number)?.country;
  if (!isPossiblePhoneNumber(number)) {
    return t('phoneInput.phoneInput', 'Please enter a valid phone number.');
  }
  if (country && blockedCountries.includes(country)) {
    return t(
      'phoneInput.prohibitedCountry',
      'Prohibited country. Enter a phone number for an allowed country.',
    );
  }
  return country === chosenCountry
    ? ''
    : t('phoneInput.countryMismatch', 'Please enter a valid phone number based on your country.');
}

export default function PhoneInput({
  label,
  help,
  errors,
  name,
  id = name,
  size,
  value = '',
  onChange,
  onBlur,
  disabled,
  validate,
  required,
  className,
  validateChanges,
  countryCode = 'US',
  ...rest
}: PhoneInputProps) {
  // `countryCode` counts only at the first render, and an unsupported one becomes `US`. Later
  // `onCountryChange` moves the state, but an undefined country leaves the last one in place.
  const [country, setCountry] = useState<Country>(isSupportedCountry(countryCode) ? countryCode : 'US');
  // An optional field that is empty passes unchecked, whereas a required one goes through
  // `checkNumber`, which refuses the empty text. An owner's `validate` replaces this check
  // entirely.
  const isChecked = required || (validateChanges && value !== '');
  const error = validate ? validate() : isChecked ? checkNumber(value, country) : '';
  return (
    <FormFieldContainer
      {...{ label, help, errors, error, onBlur, disabled, validateChanges }}
      value={value}
      onChange={onChange ?? (() => {})}
    >
      <PhoneNumberInput
        {...rest}
        id={id}
        name={name}
        type="tel"
        className="kit-phone"
        numberInputProps={{ className: inputClassName(size, className) }}
        international
        addInternationalOption={false}
        countries={getSupportedCountries()}
        defaultCountry={country}
        labels={labels}
        flags={flags}
        disabled={disabled}
        required={required}
        onCountryChange={(next) => next && setCountry(next)}
        countrySelectComponent={CountrySelect}
        countrySelectProps={{ chosen: country }}
        // The container sets both.
        onChange={() => {}}
      />
    </FormFieldContainer>
  );
}

interface CountrySelectProps {
  chosen: Country;
  value?: Country;
  onChange(country: Country): void;
  options: { value?: Country; label: string }[];
  disabled?: boolean;
}

/**
 * `value` is missing while the number belongs to no known country; the last chosen country then
 * stands in, so that a flag remains.
 */
function CountrySelect({ chosen, value = chosen, onChange, options, disabled }: CountrySelectProps) {
  const [isOpen, setOpen] = useState(false);
  const [search, setSearch] = useState('');
  const searchRef = useRef<InputRef>(null);
  const selectRef = useRef<RefSelectProps>(null);
  // Closing the list within the delay clears the timer, so the focus is not pulled into a hidden
  // search box.
  useEffect(() => {
    if (!isOpen) return undefined;
    const timer = setTimeout(() => searchRef.current?.focus(), SEARCH_FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isOpen]);
  const Flag = flags[value];
  // An empty or blank search becomes an empty text, which each label includes, so the whole list
  // shows.
  const wanted = search.trim().toLowerCase();
  return (
    <AntdSelect
      ref={selectRef}
      aria-label={countryNames.of(value)}
      className="kit-phone-country"
      variant="borderless"
      disabled={disabled}
      open={isOpen}
      onOpenChange={(open) => {
        setOpen(open);
        setSearch('');
        // The search box hides with the focus in it.
        if (!open && searchRef.current?.input === document.activeElement) selectRef.current?.focus();
      }}
      value={value}
      onChange={onChange}
      options={options.filter((option) => option.label.toLowerCase().includes(wanted))}
      labelRender={() => Flag && <Flag title={countryNames.of(value) ?? value} />}
      suffix={<Icon icon={faAngleDown} />}
      popupMatchSelectWidth={false}
      getPopupContainer={(trigger: HTMLElement) =>
        trigger.closest<HTMLElement>('.kit-phone') ?? document.body
      }
      popupRender={(list) => (
        <>
          <AntdInput
            ref={searchRef}
            prefix={<Icon icon={faMagnifyingGlass} />}
            allowClear
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            onKeyDown={(event) => {
              const { nativeEvent } = event;
              // An Enter that ends the composition of a character belongs to the search box and
              // must not choose a country.
              if (!KEYS_OF_THE_LIST.includes(event.key) || nativeEvent.isComposing) return;
              // Keeps the arrows from moving the caret and Enter from sending a surrounding form;
              // the copy dispatched below takes the place of this event.
              event.preventDefault();
              event.stopPropagation();
              selectRef.current?.nativeElement
                .querySelector('input')
                ?.dispatchEvent(new KeyboardEvent('keydown', nativeEvent));
            }}
          />
          {list}
        </>
      )}
    />
  );
}
