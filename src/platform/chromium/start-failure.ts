// Explains to the user why there is no browser to draw the windows.
import { constants } from 'node:os';
import { diskFull } from './profile.js';

const INSTALL = 'Install a current Chromium, Google Chrome or Microsoft Edge and start again.';

/** Shown when the first page finds that this browser cannot embed web pages, which cannot be found out earlier. */
export const CANNOT_EMBED = `This browser cannot show web pages within the app. ${INSTALL}`;

export const openElsewhere = (computer: string) =>
  `Quorvel is open on ${computer}, which shares this home folder. Quit it there first, or both would overwrite each other's data. Open it here only if it no longer runs there.`;

export const BROWSER_DIED =
  'Quorvel has stopped, because the browser that draws its windows has ended unexpectedly. Its terminals, agents and chats have ended too.';

const MANAGED = 'On a managed computer, ask its administrator, or set QV_BROWSER to the path of another browser.';

/** Shown when the browser runs but opens no window. */
export const NO_WINDOW = `The browser opens no window for Quorvel. Its policy IncognitoModeAvailability may forbid it. ${MANAGED}`;

/** The browser's messages for what an administrator's policy forbids, and our explanation of each. */
const FORBIDDEN: [words: string, meaning: string][] = [
  ['remote debugging is disallowed by the system admin', 'Its policy RemoteDebuggingAllowed forbids it.'],
  [
    'Developer Mode is not enabled or blocked by policy',
    `It is too old, or its policy DeveloperToolsAvailability forbids it. ${INSTALL}`,
  ],
  ['Error during URL loading', 'Its policy URLBlocklist forbids it.'],
];

const { ENOSPC, EDQUOT } = constants.errno;

/** When the browser has ended, its helper processes complain too. It complains of missing buses, and repeats that it has failed. */
const NEVER_THE_REASON = /:(content\/zygote|dbus|ui\/aura)\//;

/** Returns the line in which the browser says why it ends, without the prefix of process, time and source file. */
function lastError(said: string): string {
  const lines = said.split('\n').filter(line => line.trim() && !NEVER_THE_REASON.test(line));
  const line = lines.findLast(one => one.includes(':FATAL:')) ?? lines.findLast(one => one.includes(':ERROR:')) ?? lines.at(-1);
  return (line ?? '').replace(/^\[.*?\] /, '').trim();
}

/** `reason` is what this process has noticed; `said` is the browser's error output. */
export function whyNotStarted(failed: {
  program: string;
  profile: string;
  reason: string;
  ended: boolean;
  said: string;
}): string {
  const { program, profile, reason } = failed;
  // The browser first locks its profile. If it cannot write there, it goes on to complain of several instances, which misleads.
  const [, why, code] = /Failed to create .*SingletonLock: (.*) \((\d+)\)/.exec(failed.said) ?? [];
  if ([ENOSPC, EDQUOT].includes(Number(code))) return diskFull(profile);
  if (why)
    return `Quorvel cannot be shown by ${program}, which cannot write to ${profile} (${why}). Start Quorvel with --user-data-dir=FOLDER and a folder where it may write, or set QV_BROWSER to the path of another browser.`;
  const forbidden = FORBIDDEN.find(([words]) => `${reason}\n${failed.said}`.includes(words));
  if (forbidden) return `Quorvel cannot be shown by ${program}. ${forbidden[1]} ${MANAGED}`;
  const said = failed.ended ? lastError(failed.said) : '';
  return `Quorvel cannot be shown by ${program} (${reason}). ${said ? `It said: "${said}"` : INSTALL}`;
}
