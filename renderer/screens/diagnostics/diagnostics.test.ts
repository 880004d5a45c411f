import dayjs, { type Dayjs } from 'dayjs';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { exampleConfiguration } from '../../../testbed/harness/example-state';
import { openScriptedWindow, type ScriptedWindow, soon } from '../../../testbed/harness/scripted-bridge';

const summary = {
  osName: 'macOS 14.2.1',
  osBuildVersion: '23C71',
  tokenCertsCount: '{"Halvern Vaultline":3}',
  hvlInitStatus: 'Issue encountered',
  hvlRegStatus: 'OUTDATED_REQ_CLEAN',
  issueEnc: true,
};
const PASSWORD = 'archive-4711';

let window: ScriptedWindow;
let page: ScriptedWindow['page'];
beforeAll(async () => {
  window = await openScriptedWindow({
    path: '/diagnostics',
    answers: { 'diagnostics/data': { diagnosisInfo: summary }, 'diagnostics/archive': {} },
  });
  ({ page } = window);
});
afterAll(() => window?.close());

const press = (...keys: Parameters<typeof page.keyboard.press>[0][]) =>
  keys.reduce((before, key) => before.then(() => page.keyboard.press(key)), Promise.resolve());
const focused = () =>
  page.evaluate(() => document.activeElement?.textContent || document.activeElement?.ariaLabel);
const tabTo = (name: string) =>
  soon(async () => {
    if ((await focused())?.trim() !== name) await press('Tab');
    expect((await focused())?.trim()).toBe(name);
  });
async function closeToast(text: string): Promise<void> {
  await window.expectTexts('.toast .kit-banner-text', text);
  await page.locator('.toast button').click();
}

it('shows the summary and says that a part of it is missing', async () => {
  await closeToast(
    'An issue was encountered while obtaining information. Report to your administrator with the archived report.',
  );
  const texts = await page.$eval('.diagnostics', (element) => element.textContent);
  for (const text of ['macOS 14.2.1', '23C71', 'Registered (outdated)', '{"Halvern Vaultline":3}']) {
    expect(texts).toContain(text);
  }
});

it('offers a finer log level until it is set', async () => {
  const button = '.kit-banner-info button';
  window.answers['Config Update'] = { success: false, error: '' };
  await page.locator(button).click();
  await closeToast('Error: Failed to update log level.');
  window.answers['Config Update'] = {};
  await page.locator(button).click();
  await closeToast('Log level updated to Debug');
  expect(await page.$(button)).toBeNull();
  const changed = structuredClone(exampleConfiguration);
  changed.logger.format.level = 'debug';
  expect(window.asked('Config Update').at(-1)?.parameter).toMatchObject({ config: changed });
});

it('archives with the keyboard alone, once the password is long enough', async () => {
  await tabTo('Archive report');
  await press('Enter');
  await page.waitForSelector('.hkw-modal input:focus');
  await page.keyboard.type(PASSWORD.slice(0, 7));
  expect(await page.$eval('.hkw-modal [type=submit]', (button) => button.matches(':disabled'))).toBe(true);
  expect(await page.$$('.archive-time input:disabled')).toHaveLength(3);
  await page.keyboard.type(PASSWORD.slice(7));
  await press('Enter');
  await closeToast('Diagnostic report archived');
  expect(window.asked('diagnostics/archive')).toEqual([
    { name: 'diagnostics/archive', parameter: { zippwd: PASSWORD, issueDateTime: '' } },
  ]);
  await page.waitForSelector('.hkw-modal', { hidden: true });
});

it('shows its calendar whole in the low window of a laptop', async () => {
  const viewport = page.viewport();
  await page.setViewport({ width: 1000, height: 600 });
  await page.goto(`${window.origin}/diagnostics`);
  await page.locator('.diagnostics-archive button').click();
  await page.locator('.hkw-modal .kit-calendar-button').click();
  await soon(async () => {
    const { top, bottom } = await page.$eval('.ant-picker-panel', (panel) =>
      panel.getBoundingClientRect().toJSON(),
    );
    expect([top >= 0, bottom <= 600]).toEqual([true, true]);
  });
  await press('Escape', 'Escape');
  await page.setViewport(viewport);
});

it('sends when the issue occurred, but takes no date to come', async () => {
  // The earlier dialog may still be on its way out.
  await soon(async () => {
    await page.click('.diagnostics-archive button');
    await page.waitForSelector('.hkw-modal input:focus', { timeout: 1000 });
  });
  await page.keyboard.type(PASSWORD);
  const calendar = '.ant-picker-dropdown:not(.ant-picker-dropdown-hidden)';
  const choose = async (key: 'ArrowRight' | 'ArrowLeft', day: Dayjs) => {
    await page.focus('.hkw-modal .kit-calendar-button');
    await press('ArrowDown');
    await page.waitForSelector(calendar);
    await press('ArrowDown', key);
    await page.waitForSelector(`[title="${day.format('YYYY-MM-DD')}"]:focus`);
    await press('Enter');
    await page.waitForSelector(calendar, { hidden: true });
  };
  await page.focus('.hkw-modal .ant-picker input');
  await press('Enter');
  await page.waitForSelector(calendar);
  await press('Escape');
  await page.waitForSelector(calendar, { hidden: true });
  expect(window.asked('diagnostics/archive')).toHaveLength(1);
  const yesterday = dayjs().subtract(1, 'day');
  await choose('ArrowRight', dayjs().add(1, 'day'));
  await closeToast('Please select a valid date. Future dates are not allowed.');
  expect(await page.$$('.archive-time input:disabled')).toHaveLength(3);
  await choose('ArrowLeft', yesterday);
  await page.waitForSelector('.archive-time input:enabled');
  await page.focus('.archive-time input');
  await press('Enter', 'ArrowDown', 'Enter');
  await page.locator('.hkw-modal [type=submit]').click();
  await closeToast('Diagnostic report archived');
  expect(window.asked('diagnostics/archive').at(-1)?.parameter).toMatchObject({
    issueDateTime: `${yesterday.toDate().toDateString()} 01:00:00`,
  });
});
