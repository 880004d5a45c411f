import type { Page } from 'puppeteer-core';

/** What a person does in a window of the running program. Each step waits until it can be done. */
export class WindowUser {
  constructor(readonly page: Page) {
    page.setDefaultTimeout(60_000);
  }

  press(name: string): Promise<void> {
    return this.page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
  }

  /** Fills the fields with these labels. */
  async type(texts: Record<string, string>): Promise<void> {
    for (const [label, text] of Object.entries(texts)) {
      await this.page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text);
    }
  }

  /** Chooses in a list below its label. */
  async choose(label: string, value: string): Promise<void> {
    await this.page.locator(`.dropdown-select ::-p-text(${label}) + button`).click();
    await this.page.locator(`.dropdown-select-list:not(.ant-dropdown-hidden) ::-p-text(${value})`).click();
  }

  async chooseFile(path: string): Promise<void> {
    const chooser = await this.page.waitForSelector('.hkw-modal input[type=file]');
    await chooser!.uploadFile(path);
  }

  navigate(entry: string): Promise<void> {
    return this.page.locator(`nav ::-p-text(${entry})`).click();
  }

  /** Opens the page of the software key store. */
  async openKeyStore(): Promise<void> {
    await this.navigate('Dashboard');
    await this.page.locator('main .kit-card ::-p-text(Halvern Vaultline)').click();
  }

  /** Chooses in the menu behind a button; the path leads through the menus inside it. */
  async openMenu(button: string, ...path: string[]): Promise<void> {
    await this.press(button);
    const find = (entry: string) => this.page.locator(`.ant-dropdown-menu ::-p-text(${entry})`);
    for (const entry of path.slice(0, -1)) await find(entry).hover();
    await find(path.at(-1)!).click();
  }

  quickAction(...path: string[]): Promise<void> {
    return this.openMenu('Quick actions', ...path);
  }

  /** Chooses in the menu of the table's row that has this text. */
  async rowAction(text: string, entry: string): Promise<void> {
    const row = `//*[contains(@class, "tableRow")][contains(., "${text}")]`;
    await this.page.locator(`::-p-xpath(${row})`).hover();
    await this.page.locator(`::-p-xpath(${row}//*[@aria-haspopup="menu"])`).click();
    await this.page.locator(`.kit-menu ::-p-text(${entry})`).click();
  }

  /** Reads the message on the screen and takes it away, so that the next one shows. */
  async readMessage(text: string): Promise<void> {
    await this.page.locator(`.toast ::-p-text(${text})`).wait();
    await this.page.locator('.toast button').click();
  }

  async sees(text: string): Promise<void> {
    await this.page.waitForFunction((wanted) => document.body.textContent.includes(wanted), {}, text);
  }
}
