import type { Page } from 'playwright-core';

/** From the key press to the picture that shows the element with that text, in milliseconds. */
export async function timeOfKey(page: Page, key: string, selector: string, text: string): Promise<number> {
  const watch = await page.evaluateHandle(
    ([what, start]) => {
      const done = new Promise<number>(resolve => {
        const onKey = ({ timeStamp }: KeyboardEvent) => {
          const look = () => {
            const found = document.querySelector(what);
            const there = (found instanceof HTMLInputElement ? found.value : found?.textContent)?.startsWith(start);
            // The frame after it begins once this one has been drawn.
            requestAnimationFrame(there ? () => resolve(performance.now() - timeStamp) : look);
          };
          requestAnimationFrame(look);
        };
        window.addEventListener('keydown', onKey, { capture: true, once: true });
      });
      return { done };
    },
    [selector, text] as const,
  );

  await page.keyboard.press(key);
  return watch.evaluate(({ done }) => done);
}
