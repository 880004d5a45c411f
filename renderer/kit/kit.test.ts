/*
 * Drives the kit's demo page in a real browser and checks what a user meets there: texts, focus,
 * accessible names and what the controls report back. The tests share one page, so they depend on
 * `show` to bring a group back to its first state, or on a fresh load in the language tests.
 * `press` settles the page after each key and `isThere` before it looks, whereas `text`, `value`
 * and `attribute` read at once and need a settled page.
 */
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type BrowserPage, openBrowserPage } from '../../testbed/harness/browser-page';
import { settle as settlePage } from './demo/settle';

const kit = fileURLToPath(new URL('.', import.meta.url));
let browser: BrowserPage;
let page: Page;

beforeAll(async () => {
  browser = await openBrowserPage('kit/demo', '/?group=buttons');
  page = browser.page;
  // `show` clicks a link of the demo, so the demo must be drawn before the first test.
  await page.waitForSelector('.demo');
});
// `browser` is still undefined when opening it failed; the optional call keeps that first error
// from being joined by a second.
afterAll(() => browser?.close());

/** Shows the controls of a group of the demo page as they are at first. */
const show = (group: string) => async () => {
  await page.click(`.demo-links [href="?group=${group}"]`);
  // Parks the pointer in the corner, so that hovering left over from the test before does not open
  // or highlight something.
  await page.mouse.move(0, 0);
  await settle();
};
const settle = () => settlePage(page);
const text = (selector: string) => page.$eval(selector, (element) => element.textContent);
const value = (selector: string) => page.$eval(selector, (element) => (element as HTMLInputElement).value);
/**
 * The callback runs inside the page and cannot see variables of this process, so the name travels
 * as an argument.
 */
const attribute = (selector: string, name: string) =>
  page.$eval(selector, (element, key) => element.getAttribute(key), name);
/**
 * Settling first matters for absence: an element about to appear or vanish would otherwise be
 * judged too early. Unlike `text`, which rejects when nothing matches, this gives false.
 */
const isThere = async (selector: string) => {
  await settle();
  return (await page.$(selector)) !== null;
};

/**
 * Each key waits for the effect of the one before, for example an arrow key for the list that
 * Enter opened.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    await page.keyboard.press(key as 'Enter');
    await settle();
  }
}

describe('form', () => {
  beforeEach(show('fields'));
  const submit = '#sign-in button[type=submit]';
  // Starts from the control's id and finds the field around it, so that errors of neighbouring
  // fields do not count.
  const error = (field: string) => `.kit-field:has(#${field}) .kit-field-error`;

  it('holds back the submit button from the start, but names an error only after the field was left', async () => {
    expect(await isThere(`${submit}:disabled`)).toBe(true);
    expect(await isThere(error('host'))).toBe(false);
    await page.focus('#host');
    await press('Tab');
    expect(await text(error('host'))).toBe(' Enter host URL');
    expect(await attribute('#host', 'aria-describedby')).toContain('-error');

    await page.type('#host', 'https://keyward.example');
    expect(await isThere(error('host'))).toBe(false);
    await page.type('#account', 'a');
    expect(await isThere(`${submit}:disabled`)).toBe(true);
    // The account is valid when empty but not with `a`. Enter in a field sends a form only while
    // its submit button is enabled, so the `1` also shows that the button was released.
    await press('Backspace', 'Enter');
    expect(await text('#sign-in output')).toBe('1');
  });

  it('names the flag of the first fault when no message was given for it', async () => {
    // An empty host has a message of its own, but this text sets a flag without one. `mapError`
    // then builds the message from the label, `Sign in host URL`, and ` is invalid.`
    await page.type('#host', 'no address');
    await press('Tab');
    expect(await text(error('host'))).toBe(' Sign in host URL is invalid.');
  });

  it('chooses an option by keyboard, and shows at once that a cleared select misses one', async () => {
    await page.focus('#algorithm');
    await press('Enter');
    expect(await attribute('#algorithm', 'aria-expanded')).toBe('true');
    await press('ArrowDown', 'Enter');
    expect(await text('.kit-select:has(#algorithm)')).toContain('Triple DES');
    expect(await attribute('#algorithm', 'aria-expanded')).toBe('false');
    // No Tab follows: the error has to appear although the field was not left, as `Select` asks
    // for with `validateChanges`.
    await page.click('.kit-select:has(#algorithm) .ant-select-clear');
    expect(await text(error('algorithm'))).toBe(' Choose one');
  });

  it('ticks a check box only when its owner passes that back', async () => {
    // The owner of `stubborn` keeps its old value, so the box must stay unticked after the same
    // key press that ticks `remember`.
    for (const [id, isTicked] of [
      ['remember', true],
      ['stubborn', false],
    ] as const) {
      await page.focus(`#${id}`);
      await press('Space');
      expect(await isThere(`#${id}:checked`)).toBe(isTicked);
    }
  });

  it('says why the form was not sent, and sends it once that is mended', async () => {
    await page.focus('#secret');
    await press('Enter');
    expect(await text(error('secret'))).toBe(' Password is invalid.');
    await page.type('#secret', 'abc');
    expect(await isThere(error('secret'))).toBe(false);

    await page.focus('#count');
    // The minus left at the end makes the count invalid. Deleting it must remove the error at
    // once, without leaving the field.
    await press('Backspace', 'Minus', 'Enter');
    expect(await text(error('count'))).toBe(' Count is invalid.');
    await press('Backspace');
    expect(await isThere(error('count'))).toBe(false);
    // Still 0, so neither of the two earlier Enter presses sent the form.
    expect(await text('#refused output')).toBe('0');
    await press('Enter');
    expect(await text('#refused output')).toBe('1');
  });

  it('shows a password by keyboard where a toggle was asked for', async () => {
    await page.focus('#password');
    expect(await attribute('#password', 'type')).toBe('password');
    // Tab has to reach the toggle itself, and Enter has to work it. The plain password below got
    // no `visibilityToggle`, so `Input` renders it without such a button.
    await press('Tab', 'Enter');
    expect(await attribute('#password', 'type')).toBe('text');
    expect(await isThere('.kit-field:has(#plain-password) [role=button]')).toBe(false);
  });

  // One case for each way through `checkNumber`: `+1 2` is too short to be possible, `+53` is
  // possible but blocked, and `+81` passes, which requires the chosen country to be the number's
  // own.
  it.each([
    { number: '+1 2', message: ' Please enter a valid phone number.' },
    { number: '+53 5 1234567', message: ' Prohibited country. Enter a phone number for an allowed country.' },
    { number: '+81 90 1234 5678', message: undefined },
  ])('checks the phone number $number', async ({ number, message }) => {
    // The telephone control is loaded on demand and may arrive after the rest of the group.
    await page.waitForSelector('#phone');
    // Three clicks select the whole content, so typing replaces it instead of adding to it.
    await page.click('#phone', { count: 3 });
    await page.type('#phone', number);
    await press('Tab');
    if (message) expect(await text(error('phone'))).toBe(message);
    else expect(await isThere(error('phone'))).toBe(false);
  });
});

it('finds the country of a phone number by keyboard', async () => {
  await show('fields')();
  await page.waitForSelector('#phone');
  await page.focus('.kit-phone-country input');
  await press('Enter');
  // The search box gets the focus only after a delay of 300 ms; letters typed sooner would go to
  // the select.
  await page.waitForSelector('.kit-phone .ant-select-dropdown input:focus');
  await page.keyboard.type('jap');
  // Both keys are pressed in the search box and work only because it hands them on to the select.
  await press('ArrowDown', 'Enter');
  // The selector demands the focus too: after the choice the user can go on typing behind the
  // prefix.
  expect(await value('#phone:focus')).toBe('+81');
});

describe('date pickers', () => {
  beforeEach(show('dates'));
  const nameOf = (field: string) =>
    attribute(`.kit-picker:has(#${field}) .kit-calendar-button`, 'aria-label');

  it('takes the keyboard from the field over the end of the month to a date', async () => {
    expect(await value('#date')).toBe('15-Mar-2024');
    expect(await nameOf('date')).toBe('Choose date, the selected date is Mar 15th 2024');
    await page.focus('#date');
    // Enter opens the calendar and the first ArrowDown only leads into it. Three more go from 15
    // March by weeks to 5 April, and ArrowLeft steps back to 4 April.
    await press('Enter', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowLeft', 'Enter');
    expect(await value('#date')).toBe('04-Apr-2024');
    // From 4 April PageUp goes a month back to 4 March, and ArrowUp a week back to 26 February, as
    // 2024 is a leap year.
    await press('Enter', 'ArrowDown', 'PageUp', 'ArrowUp', 'Enter');
    expect(await value('#date')).toBe('26-Feb-2024');
  });

  it('clears the date, and then names its button without one', async () => {
    await page.hover('.kit-picker:has(#date)');
    await page.click('.kit-picker:has(#date) .ant-picker-clear');
    expect(await value('#date')).toBe('');
    expect(await nameOf('date')).toBe('Choose date');
  });

  it('shows a range given as texts, and takes a new one', async () => {
    const ends = () =>
      page.$$eval('.kit-picker:has(#range) input', (inputs) => inputs.map((input) => input.value));
    expect(await ends()).toEqual(['01-Mar-2024', '31-Mar-2024']);
    await page.click('#range');
    for (const day of ['2024-03-05', '2024-04-02']) {
      // A month's panel also lists days of its neighbours, so 2 April can occur twice; the class
      // picks the cell in its own month.
      await page.locator(`.ant-picker-cell-in-view[title="${day}"]`).click();
    }
    expect(await ends()).toEqual(['05-Mar-2024', '02-Apr-2024']);
  });

  it('says "Apply" where a time is chosen too', async () => {
    await page.click('#time');
    await page.waitForSelector('.ant-picker-ok');
    expect(await text('.ant-picker-ok')).toBe('Apply');
  });
});

describe('display controls', () => {
  beforeEach(show('display'));

  it('hides a banner for good when its owner leaves that to it', async () => {
    await page.click('.kit-banner-warning button');
    expect(await isThere('.kit-banner-warning')).toBe(false);
    expect(await isThere('.kit-banner-error')).toBe(true);
  });

  it('copies a value, and keeps the mark but not the message when a later copy fails', async () => {
    const message = () => text('.kit-copy [role=status]');
    await page.click('.kit-copy');
    await page.waitForSelector('.kit-copy .fa-circle-check');
    expect(await message()).toBe('Copied');
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('4711');

    // Replaces the page's own clipboard call, so that the next copy fails without any change to
    // the kit.
    await page.evaluate(() => {
      navigator.clipboard.writeText = () => Promise.reject(new Error('refused'));
    });
    await page.click('.kit-copy');
    // The message must fall back from `Copied`, as nothing was copied this time, while the mark
    // checked below stays from the first copy.
    await page.waitForFunction(
      () => document.querySelector('.kit-copy [role=status]')?.textContent === 'Click to copy',
    );
    expect(await isThere('.kit-copy .fa-circle-check')).toBe(true);
  });

  it('explains the copy box to whoever comes by keyboard, until the Escape key', async () => {
    // The click makes the pointer the last means of input, so focus set by script afterwards must
    // not bring up the tooltip. Going away with Tab and back with Shift+Tab does count as keyboard
    // use.
    await page.click('h2');
    await page.focus('.kit-copy');
    expect(await isThere('.kit-tooltip')).toBe(false);
    await press('Tab');
    await page.keyboard.down('Shift');
    await press('Tab');
    await page.keyboard.up('Shift');
    expect(await text('.kit-tooltip')).toBe('Click to copy');
    await press('Escape');
    expect(await isThere('.kit-tooltip')).toBe(false);
  });

  it('follows a clickable card by keyboard, and leaves the others out of reach', async () => {
    await page.focus('.kit-card-small');
    await press('Enter');
    expect(await text('#card-clicks')).toBe('1');
    // Reads the role, name and description as the browser computes them for assistive technology,
    // not as attributes in the markup.
    const card = await page.accessibility.snapshot({ root: (await page.$('.kit-card-small'))! });
    expect(card).toMatchObject({
      role: 'link',
      name: 'Card action',
      description: 'Software key store Valid',
    });
    // Without an action the card must have no `tabindex` at all, or the Tab key would stop at it
    // for nothing.
    expect(await attribute('.kit-card-large', 'tabindex')).toBeNull();
  });

  it('highlights the sector under the pointer, else the first', async () => {
    const ring = async () => {
      await settle();
      return page.$eval('.kit-pie-ring', (element) => element.getAttribute('fill'));
    };
    // The labels may be drawn later than the chart, so wait for both before reading them.
    await page.waitForFunction(() => document.querySelectorAll('#chart text').length === 2);
    expect(await page.$$eval('#chart text', (labels) => labels.map((label) => label.textContent))).toEqual([
      'Used: 30',
      'Free: 70',
    ]);
    expect(await ring()).toBe('#1b5fad');
    const chart = (await page.$('#chart'))!;
    await chart.scrollIntoView();
    const box = (await chart.boundingBox())!;
    const centre = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    // A point left of and below the centre lies in the second sector, whose colour is `#EFEFEF`.
    // The second move, two pixels on, happens with the pointer already inside.
    await page.mouse.move(centre.x - 40, centre.y + 20);
    await page.mouse.move(centre.x - 42, centre.y + 20);
    expect(await ring()).toBe('#EFEFEF');
    // The corner is within the chart's box but off the pie, so the first sector takes the
    // highlight again.
    await page.mouse.move(box.x + 2, box.y + 2);
    expect(await ring()).toBe('#1b5fad');
  });
});

describe('accordion', () => {
  beforeEach(show('display'));
  // Gives the positions of the open panels, counted from 1: with the first and third of three
  // open, the result is `[1, 3]`.
  const open = (id: string) =>
    page.$$eval(`#${id} .ant-collapse-item`, (panels) =>
      panels.flatMap((panel, index) => (panel.matches('.ant-collapse-item-active') ? [index + 1] : [])),
    );
  const header = (id: string) => `#accordion .ant-collapse-header:has(#${id})`;

  it('opens its first panel at the start, and several or one at a time afterwards', async () => {
    expect(await open('accordion')).toEqual([1]);
    await page.focus(header('second'));
    await press('Enter');
    expect(await open('accordion')).toEqual([1, 2]);
    await page.click('#accordion-tiled .ant-collapse-item:nth-child(2) .ant-collapse-expand-icon');
    // The tiled accordion keeps one panel open at a time, so the second replaces the others,
    // whereas above it joined the first.
    expect(await open('accordion-tiled')).toEqual([2]);
  });

  // `panels` lists what is open afterwards; panel 1 is open from the start. A 2 beside it means
  // that the control opened its closed panel as well, and empty `events` mean that nothing was
  // reported.
  it.each([
    {
      what: 'edit button of an open panel',
      target: `${header('first')} button`,
      panels: [1],
      events: 'edit',
    },
    { what: 'edit button of a closed panel', target: '#second button', panels: [1, 2], events: 'edit 2' },
    { what: 'headline link', target: '#second a', panels: [1], events: 'headline' },
    {
      what: 'action button',
      target: '#accordion .kit-panel-actions button',
      panels: [1, 2],
      events: 'action',
    },
    { what: 'overflow button', target: '#accordion [aria-label="More actions"]', panels: [1], events: '' },
  ])('acts alike by pointer and by keyboard on the $what', async ({ target, panels, events }) => {
    await page.click(target);
    expect([await open('accordion'), await text('#accordion-events')]).toEqual([panels, events]);
    // The click may have opened a panel and logged an event; the keyboard run must start from the
    // same state to be comparable.
    await show('display')();
    await page.focus(target);
    await press('Enter');
    expect([await open('accordion'), await text('#accordion-events')]).toEqual([panels, events]);
  });

  it('keeps a panel as it is when an entry of its menu is chosen', async () => {
    await page.click('#accordion [aria-label="More actions"]');
    await page.locator('.ant-dropdown-menu-item').click();
    expect([await open('accordion'), await text('#accordion-events')]).toEqual([[1], 'menu']);
  });

  it('opens no panel that is disabled or fixed', async () => {
    for (const id of ['third', 'fourth']) {
      const headline = (await page.$(`#${id}`))!;
      await headline.scrollIntoView();
      const box = (await headline.boundingBox())!;
      // Clicks near the headline's corner by coordinates, so the press lands on whatever lies
      // there, as a user's would.
      await page.mouse.click(box.x + 5, box.y + 5);
      await page.focus(header(id));
      await press('Enter');
    }
    expect(await open('accordion')).toEqual([1]);
  });
});

describe('navigation', () => {
  beforeEach(show('navigation'));
  const current = () => page.$$eval('[aria-current=page]', (links) => links.map((link) => link.id));
  const goTo = async (path: string) => {
    await page.click('#path', { count: 3 });
    await page.type('#path', path);
  };

  it('marks the item of the path with its top item, and keeps the last one for an unknown path', async () => {
    // The current page is a nested item, and the item above it is marked along with it.
    expect(await current()).toEqual(['tokens', 'token-2']);
    await page.focus('#home');
    await press('Enter');
    expect([await value('#path'), await current()]).toEqual(['/dashboard', ['home']]);
    await goTo('/elsewhere');
    expect(await current()).toEqual(['home']);
    // No item needs this exact path: `profiles` is marked for a path below its own.
    await goTo('/profiles/7');
    expect(await current()).toEqual(['profiles']);
  });

  it('keeps the query when the current item is clicked, and drops it for another', async () => {
    await goTo('/settings?tab=2');
    await page.click('#settings');
    expect(await value('#path')).toBe('/settings?tab=2');
    await page.click('#profiles');
    expect(await value('#path')).toBe('/profiles');
  });

  it('collapses by its control, and opens under the pointer only for as long as that stays', async () => {
    // A point away from the bar, so that the pointer no longer holds it open.
    const outside = () => page.mouse.move(900, 600);
    const reports = async () => {
      await settle();
      return text('#reports');
    };
    await page.click('#collapse-icon');
    expect(await isThere('#token-2')).toBe(false);
    await outside();
    // `#reports` gathers each reported state: `true` for collapsed, `false` for open. Hovering
    // adds `false` and leaving adds `true`, which gives `true,false,true`.
    expect(await reports()).toBe('true');
    await page.hover('#home');
    expect([await reports(), await isThere('#token-2')]).toEqual(['true,false', true]);
    await outside();
    expect(await reports()).toBe('true,false,true');

    // Collapsed again and the bar's width settled: a pointer that comes over the control opens nothing.
    await page.waitForFunction(() => document.querySelector('.kit-nav')?.clientWidth === 79);
    // Measured only once the bar has its collapsed width, since the control moves along with it.
    const box = (await (await page.$('#collapse-icon'))!.boundingBox())!;
    await page.mouse.move(box.x + 24, box.y + 13);
    expect(await reports()).toBe('true,false,true');
    await page.mouse.down();
    await page.mouse.up();
    await outside();
    // Opened by its control, the bar stays open when the pointer leaves, so no further `true`
    // follows.
    expect(await reports()).toBe('true,false,true,false');
  });
});

it.each(['buttons', 'fields', 'dates', 'display', 'navigation'])(
  'shows where the keyboard is on every control of the group "%s"',
  async (group) => {
    await show(group)();
    // Computed styles are compared right after the focus changes; a running transition would still
    // show the old look.
    await page.addStyleTag({ content: '*, ::before, ::after { transition: none !important; }' });
    const unmarked: string[] = [];
    // The limit ends the walk even if the focus goes round in a circle and never returns to the
    // body.
    for (let count = 0; count < 60; count += 1) {
      await page.keyboard.press('Tab');
      const finding = await page.evaluate(async () => {
        const control = document.activeElement as HTMLElement;
        if (control === document.body) return 'end';
        // The mark may lie on a frame around the control, or beside it on the drawn box of a check box.
        const marks = () =>
          [control, control.parentElement!, control.parentElement!.parentElement!, control.nextElementSibling]
            .map((element) => {
              const style = element && getComputedStyle(element);
              return style && `${style.outline} ${style.boxShadow}`;
            })
            .join();
        const focused = marks();
        control.blur();
        // Gives handlers of the blur a turn to redraw before the look is taken again.
        await new Promise((done) => setTimeout(done));
        const isMarked = marks() !== focused;
        // Puts the focus back, so that the next Tab goes on from this control.
        control.focus();
        return isMarked ? '' : control.outerHTML.slice(0, 120);
      });
      if (finding === 'end') break;
      // Collected instead of failing at once, so that one run names all controls without a mark,
      // each by the start of its markup.
      if (finding) unmarked.push(finding);
    }
    expect(unmarked).toEqual([]);
  },
);

// These cases leave a stored language behind, `de` after the last one. Tests that expect English
// texts therefore have to run before them.
describe('language of the kit', () => {
  const entry = 'kit-language';
  // The expected text comes from the catalogue itself, so a reworded translation does not break
  // the test.
  const rowsPerPage = (code: string): string =>
    JSON.parse(readFileSync(`${kit}locales/${code}.json`, 'utf8')).table.rowsPerPage;

  // `stored` is the language as detected, `texts` the one whose catalogue is used. `sv` is kept as
  // it is while English shows; `zh-HK` also ends at English, because there are only catalogues for
  // `zh-CN` and `zh-TW`, while `de-DE` finds `de`.
  it.each([
    { from: 'the browser', browserLanguage: 'de-DE', stored: 'de-DE', texts: 'de' },
    { from: 'the browser, without texts', browserLanguage: 'sv', stored: 'sv', texts: 'en' },
    {
      from: 'the browser, Chinese of a place without texts',
      browserLanguage: 'zh-HK',
      stored: 'zh-HK',
      texts: 'en',
    },
    { from: 'the browser, Chinese of Taiwan', browserLanguage: 'zh-TW', stored: 'zh-TW', texts: 'zh-TW' },
    {
      from: 'local storage first',
      local: 'fr',
      session: 'es',
      browserLanguage: 'en',
      stored: 'fr',
      texts: 'fr',
    },
    { from: 'session storage', session: 'es', browserLanguage: 'en', stored: 'es', texts: 'es' },
    { from: 'a damaged entry', local: '{"_":', browserLanguage: 'de', stored: 'de', texts: 'de' },
  ])('comes from $from', async ({ local, session, browserLanguage, stored, texts }) => {
    const devTools = await page.createCDPSession();
    // Sets the languages that the page sees as the browser's; the command does not work without a
    // user agent, so it gets one.
    await devTools.send('Emulation.setUserAgentOverride', {
      userAgent: 'test',
      acceptLanguage: browserLanguage,
    });
    await page.evaluate(
      (key, inLocal, inSession) => {
        // Clears all three places, as each case leaves its language in local storage and the
        // cookie. Both rank before session storage and the browser, so a leftover would decide the
        // next case.
        localStorage.clear();
        sessionStorage.clear();
        // biome-ignore lint/suspicious/noDocumentCookie: the page's own cookie is what is tested.
        document.cookie = `${key}=; max-age=0; path=/`;
        if (inLocal) localStorage.setItem(key, inLocal);
        if (inSession) sessionStorage.setItem(key, inSession);
      },
      entry,
      local,
      session,
    );
    // The kit detects its language once, while loading, so the prepared entries take effect only
    // with a new page load.
    await page.goto(`${browser.origin}/?group=table-growing`);
    await page.waitForSelector('.kit-table-page-size');
    expect(await text('.kit-table-page-size > span')).toBe(rowsPerPage(texts));
    // The detected language is written back to local storage and to the cookie, even when it came
    // from session storage or replaced a damaged entry.
    expect(await page.evaluate((key) => localStorage.getItem(key), entry)).toBe(stored);
    expect(await page.evaluate(() => decodeURIComponent(document.cookie))).toContain(`${entry}=${stored}`);
    await devTools.detach();
  });
});
