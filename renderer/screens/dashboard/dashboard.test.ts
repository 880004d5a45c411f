/*
 * Drives the dashboard in a browser page whose requests get scripted answers. The tests share one
 * window, so an answer set in one test stays for the next until it is replaced. Most begin with
 * open, which sets the tokens and loads the page afresh; then they click, and compare the texts
 * that appear.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { TokenRecord } from '../../../common/token';
import { exampleTokens } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

const [software, system, card] = exampleTokens as [TokenRecord, TokenRecord, TokenRecord];
/**
 * A copy of the first card with an id, a label and figures of its own: 100 in total less 40 free
 * makes 60 used, which can't be mistaken for the first card's numbers.
 */
const secondCard = {
  ...card,
  id: 'ETOKEN-1',
  tokenInfo: { ...card.tokenInfo, label: 'Second card', totalPublicMemory: 100, freePublicMemory: 40 },
};

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow();
  ({ page } = window);
});
// If opening failed, window is still undefined; the optional call keeps a second error from hiding
// the first.
afterAll(() => window?.close());

const CARDS = '.dashboard-cards .kit-card';
const SLICES = '.dashboard-chart text';

/**
 * The answer is set before the page is loaded, so that the page starts with these tokens.
 */
async function open(...tokens: TokenRecord[]): Promise<void> {
  window.answers.token = { tokens };
  await page.goto(window.origin);
  await page.waitForSelector('.dashboard');
}

it('leads from the card of a token to its page', async () => {
  await open(software, system);
  await window.expectTexts(CARDS, 'Halvern Vaultline', 'My Computer', 'Refresh token');
  expect(await page.$('.dashboard-chart')).toBeNull();
  await page.locator(`${CARDS} ::-p-text(My Computer)`).click();
  // The path changes some time after the click, so the check is wrapped in soon instead of being
  // made once.
  await soon(async () =>
    expect(await page.evaluate(() => location.pathname)).toBe('/tokens/mycomputer/MACOS-0'),
  );
});

it('charts the memory of one hardware token at a time, the first one again when the tokens change', async () => {
  await open(card);
  // Name, size and unit are separate lines of a label, but their texts run together when read.
  await window.expectTexts(SLICES, 'Used51200bytes', 'Free30720bytes');
  expect(await page.$('.dashboard-chooser')).toBeNull();

  await open(card, secondCard);
  await page.locator('.dashboard-chooser button').click();
  await page.locator('.dropdown-select-list ::-p-text(Second card)').click();
  await window.expectTexts(SLICES, 'Used60bytes', 'Free40bytes');
  await window.expectTexts('.dashboard-chooser', 'Second card');

  window.answers.token = { tokens: [software, card, secondCard] };
  // The event carries an empty list, yet three token cards are expected: they must come from the
  // new scripted answer and not from the event.
  await window.tell('TokenManager', { type: 'Token', event: 'Update', tokens: [] });
  await window.expectTexts(CARDS, 'Halvern Vaultline', 'Work card', 'Second card', 'Refresh token');
  // The second card is still there, but the changed set of tokens must reset the choice to the
  // first hardware token.
  await window.expectTexts('.dashboard-chooser', 'Work card');
});

it('says below its card what refreshing the tokens means', async () => {
  await open(software, system);
  const card = (await page.$(`${CARDS} ::-p-text(Refresh token)`))!;
  await card.hover();
  await page.waitForSelector('.kit-tooltip');
  await soon(async () => {
    // Despite its name this is the upper edge of the tooltip. It may not lie above the lower edge
    // of the last card, which is the one for refreshing.
    const text = await page.$eval('.kit-tooltip', (tooltip) => tooltip.getBoundingClientRect().top);
    const below = await page.$$eval(CARDS, (cards) => cards.at(-1)!.getBoundingClientRect().bottom);
    expect(text).toBeGreaterThanOrEqual(below);
  });
});

it('refreshes the tokens on demand and reports how that went', async () => {
  await open(software);
  const refresh = () => page.locator(`${CARDS} ::-p-text(Refresh token)`).click();
  window.answers.refresh = () => {
    throw new Error('CKR_DEVICE_ERROR');
  };
  await refresh();
  await window.expectTexts('.toast', 'CKR_DEVICE_ERROR');
  // Closes the error, so that the later check for the success message finds no older toast.
  await page.click('.toast button');
  await window.expectTexts(CARDS, 'Halvern Vaultline', 'Refresh token');

  window.answers.refresh = {};
  await refresh();
  await window.expectTexts('.toast', 'Refreshed tokens');
  // The spinner removes the cards while the tokens are refreshed, so the focus has to be brought
  // back to the new refresh card.
  await page.waitForSelector('span:last-child > .kit-card:focus');
  // With any parameter, even an empty one, the command does nothing.
  expect(window.requests.filter(({ name }) => name === 'refresh').at(-1)?.parameter).toBeUndefined();
});

it('gives way to the page on which the window was loaded anew, without an empty one in between', async () => {
  // Installed before the page's own scripts run. It looks once per frame until main exists and
  // notes how many children it has at that moment: 1 means that the screen came with it, 0 that it
  // was empty at first.
  await page.evaluateOnNewDocument(() => {
    const look = () => {
      const main = document.querySelector('main');
      if (main) Object.assign(globalThis, { firstDrawn: main.childElementCount });
      else requestAnimationFrame(look);
    };
    look();
  });
  await page.goto(`${window.origin}/?page=/settings`);
  await window.expectTexts('h1', 'Settings');
  // Given as a string, since firstDrawn is a global that exists only inside the page.
  expect(await page.evaluate('firstDrawn')).toBe(1);
});
