// Shows untracked files as new ones in a diff, without adding them to the index.
import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChangedFile } from '../../../contract/taskgit.js';
import { gitOutput, splitAtZeros } from '../run.js';
import { STATUS_UNTRACKED } from '../status.js';

const MAX_UNTRACKED_FILES = 200;
/**
 * Larger files are listed, but not read.
 */
const MAX_UNTRACKED_BYTES = 256 * 1024;
/**
 * A zero byte within this many bytes from the start makes a file count as binary.
 */
const BINARY_SNIFF_BYTES = 8000;

export interface Changes {
  files: ChangedFile[];
  diff: string;
  truncated: boolean;
}

const ESCAPES: Record<string, string> = { '"': '"', '\\': '\\', '\t': 't', '\n': 'n', '\r': 'r' };

/** Writes a path as git does: in double quotes with C escapes, if necessary. */
function quoted(path: string): string {
  // oxlint-disable-next-line no-control-regex
  const escaped = path.replace(/[\x00-\x1f\x7f"\\]/g, c => `\\${ESCAPES[c] ?? c.charCodeAt(0).toString(8).padStart(3, '0')}`);
  // A quote, a backslash or a control character brings the quotes: the character with code 1
  // becomes \001.
  return escaped === path ? path : `"${escaped}"`;
}

function newFileDiff(path: string, content: string): { text: string; additions: number } {
  // The prefix is added before quoting, so it ends up inside the quotes.
  const [before, after] = [quoted(`a/${path}`), quoted(`b/${path}`)];
  const header = `diff --git ${before} ${after}\nnew file mode 100644\n--- /dev/null\n+++ ${after}\n`;
  // An empty file has no lines, so its section ends without a hunk.
  if (!content) return { text: header, additions: 0 };
  // One final line break is removed, or it would count as another line: "a\nb\n" gives two lines
  // and the header "@@ -0,0 +1,2 @@".
  const lines = content.replace(/\n$/, '').split('\n');
  const ending = content.endsWith('\n') ? '' : '\\ No newline at end of file\n';
  return { text: `${header}@@ -0,0 +1,${lines.length} @@\n+${lines.join('\n+')}\n${ending}`, additions: lines.length };
}

/**
 * Ignored files are left out. With -z, git does not quote unusual names, so the paths can be used
 * on disk as they are.
 */
export async function untrackedPaths(checkout: string): Promise<string[]> {
  return splitAtZeros(await gitOutput(checkout, ['ls-files', '--others', '--exclude-standard', '-z']));
}

/** `budget` is the maximum number of characters for the diff text. */
export async function untrackedChanges(checkout: string, paths: string[], budget: number): Promise<Changes> {
  const changes: Changes = { files: [], diff: '', truncated: paths.length > MAX_UNTRACKED_FILES };
  // The files are read in parallel, but Promise.all keeps their order, so which ones fit the
  // budget does not depend on timing.
  const found = await Promise.all(
    paths.slice(0, MAX_UNTRACKED_FILES).map(async path => {
      // lstat does not follow links, so a link is skipped like a folder or a file that has just
      // vanished.
      const stats = await lstat(join(checkout, path)).catch(() => null);
      if (!stats?.isFile()) return [];
      return [{ path, bytes: stats.size > MAX_UNTRACKED_BYTES ? null : await readFile(join(checkout, path)) }];
    }),
  );
  for (const { path, bytes } of found.flat()) {
    const binary = bytes?.subarray(0, BINARY_SNIFF_BYTES).includes(0) ?? false;
    const section = bytes && !binary ? newFileDiff(path, bytes.toString()) : null;
    // A section is added whole or not at all, and later ones are still tried: with a budget of
    // 100, sections of 60, 50 and 30 characters leave the first and the third.
    const fits = section !== null && changes.diff.length + section.text.length <= budget;
    if (fits) changes.diff += section.text;
    else if (section) changes.truncated = true;
    // A file without a section in the text still appears in the list, as omitted and with no
    // additions.
    changes.files.push({
      path,
      oldPath: null,
      status: STATUS_UNTRACKED,
      additions: fits ? section.additions : 0,
      deletions: 0,
      binary,
      omitted: !fits,
      cut: false,
      untracked: true,
    });
  }
  return changes;
}
