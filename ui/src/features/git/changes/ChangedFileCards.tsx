/*
 * Draws the totals of one diff answer and a card per file. Whether a card is open comes from the
 * user's own choice, if there is one, and otherwise from shouldExpandDiffFile. Those choices are
 * held together with the answer they were made for, so a new answer drops them. Parsed diffs and
 * note widgets are looked up by file path, and clicks go back to the parent through callbacks.
 */
import { useCallback, useState } from 'react';
import { TriangleAlert } from 'lucide-react';
import type { ViewType } from 'react-diff-view';
import { counted } from '#contract/counted.js';
import type { TaskDiffResult } from '#contract/taskgit.js';
import { Button } from '../../../kit/button.js';
import { Callout } from '../../../kit/callout.js';
import { shouldExpandDiffFile } from '../diff/changed-files.js';
import { DiffFileCard, LineCounts } from '../diff/DiffFileCard.js';
import type { ParsedFile } from '../diff/parse-diff.js';
import type { useLineNotes } from './use-line-notes.js';

interface ChangedFileCardsProps {
  /**
   * Compared by identity: a new object with equal content still resets the opened and closed
   * cards.
   */
  answer: TaskDiffResult;
  /**
   * A file may have no entry here; its card then gets undefined as its parsed diff.
   */
  parsed: ReadonlyMap<string, ParsedFile>;
  layout: ViewType;
  lineNotes: ReturnType<typeof useLineNotes>;
  hasNotes: boolean;
  onPreview: (path: string) => void;
}

/** The totals of all changes, and a card for each changed file. */
export function ChangedFileCards({ answer, parsed, layout, lineNotes, hasNotes, onPreview }: ChangedFileCardsProps) {
  const { files, base, truncated } = answer;
  // What the user has opened or closed stays so until the next answer.
  const [chosen, setChosen] = useState({ answer, expanded: new Map<string, boolean>() });
  // Setting state during rendering makes React render again at once, before the cards are drawn
  // with old choices. The condition is needed to end that loop.
  if (chosen.answer !== answer) setChosen({ answer, expanded: new Map() });
  // The updater reads the latest state, so the callback needs no dependencies and keeps its
  // identity between renders. The map is copied because React wouldn't notice a change inside the
  // old one.
  const toggle = useCallback(
    (path: string, open: boolean) => setChosen(old => ({ ...old, expanded: new Map(old.expanded).set(path, open) })),
    [],
  );
  // Writes an entry for every file, so no default applies until the next answer. A stored false
  // counts as a choice too.
  const expandAll = (open: boolean) => setChosen({ answer, expanded: new Map(files.map(({ path }) => [path, open])) });
  const total = (count: 'additions' | 'deletions') => files.reduce((sum, file) => sum + file[count], 0);

  // The list is keyed by mode: another mode builds it anew, with its scroll position at the top,
  // while a new answer in the same mode keeps the element.
  return (
    <>
      <div className="flex flex-none items-center gap-2 whitespace-nowrap">
        <p className="truncate font-medium">
          {counted(files.length, 'file')} changed{base && ` against ${base}`}
        </p>
        <LineCounts additions={total('additions')} deletions={total('deletions')} />
        <p className="w-0 grow truncate text-right text-sm text-muted-foreground">
          {!hasNotes && 'Click a line number to add a review note for the agent or the task.'}
        </p>
        <div className="flex">
          <Button size="sm" kind="quiet" onClick={() => expandAll(true)}>
            Expand all
          </Button>
          <Button size="sm" kind="quiet" onClick={() => expandAll(false)}>
            Collapse all
          </Button>
        </div>
      </div>
      {truncated && (
        <Callout tone="warning" icon={<TriangleAlert />}>
          This change set is too large to show in full. Some files are listed without their diff.
        </Callout>
      )}
      <div
        key={answer.mode}
        role="group"
        aria-label="Changed files"
        className="min-h-0 flex-1 space-y-2 overflow-y-auto will-change-scroll"
      >
        {files.map(file => (
          <DiffFileCard
            key={`${file.status}${file.path}`}
            file={file}
            parsed={parsed.get(file.path)}
            expanded={chosen.expanded.get(file.path) ?? shouldExpandDiffFile(file, files)}
            viewType={layout}
            onToggle={toggle}
            onLineClick={lineNotes.onLineClick}
            widgets={lineNotes.widgetsByPath.get(file.path)}
            onPreview={onPreview}
          />
        ))}
      </div>
    </>
  );
}
