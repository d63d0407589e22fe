// What every diff text that goes to the page has in common.

export const MAX_DIFF_BYTES = 2 * 1024 * 1024;

/** The command with all that keeps its text independent of the user's configuration. */
export const DIFF_COMMAND = [
  ...['-c', 'core.quotepath=off', 'diff'],
  ...['--no-color', '--no-ext-diff', '--no-textconv', '--submodule=short'],
  ...['--unified=3', '--src-prefix=a/', '--dst-prefix=b/'],
];

/** A text that was cut off, without its last file's section. Empty when that is the only one. */
export const wholeFilesOf = (text: string): string => text.slice(0, text.lastIndexOf('\ndiff --git ') + 1);
