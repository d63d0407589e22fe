import { expect, test } from 'vitest';
import { createSessionController } from './session-controller.js';

test('a user who cancels the new sign-in is asked again after a minute, and then every ten minutes', async () => {
  let [now, asked, mayEnd] = [0, 0, false];
  const done = async () => {};
  const session = createSessionController({
    settings: { get: () => true, set() {} },
    auth: { isPending: () => false, cancel() {} },
    windows: { openSignInWindow: async () => ({ push: done }), closeSignInWindow: done, closeMainWindow: done },
    workbench: { openWorkbench: done, getWorkbench: () => ({}), closeWorkbench: done },
    stopTracking() {},
    isAsking: () => false,
    async maySignInAgain() {
      asked++;
      return mayEnd;
    },
    serverOrigin: () => 'https://a.example',
    now: () => now,
  } as unknown as Parameters<typeof createSessionController>[0]);
  /** Makes a request with an expired session after each of these pauses in seconds. Returns how often the user was asked by then. */
  async function askedAfter(...pauses: number[]): Promise<number[]> {
    const counts = [];
    for (const seconds of pauses) {
      now += seconds * 1000;
      await session.handleSessionExpired();
      counts.push(asked);
    }
    return counts;
  }

  await session.showMain();
  expect(await askedAfter(0, 59, 1, 599, 1, 600)).toEqual([1, 1, 2, 2, 3, 4]);

  // The user signs in again twice. The second time there is no work to lose.
  mayEnd = true;
  for (const pause of [600, 0]) {
    await askedAfter(pause);
    await session.showMain();
  }
  [asked, mayEnd] = [0, false];
  expect(await askedAfter(0, 60, 60)).toEqual([1, 2, 2]);
});
