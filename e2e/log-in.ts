import type { StandIn } from '../dev/server/stand-in.js';
import { until, type TestApp } from '../dev/test-app.js';

/** Signs in on the server's own login page, in a window of the app. The right field has the focus at once. */
export async function logIn(app: TestApp, server: StandIn, email: string): Promise<void> {
  const page = await app.page(`${server.url}/login`);
  await until('the focus', () => page.evaluate(() => document.hasFocus() && document.activeElement?.matches('[name=password]')));
  await page.locator('[name=email]').fill(email);
  await page.locator('[name=password]').focus();
  await app.xdotool('type', 'any');
  await app.xdotool('key', 'Return');
}
