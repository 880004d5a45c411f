/*
 * Tries the table as a user would, in a real browser on the demo page, by keyboard and pointer.
 * One page serves all tests, so they depend on show to set up storage and start the tables anew
 * before each of them acts. The helpers act on the page and wait for it to settle, then read
 * texts, focus or the stored state. What the table reported is checked through its storage entry,
 * which holds the last complete meta and the visible columns.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type BrowserPage, openBrowserPage } from '../../../testbed/harness/browser-page';
import { settle as settlePage } from '../demo/settle';

let browser: BrowserPage;
let page: Page;

// The browser is opened once, as starting it for every test would be slow.
beforeAll(async () => {
  browser = await openBrowserPage('kit/demo', '/?group=buttons');
  page = browser.page;
  await page.waitForSelector('.demo');
});
// The optional call covers a browser that never opened, so that the first failure isn't hidden by
// a second one here.
afterAll(() => browser?.close());

/**
 * The storage entry of the demo's certificate table. Show prepares it and stored reads it back.
 */
const STORED = 'hvnexus-table/demo-certificates';

/** Starts the tables of a demo group anew, with this text as the stored state of the certificates. */
async function show(group: string, storedText?: string): Promise<void> {
  // Leaving for another group takes the tables off the page, even when the same group is asked for
  // again. Storage is changed in between, because a table reads it when it mounts and writes to it
  // while it lives.
  await page.click('.demo-links [href="?group=buttons"]');
  await page.evaluate(
    (key, text) => (text === undefined ? localStorage.clear() : localStorage.setItem(key, text)),
    STORED,
    storedText,
  );
  await page.click(`.demo-links [href="?group=${group}"]`);
  // Parks the pointer in the corner, so that nothing in the new group is hovered from the test
  // before.
  await page.mouse.move(0, 0);
  await page.waitForSelector('.kit-table');
  await settle();
}

/**
 * Takes the page at the time of the call; it isn't assigned yet when this constant is made.
 */
const settle = () => settlePage(page);
async function click(selector: string): Promise<void> {
  await page.click(selector);
  await settle();
}
/**
 * Settles after every key, since one key can open a pop-up or move the focus that the next one
 * relies on.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    await page.keyboard.press(key as 'Enter');
    await settle();
  }
}
async function focus(selector: string): Promise<void> {
  await page.focus(selector);
  await settle();
}
/**
 * Reads textContent, which includes text that styles hide and keeps the spaces as they are.
 */
const texts = (selector: string) =>
  page.$$eval(selector, (elements) => elements.map((element) => element.textContent));
/**
 * For texts put together from several elements, where line breaks and repeated spaces don't
 * matter.
 */
const words = async (selector: string) =>
  (await texts(selector)).map((one) => one?.replace(/\s+/g, ' ').trim());
/**
 * Gives undefined when nothing matches, so a comparison with a text fails clearly.
 */
const text = async (selector: string) => (await texts(selector))[0];
const count = (selector: string) => page.$$eval(selector, (elements) => elements.length);
/**
 * Names the focused element by its label, or by its text if it has none.
 */
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );
/** The last meta that the table reported, with the visible columns, as its storage has them. */
const stored = () => page.evaluate((key) => JSON.parse(localStorage.getItem(key) ?? '{}'), STORED);

const funnel = (title: string) => `[aria-label="Filter by ${title}"]`;
/**
 * Two selectors, because a sortable head has its title in the first span of a button, while a
 * plain head is itself the span.
 */
const heads = () => texts('.kit-table-title > span:first-child, span.kit-table-title');
const tags = () => texts('.kit-applied-tag');
/**
 * Finds the cells by column key, so the result doesn't depend on which columns are visible or
 * where they stand.
 */
const cells = (column: string) => texts(`.tableRow [data-column=${column}] > .kit-table-content`);
const entry = (name: string) =>
  `::-p-xpath(//*[contains(@class, "kit-menu-entry")][normalize-space()="${name}"])`;

// A table can stand in a form, in a dialog for instance, and none of its buttons may send that.
afterEach(async () => {
  // A button without a type submits its form by default. Checked after every test, this covers
  // whatever pop-ups the test left open too.
  expect(await count('.kit-table button:not([type=button]), .kit-popup button:not([type=button])')).toBe(0);
});

describe('filters', () => {
  beforeEach(() => show('table'));

  it('search a text by keyboard: trimmed for the rows, as typed in the tag, each text once', async () => {
    await focus(funnel('Subject (CN)'));
    // Four searches leave two filters: the repeated one is not added again, and the blank one adds
    // nothing.
    for (const search of ['  Kim ', 'pat', 'pat', ' ']) {
      await press('Enter');
      await page.waitForSelector('.kit-popup input:focus');
      await page.keyboard.type(search);
      await press('Enter');
      // The focus has to return to the filter's button, or the Enter that starts the next round
      // would go nowhere.
      await page.waitForSelector(`${funnel('Subject (CN)')}:focus`);
      expect(await count('.kit-popup')).toBe(0);
    }
    // The value without spaces is what the rows are compared with, and the label keeps what was
    // typed.
    expect((await stored()).meta.filters.name).toEqual([
      { value: 'Kim', label: '  Kim ', func: 'has' },
      { value: 'pat', label: 'pat', func: 'has' },
    ]);
    expect(await tags()).toEqual(['Subject (CN):  Kim ', 'Subject (CN):pat']);
    // Several texts for one column widen the result: a row stays if it holds either of them.
    expect((await cells('name')).slice(0, 3)).toEqual(['Kim Sato 1', 'Pat Moreau 4', 'Kim Sato 6']);
  });

  it('take one choice and close, and give it up again with the list still open', async () => {
    await click(funnel('Status'));
    await click('.kit-select-filter');
    await click(entry('Inactive'));
    expect(await count('.kit-popup')).toBe(0);
    expect((await stored()).meta.filters.status).toEqual([
      { value: 'inactive', label: 'Inactive', func: 'eq' },
    ]);
    expect(new Set(await cells('status'))).toEqual(new Set(['Inactive']));

    await click(funnel('Status'));
    expect(await text('.kit-select-filter')).toBe('Inactive');
    await click('.kit-select-filter');
    await click(entry('Inactive'));
    // Taking a choice back leaves the list open for another one, whereas making it closed the
    // whole pop-up.
    expect(await count('.kit-select-filter-list')).toBe(1);
    // The column's key is gone from the stored filters, rather than left behind with an empty
    // list.
    expect([await tags(), (await stored()).meta.filters]).toEqual([[], {}]);
  });

  it('take several choices, and narrow a long list from the third letter', async () => {
    await click(funnel('Issuer'));
    await click('.kit-select-filter');
    const options = () => count('.kit-select-filter-list li');
    await page.focus('.kit-select-filter-list input');
    await page.keyboard.type('1');
    // One letter is too short to narrow the list, so all 11 entries remain. The four characters
    // typed next leave 3.
    expect(await options()).toBe(11);
    await press('Backspace');
    await page.keyboard.type('CA 1');
    expect(await options()).toBe(3);
    await click(entry('Halvern Issuing CA 1'));
    await click(entry('Halvern Issuing CA 10'));
    expect(await tags()).toEqual(['Issuer:Halvern Issuing CA 1', 'Issuer:Halvern Issuing CA 10']);
    // With more than one choice allowed the field keeps its general text, and the choices show as
    // tags instead.
    expect(await text('.kit-select-filter')).toBe('Select filter');
    expect(new Set(await cells('issuer'))).toEqual(new Set(['Halvern Issuing CA 1']));
  });

  it('take a range of whole days, and keep it when the calendar is turned', async () => {
    await click(funnel('Valid to'));
    await click('.kit-popup .ant-picker-input');
    // A year back and a month forward puts the first panel 11 months in the past, so the test
    // meets the same situation on whatever day it runs.
    await click('.ant-picker-header-super-prev-btn');
    await click('.ant-picker-header-next-btn');
    // The titles are the dates themselves. Index 2 is the third of the month and index 4 the
    // fifth, as the label expected below confirms.
    const days = await page.$$eval('.ant-picker-panel:first-child .ant-picker-cell-in-view', (all) =>
      all.map((day) => day.getAttribute('title')!),
    );
    await click(`.ant-picker-cell-in-view[title="${days[2]}"]`);
    // One end alone is no range yet, so the pop-up waits for the second.
    expect(await count('.kit-popup')).toBe(1);
    await click(`.ant-picker-cell-in-view[title="${days[4]}"]`);
    expect(await count('.kit-popup')).toBe(0);

    const [{ value, label, func }] = (await stored()).meta.filters.validTo;
    // Worked out inside the browser, because its time zone decides when a day begins. The range
    // runs from the first moment of the first day to the last millisecond of the last.
    const ends = await page.evaluate(
      (first, last) =>
        [new Date(`${first}T00:00:00`), new Date(`${last}T23:59:59.999`)].map((end) => end.toJSON()),
      days[2],
      days[4],
    );
    expect(value).toEqual(ends);
    expect([label, func]).toEqual([
      expect.stringMatching(/^\d{4}-[A-Z][a-z]{2}-03 - \d{4}-[A-Z][a-z]{2}-05$/),
      'bt',
    ]);
  });

  it('show their calendar whole in a narrow window', async () => {
    // The narrow window is undone before the expectation, so that a failure doesn't pass it on to
    // the tests that follow.
    const viewport = page.viewport()!;
    await page.setViewport({ ...viewport, width: 800 });
    await click(funnel('Valid to'));
    await click('.kit-popup .ant-picker-input');
    const { left, right } = await page.$eval('.ant-picker-panels', (panels) =>
      panels.getBoundingClientRect().toJSON(),
    );
    await page.setViewport(viewport);
    expect([left >= 0, right <= 800]).toEqual([true, true]);
  });

  // Runs once for the button on the single tag and once for the one that clears everything. Both
  // vanish with the last filter, along with the focus they held.
  it.each(['[aria-label="Remove Subject (CN) a Filter"]', '.kit-applied-filters > button'])(
    'leave the keyboard at the heads of the table when the last one goes by %s',
    async (button) => {
      const filters = { name: [{ value: 'a', label: 'a', func: 'has' }] };
      await show('table', JSON.stringify({ meta: { filters }, visibleColumns: [] }));
      await focus(button);
      await press('Enter');
      // The focus is expected on the first sortable head, from where a keyboard user can go on.
      expect([await tags(), await focused()]).toEqual([[], 'Sort Subject (CN) by none']);
    },
  );

  it('go tag by tag or all at once, and leave the page as it is', async () => {
    // Two filters on one column and one on a column that the table doesn't have, as could remain
    // in storage after a column was dropped.
    const filters = {
      name: [
        { value: 'a', label: 'a', func: 'has' },
        { value: 'i', label: 'i', func: 'has' },
      ],
      gone: [{ value: 1, label: 'one', func: 'eq' }],
    };
    await show('table', JSON.stringify({ meta: { filters }, visibleColumns: [] }));
    // The unknown column has no title, so its tag begins with the colon, and for the same reason
    // the button's name below has two spaces.
    expect(await tags()).toEqual(['Subject (CN):a', 'Subject (CN):i', ':one']);
    await click('[aria-label="Remove  one Filter"]');
    // Moves to page 2 first, to show that removing filters afterwards doesn't change the page.
    await click('[aria-label="Go to next page"]');
    await click('[aria-label="Remove Subject (CN) a Filter"]');
    expect(await tags()).toEqual(['Subject (CN):i']);
    await click('.kit-applied-filters > button');
    const { meta } = await stored();
    // Clearing all sets the filters to undefined, which JSON leaves out, so the stored meta has no
    // such field at all. The tags are an empty list instead.
    expect([await tags(), meta.currentPage, meta.appliedFiltersTags, 'filters' in meta]).toEqual([
      [],
      2,
      [],
      false,
    ]);
  });

  it('are open one at a time, until a click outside, the Escape key or the own button', async () => {
    const open = () =>
      page.$$eval('.kit-funnel[aria-expanded=true]', (all) => all.map((one) => one.ariaLabel));
    await click(funnel('Status'));
    await click(funnel('Issuer'));
    // Opening the second filter has closed the first, without any click in between.
    expect([await open(), await count('.kit-popup')]).toEqual([['Filter by Issuer'], 1]);
    await click(funnel('Issuer'));
    expect(await open()).toEqual([]);
    // A click near the edge of the pop-up takes the focus off its controls. Escape must work from
    // there as well.
    const pressAfterClickInside = async () => {
      await page.locator('.kit-popup').click({ offset: { x: 20, y: 2 } });
      await press('Escape');
    };
    // Every way of closing starts from a freshly opened filter, and the check in the middle proves
    // that it really was open.
    for (const close of [() => press('Escape'), pressAfterClickInside, () => click('h2')]) {
      await click(funnel('Issuer'));
      expect(await open()).toEqual(['Filter by Issuer']);
      await close();
      expect(await open()).toEqual([]);
    }
  });
});

describe('sorting and paging', () => {
  beforeEach(() => show('table'));

  it('turns the order around with every click, whichever column it comes from', async () => {
    const sorters = () => page.$$eval('.kit-table-sorter', (all) => all.map((one) => one.ariaLabel));
    expect(await sorters()).toEqual([
      'Sort Subject (CN) by none',
      'Sort Valid to by none',
      'Sort Status by none',
    ]);
    // The second pair is the telling one: the first click on Valid to gives descend, since the
    // order before it, on another column, was ascend.
    for (const [column, order] of [
      ['name', 'ascend'],
      ['validTo', 'descend'],
      ['validTo', 'ascend'],
    ]) {
      await click(`#${column}Sorter`);
      expect((await stored()).meta.sort).toEqual({ columnKey: column, order });
    }
    // Ascending order brings the earliest date to the top.
    expect(await text('[data-column=validTo].kit-table-cell')).toBe('01-Jan-2025');
    // Five heads are visible but three can be sorted, and the others carry no such attribute.
    expect(await page.$$eval('[aria-sort]', (all) => all.map((one) => one.ariaSort))).toEqual([
      'none',
      'ascending',
      'none',
    ]);
  });

  it('goes through the pages by keyboard, and back to the first with another number of rows', async () => {
    const footer = () => text('.kit-table-footer > span');
    expect(await footer()).toBe('Showing 25 of 5000');
    await focus('[aria-label="Go to page 3"]');
    await press('Enter');
    // Page 3 ends with row 3 * 25 = 75 and begins with row 2 * 25 + 1 = 51.
    expect([await footer(), (await cells('name'))[0]]).toEqual(['Showing 75 of 5000', 'Kim Sato 51']);
    expect(await count('[aria-current=page][aria-label="Current page 3"]')).toBe(1);
    await focus('[aria-label="Rows per page combo box"]');
    // One step down from 25 in the list of sizes is 50.
    await press('Enter', 'ArrowDown');
    expect(await page.$('::-p-aria([name="Rows per page 50"][role="option"])')).not.toBeNull();
    await press('Enter');
    // 50 rows shown up to row 50 means page 1: on page 3 the line would read 150.
    expect([await footer(), (await cells('name')).length]).toEqual(['Showing 50 of 5000', 50]);
  });
});

describe('column choice', () => {
  beforeEach(() => show('table'));

  it('shows and hides columns by keyboard, and offers the filters of the hidden ones', async () => {
    expect(await heads()).toEqual(['Subject (CN)', 'Valid to', 'Status', 'Issuer', 'Kind']);
    await focus('[aria-label="Table settings"]');
    // The first Enter opens the menu, the second the column list, and Tab moves into it, past the
    // first box, which is disabled.
    await press('Enter', 'Enter', 'Tab');
    expect(await texts('.kit-column-list label:has(:disabled)')).toEqual(['Subject (CN)']);
    // Tab has reached Valid to, so three steps down lead over Status and Issuer to Serial number.
    // Its head then appears between Issuer and Kind, where the column list has it, not at the end.
    await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'Space');
    expect(await heads()).toEqual(['Subject (CN)', 'Valid to', 'Status', 'Issuer', 'Serial number', 'Kind']);
    // The redrawn header has closed the menu, and the new toggle took the focus.
    expect(await focused()).toBe('Table settings');

    await press('Enter');
    // Every column with a filter is still visible, so the entry for additional filters is missing.
    expect(await texts('.kit-popup button')).toEqual(['Add columns']);
    // Hides Valid to, the first box that can be changed. Its filter has no head any more and must
    // be offered elsewhere.
    await press('Enter', 'Tab', 'Space');
    expect((await stored()).visibleColumns).toEqual(['name', 'status', 'issuer', 'serial', 'kind']);

    await press('Enter');
    await click(entry('Additional filters'));
    await press('Escape');
    // The panel stays open after the menu is closed, and holds the date filter of the hidden
    // column.
    expect(await texts('.kit-additional-filters .kit-field-label')).toEqual(['Select range']);
    await click('[aria-label="Close additional filters"]');
    expect(await count('.kit-additional-filters')).toBe(0);
  });

  it('keeps every head over its cells, whatever stands in it', async () => {
    const lefts = (line: string) =>
      page.$$eval(`${line} > [data-column]`, (all) => all.map((one) => one.getBoundingClientRect().left));
    // Left edges are compared column by column, so a head or a cell that grows with its content
    // would show up here.
    expect(await lefts('.tableRow:first-child')).toEqual(await lefts('.kit-table-heads'));
  });

  it('opens the list under the pointer, and leaves it open for the click that follows', async () => {
    await click('[aria-label="Table settings"]');
    // A click by the driver first moves the pointer there, so hovering opens the list and the
    // click follows at once. Were it taken as a plain toggle, the list would be closed again.
    await click(entry('Add columns'));
    expect(await count('.kit-column-list li')).toBe(6);
    await page.hover(entry('Additional filters'));
    await settle();
    expect(await count('.kit-column-list')).toBe(0);
  });
});

describe('stored state', () => {
  it('comes back with its filters, order, page size and columns, on the first page', async () => {
    // Written without a zone, these times are read as local and turned into the form that storage
    // holds.
    const range = {
      value: ['2025-03-01T00:00:00', '2025-03-04T23:59:59.999'].map((end) => new Date(end).toJSON()),
      label: 'March',
      func: 'bt',
    };
    const sort = { columnKey: 'validTo', order: 'descend' };
    const meta = { currentPage: 3, pageSize: 10, sort, filters: { validTo: [range] } };
    // One of the stored column keys is unknown. It is passed over, and the two known ones are
    // shown.
    await show('table', JSON.stringify({ meta, visibleColumns: ['validTo', 'serial', 'gone'] }));
    expect(await heads()).toEqual(['Valid to', 'Serial number']);
    expect(await tags()).toEqual(['Valid to:March']);
    // Latest first within the range, so its last day stands at the top. This shows that filter and
    // order are both applied.
    expect((await cells('validTo'))[0]).toBe('04-Mar-2025');
    // Page 3 was stored, but a restored table begins on page 1 and reports that right away.
    expect((await stored()).meta).toMatchObject({ currentPage: 1, pageSize: 10, sort });
    await click(funnel('Valid to'));
    expect(await page.$$eval('.kit-popup input', (ends) => ends.map((end) => end.value))).toEqual([
      '01-Mar-2025',
      '04-Mar-2025',
    ]);
  });

  // Text that doesn't parse, a value of the wrong shape, columns that don't exist, and fields of
  // wrong types. In all four cases the table must fall back on its defaults.
  it.each([
    { name: 'cut off', text: '{"meta":{"currentPage":2' },
    { name: 'of another kind', text: '[7]' },
    { name: 'with unknown columns alone', text: '{"meta":{},"visibleColumns":["gone"]}' },
    {
      name: 'with damaged fields',
      text: '{"meta":{"pageSize":"x","sort":7,"filters":{"name":[null]},"appliedFiltersTags":7},"visibleColumns":7}',
    },
  ])('$name costs the user no table', async ({ text: damaged }) => {
    await show('table', damaged);
    expect([await heads(), (await cells('name')).length]).toEqual([
      ['Subject (CN)', 'Valid to', 'Status', 'Issuer', 'Kind'],
      25,
    ]);
    await click('#nameSorter');
    // The next change writes a sound entry over the damaged one, with the default 25 in place of
    // the unusable page size.
    expect((await stored()).meta).toMatchObject({ pageSize: 25, sort: { columnKey: 'name' } });
  });
});

describe('row actions', () => {
  const more = '.tableRow:nth-child(2) [aria-label="More actions"]';

  it('are chosen from the menu by keyboard, and send no form', async () => {
    await show('table');
    await focus(more);
    await press('Enter');
    // The entries of a submenu are left out here, to compare the first level alone.
    expect(await texts('.kit-popup .kit-menu:not(.kit-submenu) > div > button')).toEqual([
      'Show',
      'Renew',
      'Export',
      'Delete',
    ]);
    // From Show two steps down reach Export, the right arrow enters its submenu, and Enter takes
    // the choice there.
    await press('ArrowDown', 'ArrowDown', 'ArrowRight', 'Enter');
    expect([await text('#last-action'), await count('.kit-popup')]).toEqual(['pem 2', 0]);
    // Enter works at once, as the focus went back to the row's button. One step up from the first
    // entry wraps around to Delete, the last.
    await press('Enter', 'ArrowUp', 'Enter');
    expect(await text('#last-action')).toBe('delete 2');
  });

  it('close their menu when the pointer leaves it, but not on its way there', async () => {
    await show('table');
    await click(more);
    const box = (await (await page.$('.kit-popup-box'))!.boundingBox())!;
    // Moves in small steps as a hand does, so the pointer crosses whatever lies between button and
    // menu. A single jump would skip the part where the menu might close too early.
    await page.mouse.move(box.x + box.width - 10, box.y + 30, { steps: 12 });
    expect(await count('.kit-popup')).toBe(1);
    await page.mouse.move(box.x - 60, box.y + 30, { steps: 5 });
    await settle();
    expect(await count('.kit-popup')).toBe(0);
  });

  it('show the first two visible ones as buttons and the rest in the menu', async () => {
    await show('table-tools');
    const row = '#selection .tableRow:nth-child(2)';
    expect(await page.$$eval(`${row} .kit-actions button`, (all) => all.map((one) => one.ariaLabel))).toEqual(
      ['Renew', 'Export', 'More actions'],
    );
    // A disabled action still takes one of the two places for buttons and isn't pushed into the
    // menu.
    expect(await count(`${row} .kit-actions [aria-label=Export]:disabled`)).toBe(1);
    await page.hover(row);
    await click(`${row} [aria-label=Renew]`);
    expect(await text('#selection-action')).toBe('renew 2');
    await click(`${row} [aria-label="More actions"]`);
    expect(await texts('.kit-popup button')).toEqual(['Delete']);
  });

  it('stand together behind one button on selected rows in bulk mode', async () => {
    await show('table-tools');
    const button = (row: number) => `#selection .tableRow:nth-child(${row}) .kit-bulk-button`;
    await click('#bulk');
    await page.hover('#selection .tableRow:nth-child(3)');
    // Hovering isn't enough in bulk mode: the button belongs to selected rows, and this row isn't
    // selected yet.
    expect(await page.$eval(button(3), (element) => element.checkVisibility())).toBe(false);
    for (const row of [2, 3]) await click(`#selection .tableRow:nth-child(${row}) input`);
    // With both rows selected, row 2 has no action to offer and its button is disabled, while row
    // 3 still offers Delete.
    expect(await count(`${button(2)}:disabled`)).toBe(1);
    // Even a disabled button must explain itself, so its tip has to appear when the pointer rests
    // on the icon.
    await page.hover(`${button(2)} svg`);
    await page.waitForSelector('::-p-text(No common bulk actions available)');
    await click(button(3));
    await click(entry('Delete'));
    expect(await text('#selection-action')).toBe('delete 3');
  });
});

describe('selection', () => {
  beforeEach(() => show('table-tools'));

  it('goes from some rows to the page, to all pages, and back to none', async () => {
    const all = '#selection [aria-label="Select all rows"]';
    const line = async () => (await texts('.kit-table-select-all > *')).join('|');
    await click('#selection .tableRow:nth-child(2) input');
    // One of 10 rows is selected, which is neither none nor all.
    expect(await page.$eval(all, (box) => (box as HTMLInputElement).indeterminate)).toBe(true);
    // The offer to go on to all pages appears only after the whole page is selected.
    expect(await line()).toBe('');
    await click(all);
    expect(await text('#selected')).toBe('1,2,3,4,5,6,7,8,9,10');
    expect(await line()).toBe('All 10 rows selected on this page.|Select all 57 rows across all pages');
    await click('.kit-table-select-all button');
    expect(await line()).toBe('All 57 rows selected across all pages.|Clear selection');
    // 57 selected keys are no fewer than the 10 rows of the page, so this click clears them rather
    // than selecting the page again.
    await click(all);
    expect(await text('#selected')).toBe('');
  });

  it('names a row by its first cell, and rests while the table loads', async () => {
    // The name is looked up as a screen reader gets it, so the box of a row says whose row it is.
    expect(await count('::-p-aria([name="Kim Sato 1"][role="checkbox"])')).toBe(1);
    await click('#loading');
    // Loading removes the check boxes, that of the header included, and the row actions as well.
    expect(await count('#selection .kit-table input[type=checkbox], #selection .kit-actions')).toBe(0);
    // Ten rows with four visible columns make 40 cells, each of them a skeleton.
    expect(await count('#selection .tableRow .kit-table-skeleton')).toBe(40);
  });
});

describe('bar above the table', () => {
  beforeEach(() => show('table-tools'));

  it('keeps the settings open over several choices of columns', async () => {
    await click('[aria-label="Table settings"]');
    await click(entry('Add columns'));
    // The next click finds its entry without the menu being opened again: here a column choice
    // doesn't close it.
    await click(entry('Status'));
    await click(entry('Serial number'));
    expect(await heads()).toEqual(['Subject (CN)', 'Valid to', 'Issuer', 'Serial number']);
  });

  it('offers both kinds of report, and compares them', async () => {
    await click('[aria-label="Table report"]');
    expect(await words('.kit-report-panel > *')).toEqual([
      'Create report (1,234 records)',
      'Compare report types',
      'Create custom report',
      'For 10,000 records or fewer',
      'Instant download (1,234 records)',
    ]);
    // The same button switches the comparison on and then off again.
    await click('.kit-report-panel .kit-text-button');
    await page.waitForSelector('::-p-text(Limited to 10,000 records)');
    await click('.kit-report-panel .kit-text-button');
    // The secondary button directly in the panel is the instant download, which reports itself and
    // closes the pop-up.
    await click('.kit-report-panel > .kit-button-secondary');
    expect([await text('#selection-action'), await count('.kit-popup')]).toEqual(['download', 0]);
  });

  it('shows the request for each way to sign in, and copies its parts', async () => {
    await click('[aria-label="API request builder"]');
    expect(await words('.kit-api-panel .tableRow')).toEqual([
      'X-API-Key Insert custom value',
      'Accept application/json',
    ]);
    // The second row is the Accept header. Its button copies the value alone, without the header's
    // name.
    await click('.kit-api-panel .tableRow:nth-child(2) [data-column=value] button');
    expect([
      await text('#selection-action'),
      await page.evaluate(() => navigator.clipboard.readText()),
    ]).toEqual(['copied', 'application/json']);
    await focus('.kit-api-panel [role=combobox]');
    // Opens the list of ways to sign in and takes the next one, which the panel has no name for.
    // The request must still be shown for it.
    await press('Enter', 'ArrowDown', 'Enter');
    expect(await text('.kit-api-panel .ant-select')).toBe('Unknown authentication type');
    expect(await text('.kit-api-panel dd:nth-of-type(3)')).toContain('https://client.keyward.example');
  });
});

describe('growing tables', () => {
  beforeEach(() => show('table-growing'));
  const rows = (table: string) => count(`#${table} .tableRow`);

  it('load more on demand, and count all records when asked', async () => {
    // Two clicks bring the 57 records in as 25, 25 and 7 rows. After that a text stands where the
    // button was.
    await click('#LOAD_MORE .kit-button-primary');
    await click('#LOAD_MORE .kit-button-primary');
    expect([await rows('LOAD_MORE'), await text('#LOAD_MORE .kit-table-more')]).toEqual([
      57,
      'No more records to load.',
    ]);
    // The secondary button in the footer asks for the total, which then takes the button's place.
    await click('#LOAD_MORE .kit-button-secondary');
    expect(await text('#LOAD_MORE .kit-table-footer > div')).toBe('Total records: 57');
  });

  it('load more at their end', async () => {
    const scrollToEnd = () =>
      page.$eval('#INFINITE_SCROLL .kit-table', (table) => table.scrollTo(0, table.scrollHeight));
    await scrollToEnd();
    await settle();
    // Reaching the end once loads one page: 25 rows become 50, not more.
    expect(await rows('INFINITE_SCROLL')).toBe(50);
  });

  it('load more while there is nothing to scroll', async () => {
    await focus('#INFINITE_SCROLL [role=combobox]');
    // One step up from 25 is 10 rows a page. They don't fill the table, so the second page follows
    // without any scrolling and makes 20.
    await press('Enter', 'ArrowUp', 'Enter');
    expect(await rows('INFINITE_SCROLL')).toBe(20);
  });

  it('give a column the width of the wider of its head and its first cell', async () => {
    // Rounded to whole pixels, so that fractions from the layout don't count as differences.
    const widths = (cell: string) =>
      page.$$eval(`#LOAD_MORE ${cell}`, (all) =>
        all.map((one) => Math.round(one.getBoundingClientRect().width)),
      );
    const measured = await widths('.kit-table-heads > [data-column]');
    // The last row is measured as well, since the width comes from the first cell and must hold
    // for all rows beneath it.
    expect(await widths('.tableRow:last-child > [data-column]')).toEqual(measured);
    // Three different widths show that the columns follow their content and don't just share the
    // space equally.
    expect(new Set(measured).size).toBe(3);
  });
});
