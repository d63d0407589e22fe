// Why there is no browser to draw the windows, in words for the user.
import { constants } from 'node:os';
import { diskFull } from './profile.js';

const INSTALL = 'Install a current Chromium, Google Chrome or Microsoft Edge and start again.';

/** Said when the first page finds that this browser cannot embed others, which cannot be known earlier. */
export const CANNOT_EMBED = `This browser cannot show web pages within the app. ${INSTALL}`;

export const BROWSER_DIED =
  'Quorvel has stopped, because the browser that draws its windows has ended unexpectedly. Its terminals, agents and chats have ended too.';

const { ENOSPC, EDQUOT } = constants.errno;

/** The line in which the browser says why it ends, without its prefix of process, time and source file. */
function lastError(said: string): string {
  // The helpers that start its processes complain when it has gone.
  const lines = said.split('\n').filter(line => line.trim() && !line.includes(':content/zygote/'));
  const line = lines.findLast(one => one.includes(':FATAL:')) ?? lines.findLast(one => one.includes(':ERROR:')) ?? lines.at(-1);
  return (line ?? '').replace(/^\[.*?\] /, '').trim();
}

/** `reason` is what we have seen of it ourselves; `said` is its error output. */
export function whyNotStarted(failed: {
  program: string;
  profile: string;
  reason: string;
  ended: boolean;
  said: string;
}): string {
  const { program, profile, reason } = failed;
  // The browser locks its profile first, and goes on to speak of several instances when it cannot write there at all.
  const [, why, code] = /Failed to create .*SingletonLock: (.*) \((\d+)\)/.exec(failed.said) ?? [];
  if ([ENOSPC, EDQUOT].includes(Number(code))) return diskFull(profile);
  if (why)
    return `Quorvel cannot be shown by ${program}, which cannot write to ${profile} (${why}). Install another browser, or start Quorvel with --user-data-dir=FOLDER and a folder where this one may write.`;
  const said = failed.ended ? lastError(failed.said) : '';
  return `Quorvel cannot be shown by ${program} (${reason}). ${said ? `It said: "${said}"` : INSTALL}`;
}
