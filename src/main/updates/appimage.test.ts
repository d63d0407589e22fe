/*
 * Runs integrateAppImage on real files in a new folder for each test. The first test repeats the
 * call and looks at which of the two files, icon and desktop entry, it writes again. The second
 * makes the folders impossible to create and expects a warning in place of a failure.
 */
import { readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { integrateAppImage } from './appimage.js';

let folder: string;
beforeEach(() => {
  folder = newFolder();
  vi.stubEnv('PATH', folder); // without xdg-mime, so that the user's own links do not change
});
afterEach(() => vi.unstubAllEnvs());

test('the desktop entry names the present file, and is written only if something has changed', async () => {
  const [icon, dataHome] = [join(folder, 'icon.png'), join(folder, 'share')];
  writeFileSync(icon, 'a picture');
  const files = ['icons/quorvel.png', 'applications/quorvel.desktop'].map(name => join(dataHome, name));
  const start = async (appImage: string) => {
    await integrateAppImage({ appImage, icon, dataHome });
    // Each run ends by setting both files to second 1, which is 1000 ms. At the next run, any
    // other time means that the file was written again.
    const changed = files.map(file => statSync(file).mtimeMs !== 1000);
    for (const file of files) utimesSync(file, 1, 1);
    return changed;
  };
  expect(await start('/opt/q.run')).toEqual([true, true]);
  expect(readFileSync(files[0]!, 'utf8')).toBe('a picture');
  expect(readFileSync(files[1]!, 'utf8')).toBe(
    `[Desktop Entry]
Type=Application
Name=Quorvel
Comment=Quorvel project management
Exec=/opt/q.run %U
Icon=${files[0]}
Terminal=false
Categories=Office;
MimeType=x-scheme-handler/quorvel;
StartupWMClass=quorvel
`,
  );
  expect(await start('/opt/q.run')).toEqual([false, false]);
  // Only the Exec line depends on the path of the AppImage, so the icon is left alone.
  expect(await start('/home/q.run')).toEqual([false, true]);
});

test('a folder that cannot be written only causes a warning', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const icon = join(folder, 'icon.png');
  writeFileSync(icon, '');
  // The data home lies below a regular file, so its folders cannot be made. The call has to
  // resolve all the same.
  await integrateAppImage({ appImage: '/q.run', icon, dataHome: join(icon, 'share') });
  expect(warn.mock.calls[0]?.[0]).toBe('[linux] could not register the AppImage desktop entry');
});
