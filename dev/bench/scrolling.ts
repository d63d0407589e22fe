import type { Locator } from 'playwright-core';

/** Pixels a second, a wheel turned fast: about a hundred new rows. */
const SPEED = 3000;
const SECONDS = 3;

/** Frames a second. The page can draw a frame only when the last one is on its way to the screen, so every counted frame is seen. */
export async function scrollingRate(area: Locator): Promise<number> {
  const page = area.page();
  await area.evaluate(element => element.scrollTo({ top: 0 }));
  await page.waitForTimeout(300);
  const { x, y, width, height } = (await area.boundingBox())!;
  const counter = await page.evaluateHandle(() => {
    const from = performance.now();
    const count = { frames: 0, stop: () => (count.frames / (performance.now() - from)) * 1000 };
    const next = () => {
      count.frames++;
      requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
    return count;
  });
  const session = await page.context().newCDPSession(page);
  await session.send('Input.synthesizeScrollGesture', {
    x: x + width / 2,
    y: y + height / 2,
    yDistance: -SPEED * SECONDS,
    speed: SPEED,
    gestureSourceType: 'mouse',
    preventFling: true,
  });
  const rate = await counter.evaluate(count => count.stop());
  await session.detach();
  return rate;
}
