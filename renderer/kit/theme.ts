/*
 * Keeps the design values in one constant table of strings and passes them on in two ways.
 * `applyCssVariables` walks the whole table and writes each entry onto an element, while
 * `antdTheme` picks single entries by hand and maps them to the names that antd knows. A new token
 * therefore becomes a CSS variable by itself, but reaches antd only when it is added to the
 * mapping. The mapping is built once, when the module loads, so changing a variable on an element
 * later leaves antd's controls as they were.
 */
import type { ThemeConfig } from 'antd';

/**
 * Every measure and colour of the windows. Style sheets read them as CSS variables (`var(--color-blue)`,
 * `var(--space-3)`), the control kit gets the same values through `antdTheme`.
 */
export const tokens = {
  color: {
    ink: '#1d2733',
    'ink-soft': '#4b5968',
    'ink-disabled': '#606c7a',
    line: '#d8dee6',
    'line-strong': '#7d8a99',
    surface: '#ffffff',
    ground: '#f5f7f9',
    hover: '#eef2f7',
    disabled: '#edf0f3',
    shade: '#27323f',
    halo: 'rgb(27 95 173 / 25%)',
    blue: '#1b5fad',
    'blue-dark': '#154b8a',
    'blue-pale': '#e8f0fa',
    'blue-soft': '#d5e4f6',
    green: '#1c7445',
    'green-dark': '#155a35',
    'green-pale': '#e2f3e8',
    amber: '#8f5a00',
    'amber-pale': '#fdf1d6',
    red: '#b3262e',
    'red-dark': '#8f1d24',
    'red-pale': '#fcebea',
    grey: '#4b5968',
    'grey-pale': '#e9edf1',
  },
  space: { 1: '4px', 2: '8px', 3: '12px', 4: '16px', 5: '24px', 6: '32px', 7: '48px' },
  text: { small: '12px', base: '14px', large: '16px', title: '20px', page: '24px' },
  font: {
    // Latin letters in the system's own face, Japanese in the face that macOS, Windows or Linux brings for it.
    base: "'Segoe UI', system-ui, -apple-system, 'Hiragino Sans', 'Yu Gothic UI', Meiryo, 'Noto Sans CJK JP', 'Noto Sans JP', sans-serif",
    mono: "ui-monospace, 'Cascadia Mono', Consolas, Menlo, 'Liberation Mono', 'Noto Sans Mono CJK JP', monospace",
  },
  radius: { small: '4px', base: '6px', large: '10px' },
  shadow: {
    low: '0 1px 2px rgb(29 39 51 / 8%)',
    high: '0 6px 20px rgb(29 39 51 / 16%)',
  },
  /** What lies above what: drop-downs and calendars open above dialogs, short messages above everything. */
  layer: { dialog: '1000', popup: '1050', toast: '1100' },
  /** The greatest widths of forms and fields, by their size. */
  width: { xxl: '600px', xl: '500px', l: '350px', m: '250px', s: '150px', xs: '75px' },
  height: { field: '35px', button: '40px', 'button-small': '30px' },
} as const;

/**
 * The variables are set as inline custom properties and inherited by descendants, so whatever is
 * attached outside of `element` doesn't see them.
 */
export function applyCssVariables(element: HTMLElement): void {
  for (const [group, values] of Object.entries(tokens)) {
    // Group and key make up the name: `blue-dark` in `color` becomes `--color-blue-dark`. Renaming
    // either one breaks the style sheets that use the variable, and the type check doesn't notice.
    for (const [name, value] of Object.entries(values))
      element.style.setProperty(`--${group}-${name}`, value);
  }
}

const { color } = tokens;
/**
 * antd wants plain numbers here. Parsing stops at the unit, so `35px` gives 35, and the unitless
 * layer `1050` works too. A fraction would be cut off: `1.5px` would give 1.
 */
const px = (length: string) => Number.parseInt(length, 10);

/**
 * The hover and active shades are given because antd would otherwise derive its own from
 * `colorPrimary`, and those would escape the contrast test. `colorBorder` takes the stronger line,
 * which is tested at a ratio of 3, and `Collapse` goes back to the light one for itself.
 */
export const antdTheme: ThemeConfig = {
  hashed: false,
  token: {
    colorPrimary: color.blue,
    colorPrimaryHover: color.blue,
    colorPrimaryActive: color['blue-dark'],
    colorPrimaryBorder: color.blue,
    lineWidthFocus: 2,
    colorLink: color.blue,
    colorInfo: color.blue,
    colorSuccess: color.green,
    colorWarning: color.amber,
    colorError: color.red,
    colorText: color.ink,
    colorTextHeading: color.ink,
    colorTextSecondary: color['ink-soft'],
    colorTextTertiary: color['ink-soft'],
    colorTextDescription: color['ink-soft'],
    colorTextPlaceholder: color['ink-disabled'],
    colorTextDisabled: color['ink-disabled'],
    colorIcon: color['ink-soft'],
    colorIconHover: color.ink,
    colorBorder: color['line-strong'],
    colorBorderDisabled: color.line,
    colorBorderSecondary: color.line,
    colorSplit: color.line,
    colorBgContainer: color.surface,
    colorBgContainerDisabled: color.disabled,
    colorBgLayout: color.ground,
    colorBgSpotlight: color.shade,
    controlItemBgHover: color.hover,
    controlItemBgActive: color['blue-pale'],
    controlItemBgActiveHover: color['blue-soft'],
    controlOutline: color.halo,
    controlOutlineWidth: 3,
    zIndexPopupBase: px(tokens.layer.popup),
    controlHeight: px(tokens.height.field),
    borderRadius: px(tokens.radius.base),
    borderRadiusLG: px(tokens.radius.large),
    borderRadiusSM: px(tokens.radius.small),
    boxShadowSecondary: tokens.shadow.high,
    linkDecoration: 'underline',
    linkHoverDecoration: 'underline',
    fontFamily: tokens.font.base,
    fontFamilyCode: tokens.font.mono,
    fontSize: px(tokens.text.base),
  },
  components: {
    Collapse: { colorBorder: color.line, headerBg: color.ground },
    Select: { optionSelectedBg: color['blue-pale'], optionActiveBg: color.hover },
  },
};
