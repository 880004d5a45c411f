import type { CDPSession, KeyInput, Page, Protocol } from 'puppeteer-core';
import { expect, vi } from 'vitest';

type Node = Protocol.Accessibility.AXNode;

/** Chromium on a Mac leaves out of the tree what lies outside an open dialog. This does the same elsewhere. */
export const AS_ON_A_MAC = '--blink-settings=ariaModalPrunesAXTree=true';

const LIMIT_MS = 40_000;
const LIVE_ROLES = ['status', 'alert'];

/**
 * What somebody hears who works with a screen reader: the control that has the keyboard, what changes in a region that
 * was there at the look before, and alerts also when they come with it. All of it comes from the browser's own tree.
 */
export class ScreenReader {
  private regions = new Map<number, string>();
  private heard: string[] = [];

  private constructor(
    private readonly page: Page,
    private readonly client: CDPSession,
  ) {}

  static async start(page: Page): Promise<ScreenReader> {
    const reader = new ScreenReader(page, await page.createCDPSession());
    await reader.look();
    return reader;
  }

  /** Waits until this was said. Gives all that was said since somebody waited for the last text. */
  async hears(text: string): Promise<string[]> {
    await this.until(() => expect(this.heard).toContainEqual(expect.stringContaining(text)));
    return this.heard.splice(0);
  }

  /** Presses the key until the keyboard is at a control that reads so: its name, its role and what describes it. */
  async goTo(control: string, key: KeyInput = 'Tab', limitMs = LIMIT_MS): Promise<void> {
    const passed: string[] = [];
    await this.until(async (nodes) => {
      const line = readFocused(nodes);
      if (line.includes(control)) return;
      passed.push(line);
      await this.page.keyboard.press(key);
      throw new Error(`No "${control}" among ${passed.slice(-40).join('; ')}`);
    }, limitMs);
  }

  /** Waits until there is something of this role and name. */
  async finds(role: string, name: string): Promise<void> {
    await this.until((nodes) =>
      expect(nodes.map((node) => `${node.role?.value} ${node.name?.value}`)).toContain(`${role} ${name}`),
    );
  }

  private until(check: (nodes: Node[]) => void | Promise<void>, timeout = LIMIT_MS): Promise<void> {
    return vi.waitFor(async () => check(await this.look()), { timeout, interval: 50 });
  }

  private async look(): Promise<Node[]> {
    const { nodes } = await this.client.send('Accessibility.getFullAXTree');
    const seen = nodes.filter(({ ignored }) => !ignored);
    const known = this.regions;
    this.regions = new Map();
    for (const region of seen.filter(({ role }) => LIVE_ROLES.includes(role?.value))) {
      const id = region.backendDOMNodeId!;
      const texts = textsIn(region, nodes);
      const text = texts.map(({ name }) => name?.value).join('');
      // The same words once more are news too, in new nodes.
      const state = texts.map(({ backendDOMNodeId }) => backendDOMNodeId).join() + text;
      this.regions.set(id, state);
      const isKnown = known.has(id) || region.role?.value === 'alert';
      if (text && isKnown && known.get(id) !== state) this.heard.push(text);
    }
    return seen;
  }
}

function readFocused(nodes: Node[]): string {
  const focused = nodes.filter(({ properties }) => propertyOf(properties, 'focused') === true).at(-1);
  return [focused?.name, focused?.role, focused?.description].map((part) => part?.value ?? '').join(', ');
}

const propertyOf = (properties: Protocol.Accessibility.AXProperty[] = [], wanted: string) =>
  properties.find(({ name }) => name === wanted)?.value.value;

/** Without those that an element keeps back until it is no longer busy. */
function textsIn(node: Node, nodes: Node[]): Node[] {
  if (propertyOf(node.properties, 'busy') === true) return [];
  if (node.role?.value === 'StaticText') return [node];
  const children = nodes.filter(({ nodeId }) => node.childIds?.includes(nodeId));
  return children.flatMap((child) => textsIn(child, nodes));
}
