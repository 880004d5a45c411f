import koffi from 'koffi';

const ASFW_ANY = 0xffffffff;

/**
 * Windows lets only the program that has got the user's latest input to the front. This one has, but what it opens then
 * are windows of the browser.
 */
export function letOthersToFront(): void {
  koffi.load('user32.dll').func('bool AllowSetForegroundWindow(uint32_t processId)')(ASFW_ANY);
}
