/*
 * Shows changed files as a list of diff cards that can only be opened and closed. The diff text is
 * parsed once per text, each file is matched to its section by path, and the result is turned into
 * the record that a card expects.
 */
import { useCallback, useMemo, useState } from 'react';
import type { ChangedFile } from '#contract/taskgit.js';
import { DiffFileCard } from './DiffFileCard.js';
import { parseDiffByPath, type ParsedFile } from './parse-diff.js';

export interface ChangedFilesDiffProps {
  files: readonly { path: string; status: string }[];
  /** Unified diff text. It may lack the sections of some files. */
  diff: string;
}

/**
 * The counts come from the parsed lines. A file without a section gets +0 -0 and `cut`, so its
 * card says that the change set was truncated.
 */
function changedFile(path: string, status: string, parsed: ParsedFile | undefined): ChangedFile {
  const lines = parsed?.hunks.flatMap(hunk => hunk.changes) ?? [];
  const count = (type: string) => lines.filter(line => line.type === type).length;
  const binary = parsed?.binary ?? false;
  const counts = { additions: count('insert'), deletions: count('delete') };
  return { path, oldPath: null, status, ...counts, binary, omitted: binary, cut: !parsed, untracked: false };
}

/** Changed files with their diffs, without any actions. In a flex column, it shrinks to fit and scrolls. */
export function ChangedFilesDiff({ files, diff }: ChangedFilesDiffProps) {
  const parsed = useMemo(() => parseDiffByPath(diff), [diff]);
  const cards = useMemo(() => files.map(({ path, status }) => changedFile(path, status, parsed.get(path))), [files, parsed]);
  // Holds just the files that were toggled; a path that is missing here counts as open.
  const [expanded, setExpanded] = useState<ReadonlyMap<string, boolean>>(new Map());
  // Copies the map because React ignores an update to the same object. The callback itself never
  // changes, so memoised cards are not redrawn for it.
  const toggle = useCallback((path: string, open: boolean) => setExpanded(old => new Map(old).set(path, open)), []);
  return (
    <div className="min-h-0 space-y-2 overflow-y-auto will-change-scroll">
      {cards.map(file => (
        <DiffFileCard
          key={file.path}
          file={file}
          parsed={parsed.get(file.path)}
          expanded={expanded.get(file.path) ?? true}
          viewType="unified"
          onToggle={toggle}
        />
      ))}
    </div>
  );
}
