import { useMemo, useState } from 'react';
import { Pencil } from 'lucide-react';
import { Button } from '../../kit/button.js';
import { focusIfLost } from '../../kit/focus-return.js';
import { CleanHtml } from '../markup/CleanHtml.js';
import { RichTextEditor } from './RichTextEditor.js';
import { sanitizeHtml } from '../markup/sanitize-html.js';

export interface RichTextFieldProps {
  /** As it is stored. */
  html: string | null | undefined;
  onSave: (html: string) => Promise<unknown>;
}

/** Editors leave empty paragraphs behind, which count as no text. A picture counts as content although it is not shown. */
const isBlank = (html: string) => !/<img\b/i.test(html) && sanitizeHtml(html).replace(/<(?!hr)[^>]*>|&nbsp;|\s/g, '') === '';

/** The description of a task, and its editor in the same place. */
export function RichTextField({ html, onSave }: RichTextFieldProps) {
  const [editing, setEditing] = useState(false);
  const [wasEdited, setWasEdited] = useState(false);
  const stored = html ?? '';
  const blank = useMemo(() => isBlank(stored), [stored]);
  if (editing) return <RichTextEditor html={stored} onSave={onSave} onClose={() => setEditing(false)} />;
  return (
    <div className="group relative min-h-6">
      {/* Beside the heading: the first line may be as long as the text is wide. */}
      <span className="absolute right-0 bottom-full pb-1.5 opacity-0 group-hover:opacity-100 focus-within:opacity-100">
        <Button
          size="sm"
          icon={<Pencil />}
          ref={wasEdited ? focusIfLost : undefined} // the focus comes back from the editor
          onClick={() => {
            setEditing(true);
            setWasEdited(true);
          }}
        >
          Edit
        </Button>
      </span>
      {blank ? <p className="text-muted-foreground">No description.</p> : <CleanHtml html={stored} />}
    </div>
  );
}
