import { chmodSync, readFileSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { dateLocaleOf, linux } from './desktop-linux.js';

afterEach(() => vi.unstubAllEnvs());

test('the desktop entry names the present program, and is written only if something has changed', async () => {
  const folder = writeFiles(newFolder(), { 'icon.png': 'a picture', 'xdg-mime': '#!/bin/sh\n' });
  chmodSync(join(folder, 'xdg-mime'), 0o755); // or the user's own links would change
  vi.stubEnv('PATH', folder);
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'share'));
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const files = ['icons/quorvel.png', 'applications/quorvel.desktop'].map(name => join(folder, 'share', name));
  const start = async (program: string) => {
    await linux.registerScheme('quorvel', [program], join(folder, 'icon.png'));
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
  expect(await start('/home/$1\\q.run')).toEqual([false, true]);
  expect(readFileSync(files[1]!, 'utf8')).toContain(String.raw`Exec="/home/\\$1\\\\q.run" %U`);

  writeFiles(folder, { 'other/icons': 'no folder' });
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'other'));
  await linux.registerScheme('quorvel', ['/q.run'], join(folder, 'icon.png'));
  const entry = readFileSync(join(folder, 'other/applications/quorvel.desktop'), 'utf8');
  expect(entry, 'links work without a copy of the icon').toContain(`\nIcon=${folder}/icon.png\n`);
});

test('links that cannot be registered only cause a warning, which says why', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const folder = writeFiles(newFolder(), { 'icon.png': '' });
  vi.stubEnv('PATH', folder);
  for (const [dataHome, reason] of [
    [join(folder, 'icon.png/share'), /ENOTDIR/],
    [folder, /"xdg-mime" was not found/],
  ] as const) {
    vi.stubEnv('XDG_DATA_HOME', dataHome);
    await linux.registerScheme('quorvel', ['/q.run'], join(folder, 'icon.png'));
    const [what, why] = warn.mock.lastCall!;
    expect([what, why]).toEqual(['[linux] could not register the AppImage desktop entry', expect.stringMatching(reason)]);
  }
});

test.each([
  ['ubuntu:GNOME', {}, 56],
  ['XFCE', {}, 120],
  ['', {}, 120],
  ['XFCE', { 'gtk-query-settings': `#!/bin/sh\necho 'gtk-decoration-layout: "menu:minimize,close"'\n` }, 88],
])('on the desktop "%s" with %j, the window buttons have their room', async (desktop, programs, right) => {
  const gsettings = `#!/bin/sh\necho "'appmenu:close'"\n`;
  const folder = writeFiles(newFolder(), { gsettings, ...programs });
  for (const name of ['gsettings', ...Object.keys(programs)]) chmodSync(join(folder, name), 0o755);
  vi.stubEnv('PATH', folder);
  vi.stubEnv('XDG_CURRENT_DESKTOP', desktop);
  expect(await linux.windowButtons()).toEqual({ left: 0, right });
});

test.each([
  [{ LC_ALL: 'de_DE.UTF-8', LC_TIME: 'fr_FR', LANG: 'en_US' }, 'de_DE'],
  [{ LC_ALL: '', LC_TIME: 'de_DE@euro', LANG: 'en_US.UTF-8' }, 'de_DE'],
  [{ LANG: 'en_GB.UTF-8' }, 'en_GB'],
  [{ LC_ALL: 'C.UTF-8', LANG: 'de_DE.UTF-8' }, 'en_US'],
  [{ LANG: 'POSIX' }, 'en_US'],
  [{}, 'en_US'],
])('with %j dates are written as in %s', (env, locale) => expect(dateLocaleOf(env)).toBe(locale));
