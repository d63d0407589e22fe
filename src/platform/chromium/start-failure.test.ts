import { expect, test } from 'vitest';
import { lockInstance } from './instance.js';
import { whyNotStarted } from './start-failure.js';

const lock = (
  why: string,
) => `[1:1:0101/1.1:ERROR:chrome/browser/process_singleton_posix.cc:349] Failed to create /p/SingletonLock: ${why}
[1:1:0101/1.1:ERROR:chrome/app/chrome_main_delegate.cc:624] Failed to create a ProcessSingleton for your profile directory.
[2:2:0101/1.1:ERROR:content/zygote/zygote_linux.cc:662] write: Broken pipe (32)\n`;

test.each([
  ['a full disk', lock('No space left on device (28)'), /^The disk that holds \/p is full\. Free /],
  [
    'a forbidden folder',
    lock('Permission denied (13)'),
    /cannot write to \/p \(Permission denied\)\. Start Quorvel with --user-data-dir/,
  ],
  ['a sandbox', '[1:1:0101/1.1:FATAL:a.cc:1] No usable sandbox!\n#0 0x55 base::debug', /It said: "No usable sandbox!"$/],
  [
    'a wrong display',
    `[1:1:0101/1.1:ERROR:ui/ozone/platform/x11/ozone_platform_x11.cc:257] Missing X server or $DISPLAY
[1:1:0101/1.1:ERROR:ui/aura/env.cc:253] The platform failed to initialize.  Exiting.
[1:2:0101/1.1:ERROR:dbus/bus.cc:405] Failed to connect to the bus: Could not parse server address\n`,
    /It said: "Missing X server or \$DISPLAY"$/,
  ],
  [
    'a policy',
    'DevTools remote debugging is disallowed by the system admin.\n',
    /Its policy RemoteDebuggingAllowed forbids it\./,
  ],
  ['nothing', '', /\(it ended at once\)\. Install a current Chromium/],
])('a browser that ends for %s', (_, said, sentence) => {
  expect(whyNotStarted({ program: '/b', profile: '/p', reason: 'it ended at once', ended: true, said })).toMatch(sentence);
});

test('the error names the data folder if it cannot be created', async () => {
  const folder = `${import.meta.filename}/data`;
  const mayStart = () => Promise.resolve(true);
  await expect(lockInstance(folder, [], () => true, mayStart)).rejects.toThrow(`Quorvel cannot write to ${folder}.`);
});
