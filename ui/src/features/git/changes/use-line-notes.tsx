import { useCallback, useMemo, useState, type Dispatch, type SetStateAction } from 'react';
import { getChangeKey, type ChangeData } from 'react-diff-view';
import type { LineWidgets } from '../diff/DiffTable.js';
import { reviewLineOf } from '../diff/parse-diff.js';
import { NoteRow, ReviewNoteEditor } from './note-rows.js';
import { MAX_REVIEW_NOTES, newReviewNote, type NotedLine, type ReviewNote } from './review-notes.js';

export interface NoteList {
  notes: readonly ReviewNote[];
  setNotes: Dispatch<SetStateAction<readonly ReviewNote[]>>;
}

/** What the file cards need to take notes and to show them. A file without a note gets nothing, and so is not drawn again. */
export function useLineNotes({ notes, setNotes }: NoteList) {
  const [edited, setEdited] = useState<NotedLine | null>(null);
  const onLineClick = useCallback(
    (path: string, change: ChangeData) =>
      setEdited({ path, changeKey: getChangeKey(change), line: reviewLineOf(change), code: change.content }),
    [],
  );

  const widgetsByPath = useMemo(() => {
    function save(line: NotedLine, text: string) {
      const note = newReviewNote(line, text);
      setNotes(old => [...old, note]);
      setEdited(null);
    }
    const byPath = new Map<string, LineWidgets>();
    for (const { path, changeKey } of edited ? [...notes, edited] : notes) {
      const isHere = (line: NotedLine) => line.path === path && line.changeKey === changeKey;
      const rows = (
        <div className="divide-y border-y bg-well">
          {notes.filter(isHere).map(note => (
            <NoteRow key={note.id} text={note.text} onRemove={() => setNotes(old => old.filter(other => other !== note))} />
          ))}
          {edited && isHere(edited) && <ReviewNoteEditor onSave={text => save(edited, text)} onCancel={() => setEdited(null)} />}
        </div>
      );
      byPath.set(path, { ...byPath.get(path), [changeKey]: rows });
    }
    return byPath;
  }, [notes, setNotes, edited]);

  return { widgetsByPath, onLineClick: notes.length < MAX_REVIEW_NOTES ? onLineClick : undefined };
}
