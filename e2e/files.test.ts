// Files between a server and the user, through the running app.
import { readFile, writeFile } from 'node:fs/promises';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { titleOf, until } from '../dev/test-app.js';
import { app, desktop, page } from './signed-in.js';

const FILE = '/scrum/api/tasks/4/files/1/download';
let storage: Server;
/**
 * Unset until the storage gets its first request. The test then decides when the download goes on.
 */
let answering: ServerResponse | undefined;

beforeAll(async () => {
  storage = createServer((_, response) => {
    // Announces 8 bytes and sends 4, so a download stays at half until the test sends the rest.
    response.writeHead(200, { 'content-length': 8, 'content-disposition': 'attachment; filename="plan.txt"' }).write('half');
    answering = response;
  });
  await new Promise<void>(done => storage.listen(0, '127.0.0.1', done));
});
afterAll(() => void storage?.close());

/** Runs in the workbench page, which can only reach the server through the app. */
async function ask<A extends unknown[], T>(f: (qv: Qv, ...args: A) => T, ...args: A): Promise<Awaited<T>> {
  // The function travels as source text, so it cannot use variables around it. Whatever it needs
  // has to come through `args` and survive JSON.
  return page.evaluate<Awaited<T>>(`(${f.toString()})(qv, ...${JSON.stringify(args)})`);
}

test('a photo shows in the page', async () => {
  const width = await page.evaluate(async () => {
    const image = new Image();
    image.src = '/photo?file=ann-lee.png';
    await image.decode();
    return image.naturalWidth;
  });
  expect(width).toBeGreaterThan(0);
});

test('the largest file that can be previewed reaches the page completely', async () => {
  const size = 20 * 1024 * 1024;
  desktop.grow('file', size);
  // The grown file is recognised by its length alone.
  const { id } = desktop.world.files.where(file => file.bytes.length === size)[0]!;
  const seen = await ask(async (qv, path) => {
    const preview = await qv.previewTaskFile(path, 'qd');
    // `atob` gives one character per byte, so this compares the announced size with the bytes that
    // arrived, and only two numbers have to leave the page.
    return [preview.size, atob(preview.base64).length];
  }, `/scrum/api/tasks/4/files/${id}/download`);
  expect(seen).toEqual([size, size]);
});

test('a download asks where to save, shows its progress and saves the complete file', async () => {
  desktop.fail({ path: FILE }, { redirect: `http://127.0.0.1:${(storage.address() as AddressInfo).port}/` });
  const target = join(app.folder, 'saved.txt');
  await app.answer('zenity', target);
  // Not awaited here, because the download cannot finish before the storage sends its second half
  // below.
  const saved = ask((qv, path) => qv.downloadTaskFile(path, 'qd'), FILE);
  await until('the progress', async () => (await titleOf(page)).includes('50'));
  // The title showed 4 of 8 bytes, so a request has arrived and `answering` is set.
  answering!.end('more');
  await saved;
  expect(await readFile(target, 'utf8')).toBe('halfmore');
  expect(await app.asked('zenity')).toContain('plan.txt');
  await expect.poll(() => titleOf(page)).not.toContain('50');
});

test('when the session has ended, no file is overwritten, and the app asks to sign in', async () => {
  const target = join(app.folder, 'kept.txt');
  await writeFile(target, 'mine');
  await app.answer('zenity', target);
  desktop.fail({ path: FILE }, 'login');
  void ask((qv, path) => qv.downloadTaskFile(path, 'qd'), FILE).catch(() => {}); // the page is closed meanwhile
  // The file is read only after the sign-in page is there. Read at once, it would still say "mine"
  // even if the app were about to overwrite it.
  await app.page('/signin.html');
  expect(await readFile(target, 'utf8')).toBe('mine');
});
