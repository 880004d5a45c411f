import type { CDPSession, Page, Protocol } from 'puppeteer-core';

/** What the program does with the frames of the browser's windows. */

export type Bounds = Protocol.Browser.Bounds;

const LOADS = 10;

/** Brings a page's window to the front, also when it is minimised. */
export async function raise(page: Page, session: CDPSession): Promise<void> {
  const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
  if (bounds.windowState === 'minimized') {
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  }
  await page.bringToFront();
}

/** For a page that ignores keys: those that were on their way before can still stop it, one after the other. */
export async function loadDeaf(page: Page, address: string): Promise<void> {
  for (let triesLeft = LOADS; ; triesLeft--) {
    try {
      await page.goto(address);
      return;
    } catch (error) {
      if (triesLeft === 1 || page.isClosed()) throw error;
    }
  }
}

/** Ends the deafness in which a window loads. */
export async function takeKeys(page: Page, session: CDPSession): Promise<void> {
  await session.send('Input.setIgnoreInputEvents', { ignore: false });
  // A page that has loaded without keys doesn't get the focus by itself.
  await page.bringToFront();
}

export interface Size {
  width: number;
  height: number;
}

/** The size, or as much of it as there is room for on the screen that the window lies on. */
export async function fitScreen(page: Page, size: Size): Promise<Size> {
  return smaller(size, await page.evaluate(findScreen));
}

/** The middle of that screen; `above` is the part of the free height that is left above the window. */
export async function middleOfScreen(page: Page, wanted: Size, above = 1 / 2): Promise<Bounds> {
  const screen = await page.evaluate(findScreen);
  const size = smaller(wanted, screen);
  return {
    left: screen.left + Math.round((screen.width - size.width) / 2),
    top: screen.top + Math.round((screen.height - size.height) * above),
    ...size,
  };
}

const smaller = (a: Size, b: Size): Size => ({
  width: Math.min(a.width, b.width),
  height: Math.min(a.height, b.height),
});

/** Runs in the page. A second screen begins where the first one ends. */
function findScreen() {
  const { availLeft: left, availTop: top, availWidth: width, availHeight: height } = screen as PlacedScreen;
  return { left, top, width, height };
}

/** All browsers of the Chromium family have these too. */
interface PlacedScreen extends Screen {
  availLeft: number;
  availTop: number;
}
