import type { IconDefinition } from '@fortawesome/fontawesome-svg-core';

/** A stick with its plug upwards. The free icon set has none. */
export const usbDrive = {
  prefix: 'fas',
  iconName: 'usb-drive',
  icon: [
    384,
    512,
    [],
    '',
    // Plug with two holes, then the body.
    'M96 16h192a16 16 0 0 1 16 16v128H80V32a16 16 0 0 1 16-16zm40 56v40h32V72zm80 0v40h32V72z' +
      'M72 192h240a40 40 0 0 1 40 40v200a64 64 0 0 1-64 64H96a64 64 0 0 1-64-64V232a40 40 0 0 1 40-40z',
  ],
} as unknown as IconDefinition;
