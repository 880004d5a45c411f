/*
 * Computes contrast ratios from the hex tokens and fails when a listed pair of front and back
 * colours falls below its ratio.
 */
import { expect, it } from 'vitest';
import { tokens } from './theme';

type Color = keyof typeof tokens.color;

function luminance(color: Color): number {
  // The offsets skip the `#`, so only six-digit hex works: `#1b5fad` gives 1b, 5f and ad, while
  // the `rgb(...)` of `halo` would end in NaN.
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(tokens.color[color].slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(one: Color, other: Color): number {
  // Sorting makes the order of the arguments irrelevant; black and white give 1.05 / 0.05 = 21.
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

// The ratios of WCAG 2.2: 4.5 for texts, 3 for the borders by which a field is found.
it.each<[front: Color, backs: Color[], ratio: number]>([
  ['ink', ['surface', 'ground', 'hover', 'disabled', 'blue-soft', 'red-pale'], 4.5],
  ['ink-soft', ['surface', 'ground', 'hover'], 4.5],
  ['ink-disabled', ['surface', 'disabled'], 4.5],
  ['surface', ['blue', 'blue-dark', 'green', 'green-dark', 'red', 'red-dark', 'shade'], 4.5],
  ['blue', ['surface', 'ground', 'blue-pale'], 4.5],
  ['green', ['surface', 'green-pale'], 4.5],
  ['red', ['surface', 'red-pale'], 4.5],
  ['amber', ['surface', 'amber-pale'], 4.5],
  ['grey', ['surface', 'grey-pale'], 4.5],
  ['line-strong', ['surface', 'ground'], 3],
])('%s can be read on %s', (front, backs, ratio) => {
  // The second argument names the failing back colour.
  for (const back of backs) expect(contrast(front, back), back).toBeGreaterThanOrEqual(ratio);
});
