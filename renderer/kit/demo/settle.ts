import type { Page } from 'puppeteer-core';

/** Longer than the short delays with which pop-ups open and take the focus, and until React has drawn them. */
export const settle = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    await new Promise((done) => setTimeout(done, 50));
    for (let round = 0; round < 2; round++) {
      await new Promise(requestAnimationFrame);
      // React waits for a message like this one before it draws.
      const { port1, port2 } = new MessageChannel();
      await new Promise((done) => {
        port1.onmessage = done;
        port2.postMessage(0);
      });
    }
  });
