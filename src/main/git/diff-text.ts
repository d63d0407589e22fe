// Settings for all diff texts that go to the page.

export const MAX_DIFF_BYTES = 2 * 1024 * 1024;

/** The command, with options that make its output independent of the user's configuration. */
export const DIFF_COMMAND = [
  ...['-c', 'core.quotepath=off', 'diff'],
  ...['--no-color', '--no-ext-diff', '--no-textconv', '--submodule=short'],
  ...['--unified=3', '--src-prefix=a/', '--dst-prefix=b/'],
];

/** Removes the incomplete section of the last file from a text that was cut off. Empty if there is no other section. */
export const wholeFilesOf = (text: string): string => text.slice(0, text.lastIndexOf('\ndiff --git ') + 1);
