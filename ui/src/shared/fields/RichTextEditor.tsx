import { useEffect, useRef, useState, type ClipboardEvent, type KeyboardEvent } from 'react';
import { Bold, Italic, List, ListOrdered } from 'lucide-react';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { editableHtml } from './editable-html.js';
import { MOD_KEY_LABEL } from '../shortcuts/platform-keys.js';
import { saveWithToast } from './save-with-toast.js';

// The browser's own editing: it keeps the HTML that other editors wrote as it is.
const COMMANDS = [
  { id: 'bold', label: 'Bold', icon: <Bold /> },
  { id: 'italic', label: 'Italic', icon: <Italic /> },
  { id: 'insertUnorderedList', label: 'Bulleted list', icon: <List /> },
  { id: 'insertOrderedList', label: 'Numbered list', icon: <ListOrdered /> },
];

/** The commands that are on where the cursor stands. */
function useActiveCommands(): string[] {
  const [active, setActive] = useState('');
  useEffect(() => {
    const read = () =>
      setActive(
        COMMANDS.map(({ id }) => id)
          .filter(id => document.queryCommandState(id))
          .join(' '),
      );
    document.addEventListener('selectionchange', read);
    return () => document.removeEventListener('selectionchange', read);
  }, []);
  return active.split(' ');
}

export interface RichTextEditorProps {
  html: string;
  onSave: (html: string) => Promise<unknown>;
  onClose: () => void;
}

export function RichTextEditor({ html, onSave, onClose }: RichTextEditorProps) {
  const area = useRef<HTMLDivElement>(null);
  const [text] = useState(() => editableHtml(html));
  /** The text as it was when it opened, in the browser's spelling. */
  const unchanged = useRef('');
  const [saving, setSaving] = useState(false);
  const active = useActiveCommands();

  useEffect(() => {
    const editor = area.current!;
    editor.innerHTML = text.html;
    unchanged.current = text.toSaved(editor.innerHTML);
    document.execCommand('defaultParagraphSeparator', false, 'p');
    editor.focus();
  }, [text]);

  const save = async () => {
    if (saving) return;
    const edited = text.toSaved(area.current!.innerHTML);
    if (edited === unchanged.current) return onClose();
    setSaving(true);
    const done = await saveWithToast(() => onSave(edited));
    setSaving(false);
    if (done) onClose();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isSave = event.key === 'Enter' && (event.ctrlKey || event.metaKey);
    if (!isSave && (event.key !== 'Escape' || event.nativeEvent.isComposing)) return;
    event.preventDefault();
    event.stopPropagation();
    if (isSave) void save();
    else if (!saving) onClose();
  };
  const onPaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData('text/html');
    if (!pasted && event.clipboardData.types.includes('text/plain')) return;
    event.preventDefault(); // formatting that would not be saved must not appear either
    document.execCommand('insertHTML', false, text.toPasted(pasted));
  };

  return (
    <div className="rounded-md border border-edge bg-raised focus-within:border-ring">
      <div role="toolbar" aria-label="Formatting" className="flex gap-0.5 border-b p-1">
        {COMMANDS.map(({ id, label, icon }) => (
          <IconButton
            key={id}
            label={label}
            icon={icon}
            size="sm"
            aria-pressed={active.includes(id)}
            disabled={saving}
            onMouseDown={event => event.preventDefault()} // the selection stays in the text
            onClick={() => document.execCommand(id)}
          />
        ))}
      </div>
      <div
        ref={area}
        role="textbox"
        aria-multiline
        aria-label="Task description"
        aria-busy={saving || undefined}
        contentEditable={!saving}
        tabIndex={0} // keeps the focus while it cannot be edited
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onDrop={event => event.preventDefault()}
        className="markup max-h-[60vh] min-h-32 overflow-y-auto px-2.5 py-2 outline-none aria-busy:text-muted-foreground"
      />
      <div className="flex items-center gap-2 border-t p-1.5 pl-2.5">
        <span className="min-w-0 flex-1 truncate text-sm text-muted-foreground">
          {MOD_KEY_LABEL}+Enter to save, Esc to cancel
        </span>
        <Button size="sm" kind="quiet" disabled={saving} onClick={onClose}>
          Cancel
        </Button>
        <Button size="sm" kind="primary" busy={saving} onClick={() => void save()}>
          Save
        </Button>
      </div>
    </div>
  );
}
