/*
 * Checks which systems count as able to use post-quantum certificates, by name and build.
 */
import { expect, it } from 'vitest';
import { isPQCSupportedByOS } from './pqc-support';

// Build 26099 is one short of the minimum. "10.0" has no third number, so the minimum itself is
// assumed and the answer is true, as with no version at all.
it.each([
  { os: 'Microsoft Windows 11 Pro', build: '10.0.26099.9999', isSupported: false },
  { os: 'Microsoft Windows 11 Pro', build: '10.0.26100.1742', isSupported: true },
  { os: 'Microsoft Windows 11 Pro', build: '10.0', isSupported: true },
  { os: 'Microsoft Windows 11 Pro', build: undefined, isSupported: true },
  { os: 'macOS 26.1', build: '25B78', isSupported: false },
  { os: undefined, build: undefined, isSupported: true },
])('$os $build uses post-quantum certificates: $isSupported', ({ os, build, isSupported }) => {
  expect(isPQCSupportedByOS(os, build)).toBe(isSupported);
});
