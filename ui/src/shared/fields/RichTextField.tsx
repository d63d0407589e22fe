import { useMemo, useState } from 'react';
import { Pencil } from 'lucide-react';
import { isHtml } from '#contract/html-text.js';
import { Button } from '../../kit/button.js';
import { focusIfLost } from '../../kit/focus-return.js';
import type { Source } from '../../api/source.js';
import { WrittenText } from '../markup/WrittenText.js';
import { useEditorPlace, useNewerValue, writeDraft } from '../../stores/drafts.js';
import { NewerValueNote, UnsureNote } from './DraftNotes.js';
import { RichTextEditor } from './RichTextEditor.js';
import { useSentDraft } from './use-sent-draft.js';
import { sanitizeHtml } from '../markup/sanitize-html.js';

export interface RichTextFieldProps {
  /** See `useDraft`. */
  draftKey: string;
  /** The record's server, on which the pages that the text refers to are looked up. */
  source: Source;
  /** As it is stored. */
  html: string | null | undefined;
  onSave: (html: string) => Promise<unknown>;
}

/** Editors leave empty paragraphs behind, which do not count as text. A picture counts, although it is not shown. */
function isBlank(stored: string): boolean {
  if (/<img\b/i.test(stored)) return false;
  const text = isHtml(stored) ? sanitizeHtml(stored).replace(/<(?!hr)[^>]*>/g, '') : stored;
  return text.replace(/&nbsp;|\s/g, '') === '';
}

/** The description of a task, and its editor in the same place. */
export function RichTextField({ draftKey, source, html, onSave }: RichTextFieldProps) {
  const stored = html ?? '';
  const { value, discard, isSending, isUnsure, send } = useSentDraft(draftKey, stored);
  const newer = useNewerValue(draftKey, stored);
  const [isHere, moveHere] = useEditorPlace(draftKey);
  const [isOpened, setOpened] = useState(false);
  const [wasEdited, setWasEdited] = useState(false);
  const blank = useMemo(() => isBlank(stored), [stored]);
  if (isOpened && !isHere) setOpened(false); // the editor was opened elsewhere
  const isEditing = isHere && (isOpened || value !== stored);
  /** The text that was stored when the editor was opened. If somebody has saved another one since, the user has to choose. */
  const [before, setBefore] = useState(stored);
  if (!isEditing && before !== stored) setBefore(stored);

  function open(): void {
    moveHere();
    setOpened(true);
  }
  function change(next: string): void {
    writeDraft(draftKey, next, before);
    setOpened(true); // the editor stays open even if the text is the stored one again
  }
  function close(): void {
    discard();
    setOpened(false);
    setWasEdited(true);
  }
  async function save(): Promise<void> {
    if (value === stored || (await send(onSave))) close();
  }

  if (isEditing)
    return (
      <div className="flex flex-col gap-2">
        <NewerValueNote newer={newer && { ...newer, takeSaved: close }} what="the description">
          <WrittenText text={stored} source={source} />
        </NewerValueNote>
        <UnsureNote shown={isUnsure} what="the description" />
        <RichTextEditor
          html={value}
          onChange={change}
          takesFocus={isOpened}
          saving={isSending}
          onSave={() => void save()}
          onCancel={close}
        />
      </div>
    );
  return (
    <div className="group relative min-h-6">
      {/* Next to the heading, as the first line may be as long as the field is wide. */}
      <span className="absolute right-0 bottom-full pb-1.5 opacity-0 group-hover:opacity-100 focus-within:opacity-100">
        <Button
          size="sm"
          icon={<Pencil />}
          ref={wasEdited ? focusIfLost : undefined} // the focus returns from the editor
          onClick={open}
        >
          Edit
        </Button>
      </span>
      <div className="max-w-[76ch]">
        {blank ? (
          // A button of its own, so that the second click of a double click does not hit a button of the editor.
          <button type="button" className="w-full cursor-text text-left text-muted-foreground" onClick={open}>
            No description.
          </button>
        ) : (
          <WrittenText text={stored} source={source} />
        )}
      </div>
    </div>
  );
}
