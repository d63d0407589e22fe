/*
 * Connects the saved and the half-written review notes with the lines of a diff. A click on a line
 * opens an editor there, whose text is kept as a draft per task; saving moves it into the parent's
 * `notes`. From both lists the hook builds the rows to show, grouped by file path and change key.
 * Notes whose line now has other code get no rows, and half-written ones among them are returned
 * as `outdated` for the caller to offer.
 */
import { useCallback, useMemo, useState, type Dispatch, type SetStateAction } from 'react';
import { getChangeKey, type ChangeData } from 'react-diff-view';
import type { TaskDetail } from '../../../api/task-detail.js';
import { useDraft } from '../../../stores/drafts.js';
import type { LineWidgets } from '../diff/DiffTable.js';
import { reviewLineOf, type ParsedFile } from '../diff/parse-diff.js';
import { NoteRow, ReviewNoteEditor } from './note-rows.js';
import { MAX_REVIEW_NOTES, newReviewNote, type HalfNote, type NotedLine, type ReviewNote } from './review-notes.js';

export interface NoteList {
  task: TaskDetail;
  notes: readonly ReviewNote[];
  setNotes: Dispatch<SetStateAction<readonly ReviewNote[]>>;
}

/**
 * Identity of a line. The code is left out, so a note still counts as being on its line after the
 * text there has changed.
 */
const isSameLine = (one: NotedLine, other: NotedLine) => one.path === other.path && one.changeKey === other.changeKey;

type Diff = ReadonlyMap<string, ParsedFile>;

/** Whether the line's text has changed. Unknown, and so false, if the diff does not show the line. */
function hasChanged({ path, line, code }: NotedLine, diff: Diff): boolean {
  const changes = diff.get(path)?.hunks.flatMap(hunk => hunk.changes) ?? [];
  const here = changes.filter(change => reviewLineOf(change) === line);
  return here.length > 0 && !here.some(({ content }) => content === code);
}

/** The props by which the file cards show and take notes. A file without notes gets none, so that it is not drawn again. */
export function useLineNotes({ task, notes, setNotes }: NoteList, diff: Diff) {
  const [halfNotes, setHalfNotes] = useDraft<readonly HalfNote[]>(`half-written notes task ${task.source} ${task.id}`, []);
  // The line clicked last. It is plain state and not part of the draft, so editors restored from a
  // draft do not take the focus.
  const [clicked, setClicked] = useState<NotedLine | null>(null);
  const isFull = notes.length >= MAX_REVIEW_NOTES;
  const onLineClick = useCallback(
    (path: string, change: ChangeData) => {
      const line = { path, changeKey: getChangeKey(change), line: reviewLineOf(change), code: change.content };
      setClicked(line);
      setHalfNotes(now => {
        const written = now.filter(half => half.text && !isSameLine(half, line));
        const here = now.find(half => isSameLine(half, line));
        return [...written, here ?? { ...line, text: '' }];
      });
    },
    [setHalfNotes],
  );

  const discard = useCallback(
    (half: HalfNote) => setHalfNotes(now => now.filter(other => !isSameLine(other, half))),
    [setHalfNotes],
  );
  const save = useCallback(
    (half: HalfNote) => {
      // Needed although the editor gets no `onSave` when the list is full, because `use` of an
      // outdated note also comes here.
      if (isFull) return;
      setNotes(now => [...now, newReviewNote(half, half.text)]);
      discard(half);
    },
    [isFull, setNotes, discard],
  );

  const widgetsByPath = useMemo(() => {
    const write = (half: HalfNote, text: string) =>
      setHalfNotes(now => now.map(other => (isSameLine(other, half) ? { ...other, text } : other)));
    const byPath = new Map<string, LineWidgets>();
    // A line with two notes and an editor is visited three times. Each pass builds the same full
    // set of rows under the same key, so the repeats do no harm.
    for (const line of [...notes, ...halfNotes].filter(noted => !hasChanged(noted, diff))) {
      const rows = (
        <div className="divide-y border-y bg-well">
          {notes
            .filter(note => isSameLine(note, line))
            .map(note => (
              <NoteRow key={note.id} text={note.text} onRemove={() => setNotes(now => now.filter(other => other !== note))} />
            ))}
          {halfNotes
            .filter(half => isSameLine(half, line))
            .map(half => (
              <ReviewNoteEditor
                key="half"
                text={half.text}
                onChange={text => write(half, text)}
                onSave={isFull ? undefined : () => save(half)}
                onCancel={() => discard(half)}
                takesFocus={clicked !== null && isSameLine(clicked, half)}
              />
            ))}
        </div>
      );
      // Copies the rows of the file's other lines, which would otherwise be lost.
      byPath.set(line.path, { ...byPath.get(line.path), [line.changeKey]: rows });
    }
    return byPath;
  }, [notes, setNotes, halfNotes, setHalfNotes, clicked, diff, isFull, save, discard]);

  /** Unfinished notes whose lines have changed. */
  const outdated = halfNotes
    .filter(half => half.text && hasChanged(half, diff))
    .map(half => ({ half, use: () => save(half), discard: () => discard(half) }));
  // Without `onLineClick` no new editor can be opened once the maximum is reached.
  return { widgetsByPath, onLineClick: isFull ? undefined : onLineClick, outdated };
}
