// What the page stores is kept, however the app ends.
import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { app, button, openTabs, page, startAppAgain } from './signed-in.js';

const threads = () => page.getByRole('complementary', { name: 'Threads' });

async function startChat(words: string): Promise<void> {
  await button('Home').click();
  await button('New thread').first().click();
  const box = page.getByRole('textbox', { name: 'Message', exact: true });
  await box.fill(words);
  await box.press('Enter');
  // The words must show in the thread list before the test goes on, so the kill that follows hits
  // a chat the page already displays.
  await threads().getByText(words).waitFor();
}

const killMain = () => void app.process.kill('SIGKILL');
async function killBrowser(): Promise<void> {
  // A host name may hold hyphens itself, so the last part is taken: "my-pc-4242" gives 4242.
  const holder = await readlink(join(app.dataDir, 'browser/SingletonLock')); // "host-pid"
  process.kill(Number(holder.split('-').at(-1)), 'SIGKILL');
}

test('killing the app right after a change loses no chat and no tab', async () => {
  const chats: string[] = [];
  // For "both", the browser goes first, as its process id is read from a lock in the data folder
  // before the main process is killed.
  const kills = { main: killMain, browser: killBrowser, both: () => killBrowser().then(killMain) };
  const screens = ['Tasks', 'Board', 'Wiki'];
  for (const [i, [name, kill]] of Object.entries(kills).entries()) {
    chats.push(`Before the kill of ${name}`);
    await startChat(chats[i]!);
    await button(screens[i]!).click();
    await page.getByRole('tab', { name: screens[i]!, selected: true }).waitFor();
    await page.evaluate(() => window.qv.info()); // what the page sent before this has arrived too
    await kill();
    await expect.poll(() => app.processes()).toEqual([]);
    await startAppAgain();
    // Rounds build on each other: in the second, Home, Tasks and Board are expected, and both
    // chats, so a later kill must not lose what an earlier one left.
    expect(await openTabs()).toEqual(['Home', ...screens.slice(0, i + 1)]);
    await button('Home').click();
    for (const chat of chats) await threads().getByText(chat).waitFor();
  }
});
