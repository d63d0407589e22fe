// Files and the server's own pages, each in a tab.
import { expect, test } from 'vitest';
import { PREVIEW_MAX_BYTES } from '../src/contract/data.js';
import { until } from '../dev/test-app.js';
import { app, button, desktop, page, startAnew } from './signed-in.js';

/**
 * The active tab is picked by id, so `activeTabId` has to equal the `id` of the single tab. The
 * title is fixed to "Shown", so a file name that a test finds in the page can only have come from
 * `params`.
 */
function openTab(kind: 'preview' | 'web', params: object): Promise<void> {
  const state = { tabs: [{ id: 'shown', kind, title: 'Shown', params }], activeTabId: 'shown' };
  return startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
}

function openAttachment(name: string, content: string): Promise<void> {
  // Overwrites the bytes of a file that task 4 already has, so the world needs at least one.
  // `name` goes only into the tab, and the stored record keeps its own.
  const [file] = desktop.world.files.where(file => file.task_id === 4);
  file!.bytes = Buffer.from(content);
  return openTab('preview', { mode: 'file', name, source: 'qd', filePath: `/scrum/api/tasks/4/files/${file!.id}/download` });
}

/** One red page. */
function pdfOfSize(size: number): string {
  // The stream length has to match its content: "1 0 0 rg 0 0 300 300 re f" has 25 characters. It
  // fills the whole 300 by 300 page with pure red.
  const objects = [
    '%PDF-1.4',
    '1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj',
    '2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj',
    '3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R>> endobj',
    '4 0 obj <</Length 25>> stream\n1 0 0 rg 0 0 300 300 re f\nendstream endobj\n',
  ].join('\n');
  const end = '\ntrailer <</Size 5/Root 1 0 R>>\nstartxref\n0\n%%EOF';
  // The spaces go between the last object and the trailer, which has to stay at the end. All
  // characters are ASCII, so the string length is also the byte count. A `size` below the unpadded
  // length would give a longer file.
  return objects.padEnd(size - end.length) + end;
}

/** Playwright's own screenshots may show a PDF as blank although it is visible. */
async function showsRed(): Promise<boolean> {
  const browser = await page.context().newCDPSession(page);
  const { data: png } = await browser.send('Page.captureScreenshot');
  await browser.detach();
  return page.evaluate(async png => {
    const picture = await createImageBitmap(new Blob([Uint8Array.from(atob(png), c => c.charCodeAt(0))]));
    const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
    canvas.drawImage(picture, 0, 0);
    const { data } = canvas.getImageData(0, 0, picture.width, picture.height);
    // There are four values per pixel, so only every fourth index is a red one: index 8 is the red
    // of the third pixel, 9 its green and 10 its blue. One pure red pixel is enough.
    return data.some((red, at) => at % 4 === 0 && red === 255 && data[at + 1] === 0 && data[at + 2] === 0);
  }, png);
}

test('text is highlighted, and a long one is cut', async () => {
  await openAttachment('cart.ts', '\uFEFFconst total = "<b>\u202e";\n');
  await page.locator('.file-preview-token', { hasText: 'const' }).waitFor();
  expect((await page.getByRole('document', { name: 'cart.ts' }).innerText()).trimEnd()).toBe('const total = "<b><U+202E>";');

  // 70,000 lines of 9 characters make 630,000, which is over the limit of 500,000.
  await openAttachment('build.LOG', 'one line\n'.repeat(70_000));
  await page.getByText('Showing the first 500,000 characters.').waitFor();
  expect((await page.getByRole('document', { name: 'build.LOG' }).textContent())?.length).toBe(500_000);
});

test('a picture is drawn, and a file of an unknown kind is not', async () => {
  await openAttachment('all.zip', 'PK');
  await page.getByText('This kind of file cannot be previewed.').waitFor();
  // Shows that the app itself draws no pure red, so that a later `true` has to come from the file.
  expect(await showsRed()).toBe(false);

  await openAttachment(
    'logo.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"><circle r="40" fill="red"/></svg>',
  );
  await until('the picture', showsRed);
});

test('a PDF of the largest size is drawn', async () => {
  await openAttachment('manual.pdf', pdfOfSize(PREVIEW_MAX_BYTES));
  await until('the red page', showsRed, 120_000);
});

test('a web tab shows pages of the server, signed in, and no pages of other hosts', async () => {
  await openTab('web', { path: '/' });
  const shown = await app.page(desktop.url);
  await button('Reload').click();
  await shown.getByText('Ann Lee').first().waitFor();

  // Begins with a slash like a path, but a URL parser reads two slashes as the start of another
  // host.
  await openTab('web', { path: '//elsewhere.test/' });
  await page.getByText('This page is not on your server.').waitFor();
  expect(await page.locator('qv-view').count()).toBe(0);
});
