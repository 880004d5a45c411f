/*
 * Drives the key store page in a window whose answers are scripted: first which menu actions a key
 * store offers, then how switching one off is reported. The tests share one window and page, so a
 * menu or toast left open by one step would disturb the next.
 */
import { afterAll, beforeAll, it } from 'vitest';
import type { KeyStoreRecord } from '../../../common/key-store';
import { openScriptedWindow, type ScriptedWindow } from '../../../testbed/harness/scripted-bridge';

const keyStore = { id: 'HVSWKS', name: 'Own', status: 'ACTIVE', removable: false, source: 'config' } as const;
/**
 * Each of the other three differs from the first in one property that decides on its actions:
 * status, removable or source.
 */
const keyStores: Partial<KeyStoreRecord>[] = [
  keyStore,
  { ...keyStore, id: 'PWK', name: 'Signer', status: 'INACTIVE' },
  { ...keyStore, id: 'ETOKEN', name: 'Card', removable: true },
  { ...keyStore, id: 'ANV', name: 'Office', source: 'extra-conf' },
];

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  const answers = { refresh: {}, keystore: { keystores: keyStores } };
  window = await openScriptedWindow({ path: '/keystores', answers });
  ({ page } = window);
});
afterAll(() => window?.close());

async function openActions(name: string): Promise<void> {
  const row = `//*[contains(@class, "tableRow")][contains(., "${name}")]`;
  await page.locator(`::-p-xpath(${row})`).hover();
  await page.locator(`::-p-xpath(${row}//*[@aria-haspopup="menu"])`).click();
  await page.waitForSelector('.kit-menu');
}

it.each([
  { name: 'Own', actions: ['Details', 'Disable'] },
  { name: 'Signer', actions: ['Details', 'Enable'] },
  { name: 'Card', actions: ['Details'] },
  { name: 'Office', actions: ['Details'] },
])('offers $actions for "$name"', async ({ name, actions }) => {
  await openActions(name);
  await window.expectTexts('.kit-menu [role=menuitem]', ...actions);
  // The key closes it once it has the keyboard. Open, it would take the next click.
  await page.waitForSelector('.kit-menu :focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.kit-menu', { hidden: true });
});

it('judges by the new state whether a key store was switched off', async () => {
  const disable = async () => {
    await openActions('Own');
    await page.locator('.kit-menu ::-p-text(Disable)').click();
  };
  window.answers['KeyStoreCommand DisableKeyStore'] = {};
  await disable();
  // The command itself succeeded, but the scripted list still says ACTIVE, so the page has to
  // report a failure. Only the list set below, with INACTIVE, makes it a success.
  await window.expectTexts('.toast', 'Failed to disable the Own key store');
  await page.click('.toast button');

  window.answers.keystore = { keystores: [{ ...keyStore, status: 'INACTIVE' }] };
  await disable();
  await window.expectTexts('.toast', 'Successfully disabled the Own key store');
  await window.expectTexts('.kit-tag', 'Inactive');

  // The program starts its key stores anew, and the page with them.
  await page.reload();
  await window.expectTexts('.toast', 'Successfully disabled the Own key store');
  await page.reload();
  // Without this wait, a page not yet drawn would pass for one without a toast. The message may
  // outlive only one reload.
  await page.waitForSelector('.tableRow');
  await window.expectTexts('.toast');
});
