import { useEffect, useRef, useState, type DragEvent, type KeyboardEvent, type MouseEvent } from 'react';
import { Bold, Italic, List, ListOrdered } from 'lucide-react';
import { escapeHtml } from '#contract/escape-html.js';
import { isLong, linesToHtml } from '#contract/html-text.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { editableHtml, pastedHtml, savedHtml } from './editable-html.js';
import { MOD_KEY_LABEL } from '../shortcuts/platform-keys.js';

// The browser's own editing commands. They leave the HTML of other editors as it is.
const COMMANDS = [
  { id: 'bold', label: 'Bold', icon: <Bold /> },
  { id: 'italic', label: 'Italic', icon: <Italic /> },
  { id: 'insertUnorderedList', label: 'Bulleted list', icon: <List /> },
  { id: 'insertOrderedList', label: 'Numbered list', icon: <ListOrdered /> },
];

function run(command: string): void {
  document.execCommand(command);
  // After making a list item, the browser puts the cursor before its text.
  const selection = getSelection();
  if (command.endsWith('List') && selection?.isCollapsed) selection.modify('move', 'forward', 'paragraphboundary');
}

/** The formatting at the cursor. */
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

/** When the text gets the focus back, the browser puts the cursor at its beginning. This puts it back to where it was. */
function useLastingCursor() {
  const place = useRef<Range>(null);
  return {
    onBlur() {
      const selection = getSelection();
      place.current = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
    },
    onFocus() {
      if (!place.current) return;
      getSelection()?.removeAllRanges();
      getSelection()?.addRange(place.current);
    },
    /** A drop from elsewhere brings the focus, too, but has its own place. */
    onDropCapture() {
      place.current = null;
    },
  };
}

/** For the controls around the text, so that the text keeps the focus and its selection. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

const pointToFiles = () => toast.info('A description holds only text. Attach pictures and files under "Files".');

/** The HTML as the browser writes it after an edit. */
function respelled(html: string): string {
  const box = document.createElement('div');
  box.innerHTML = editableHtml(html);
  return savedHtml(box.innerHTML);
}

const codeAround = (place: Node | null) => (place instanceof Element ? place : place?.parentElement)?.closest('pre');

/** Whether what is selected is in a block of code. One that has been emptied does not decide what is pasted into it. */
const isInCode = (): boolean => Boolean(codeAround(getSelection()!.getRangeAt(0).commonAncestorContainer)?.innerText.trim());

/** With three clicks, people select the last line of a block of code and its end. Without it, the next paragraph would become code. */
function keepEndOfCode(): void {
  const selection = getSelection()!;
  const code = codeAround(selection.anchorNode);
  const isEndSelected =
    selection.focusOffset === 0 && selection.direction !== 'backward' && codeAround(selection.focusNode) !== code;
  if (code && isEndSelected) selection.modify('extend', 'backward', 'character');
}

/** The browser would insert everything into the block of code at the cursor, even if all that was in it has been deleted. */
function leaveEmptyCode(): void {
  const selection = getSelection()!;
  const codeAtStart = () => codeAround(selection.getRangeAt(0).startContainer);
  if (!selection.isCollapsed && codeAtStart() && !isInCode()) document.execCommand('delete');
  if (codeAtStart()?.innerText.trim() === '') document.execCommand('formatBlock', false, 'p');
}

/** Whether there is text in the same line both before and after the cursor, or what is selected. */
function isInSentence(): boolean {
  const selection = getSelection()!;
  const place = selection.getRangeAt(0).cloneRange();
  const hasText = (from: Node, offset: number, direction: 'backward' | 'forward') => {
    selection.collapse(from, offset);
    selection.modify('extend', direction, 'paragraphboundary');
    return String(selection).trim() !== '';
  };
  const { startContainer, startOffset, endContainer, endOffset } = place;
  const isBetween = hasText(startContainer, startOffset, 'backward') && hasText(endContainer, endOffset, 'forward');
  selection.removeAllRanges();
  selection.addRange(place);
  return isBetween;
}

/** The browser moves each line out of the paragraph at the cursor, which takes seconds with the lines of a log. */
const hasManyLines = (text: string, line: RegExp): boolean => text.split(line, 50).length === 50;

function insertableHtml(html: string): string {
  // Without a line before and after a block of code, all that is written there or in its place would be code.
  if (/^<pre>[^]*<\/pre>$/.test(html)) return `<div><p><br></p>${html}<p><br></p></div>`;
  if (!hasManyLines(html, /<(?:br|div|li|p|tr)\b/)) return html;
  // The browser also takes a block apart that has nothing but another one in it. A comment in front of that one prevents it.
  return `<div>${html}</div>`.replace(/<div>(?=<div>)/g, '$&<!---->');
}

/** The browser marks the end of whole lines so, and does not insert it as an empty line. */
const withLineEnd = (html: string): string => html.replace(/<br>$/, '<br class="Apple-interchange-newline">');

/** Inserts a text in the format of the text around it. The user can undo that without what was typed before and after it. */
function insertText(text: string): void {
  const selection = getSelection()!;
  const beginUndoStep = () => {
    const place = selection.getRangeAt(0);
    selection.removeAllRanges();
    selection.addRange(place);
  };
  beginUndoStep();
  document.execCommand('insertText', false, text);
  beginUndoStep();
}

/** What a line that was copied with three clicks has behind it: a line break, and the empty beginning of a list below. */
const LINE_END = /(?:<(\w+)><\/\1>)*<br>$/;

/** Inserts at the cursor what was pasted or dropped. */
function insertCopied(event: Event, data: DataTransfer): void {
  keepEndOfCode();
  const copied = data.getData('text/html');
  const text = data.getData('text/plain');
  const pasted = pastedHtml(copied);
  const hasPictures = pasted.includes('<span ');
  if (text && !hasPictures && isInCode()) {
    event.preventDefault(); // any markup would tear the block of code in two
    const lines = text.replace(/\n\n$/, '\n'); // a paragraph is copied with an empty line below it
    document.execCommand('insertHTML', false, escapeHtml(lines));
    return;
  }
  // The browser itself gives a text the format of the text around it, but it inserts line by line, and needs styles for tabs.
  const isPlain = text && !copied && !hasManyLines(text, /\n/) && !text.includes('\t');
  const line = text.replace(/[\r\n]+$/, '');
  // With three clicks, people copy a line and its end, which would tear a sentence in two.
  const isPartOfLine = line && !line.includes('\n') && (line === text || isInSentence());
  if (isPlain && !isPartOfLine) return;
  event.preventDefault(); // formatting that would not be saved must not appear either
  // Even a word from a block of code is copied as a block.
  if (isPartOfLine && (isPlain || pasted.startsWith('<pre>'))) return insertText(line);
  const cleaned = isPartOfLine ? pasted.replace(LINE_END, '') : pasted;
  // Without formatting, the lines are the same, and the editor copes better with them.
  const isLog = isLong(text) && !/<(?!\/?(?:br|div|p)>)/.test(cleaned);
  const html = isLog || (text && !copied) ? linesToHtml(isPartOfLine ? line : text) : cleaned;
  if (html.trim()) {
    leaveEmptyCode();
    document.execCommand('insertHTML', false, insertableHtml(withLineEnd(html)));
  } else if (data.files.length > 0) pointToFiles();
}

/** Marks what is dragged from a description. Its value tells whether that is code. */
const DRAGGED = 'application/x-description';

/**
 * One undo takes back a whole move only if the browser does it by itself. So it gets what it can insert as it is: pictures with
 * blanks around them, and lines of code as text, which does not tear a block of code in two.
 */
function prepareDrag({ dataTransfer }: DragEvent): void {
  keepEndOfCode();
  const html = dataTransfer.getData('text/html');
  const text = dataTransfer.getData('text/plain');
  const isCode = isInCode();
  // The browser would leave out blanks before the body.
  dataTransfer.setData('text/html', isCode ? `<body>${escapeHtml(text)}` : withLineEnd(pastedHtml(html)));
  dataTransfer.setData(DRAGGED, isCode ? 'code' : 'text');
}

/** The browser has inserted lines of code and selected them. This inserts them as they were, if that differs. */
function correctLines(text: string): void {
  const hasSeveral = text.trim().includes('\n');
  if (isInCode()) {
    // With Ctrl, when it copies, the browser leaves out the blanks and the line break around them.
    if (String(getSelection()) !== text) document.execCommand('insertHTML', false, escapeHtml(text));
  } else if (hasSeveral || (text.includes('\n') && !isInSentence())) {
    // Outside of a block of code, they would run together.
    document.execCommand('insertHTML', false, withLineEnd(`<pre>${escapeHtml(text)}</pre><br>`));
  }
}

function insertDropped(event: InputEvent, data: DataTransfer): void {
  const text = data.getData('text/plain');
  const dragged = data.getData(DRAGGED);
  if (!dragged && data.getData('text/html')) return insertCopied(event, data);
  event.currentTarget!.addEventListener('input', () => dragged === 'code' && correctLines(text), { once: true });
}

function onBeforeInput(event: InputEvent): void {
  if (event.inputType === 'deleteByCut') keepEndOfCode();
  if (event.inputType === 'insertFromDrop' && event.dataTransfer) insertDropped(event, event.dataTransfer);
  // Then the browser selects what was dropped, and the next key would replace it.
  if (!event.defaultPrevented && /^(?:insertFromDrop|historyRedo)$/.test(event.inputType))
    event.currentTarget!.addEventListener('input', () => getSelection()!.collapseToEnd(), { once: true });
}

export interface RichTextEditorProps {
  /** As it is stored. */
  stored: string;
  /** The text to edit. It is the same as `stored` until the user has changed something. */
  html: string;
  onChange: (html: string) => void;
  /** Whether the user has just opened the editor, and will type here. */
  takesFocus: boolean;
  saving: boolean;
  onSave: () => void;
  onCancel: () => void;
}

export function RichTextEditor({ stored, html, onChange, takesFocus, saving, onSave, onCancel }: RichTextEditorProps) {
  const area = useRef<HTMLDivElement>(null);
  const [text] = useState(() => editableHtml(html));
  const [unchanged] = useState(() => respelled(stored));
  const active = useActiveCommands();
  const lastingCursor = useLastingCursor();

  useEffect(() => {
    area.current!.innerHTML = text || '<p><br></p>'; // otherwise the first line is no paragraph
    document.execCommand('defaultParagraphSeparator', false, 'p');
  }, [text]);
  useEffect(() => {
    const box = area.current!;
    box.addEventListener('beforeinput', onBeforeInput);
    return () => box.removeEventListener('beforeinput', onBeforeInput);
  }, []);
  useEffect(() => {
    if (takesFocus) area.current!.focus();
  }, [takesFocus]);

  const change = () => {
    const edited = savedHtml(area.current!.innerHTML);
    onChange(edited === unchanged ? stored : edited);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isSave = event.key === 'Enter' && (event.ctrlKey || event.metaKey);
    if (!isSave && (event.key !== 'Escape' || event.nativeEvent.isComposing)) return;
    event.preventDefault();
    event.stopPropagation();
    if (isSave) onSave();
    else if (!saving) onCancel();
  };
  const onDrop = (event: DragEvent) => {
    if (event.dataTransfer.files.length === 0) return;
    event.preventDefault(); // the browser would open the file
    pointToFiles();
  };

  return (
    <div className="rounded-md border border-faint bg-raised focus-within:border-ring">
      <div role="toolbar" aria-label="Formatting" className="flex gap-0.5 border-b p-1" onMouseDown={keepFocus}>
        {COMMANDS.map(({ id, label, icon }) => (
          <IconButton
            key={id}
            label={label}
            icon={icon}
            size="sm"
            aria-pressed={active.includes(id)}
            disabled={saving}
            onClick={() => run(id)}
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
        onInput={change}
        onKeyDown={onKeyDown}
        onPaste={event => insertCopied(event.nativeEvent, event.clipboardData)}
        onDragStart={prepareDrag}
        onDrop={onDrop}
        {...lastingCursor}
        className="markup max-h-[60vh] min-h-32 overflow-y-auto px-2.5 py-2 outline-none aria-busy:text-muted-foreground"
      />
      <div className="flex items-center gap-2 border-t p-1.5 pl-2.5" onMouseDown={keepFocus}>
        <span className="min-w-0 flex-1 truncate text-sm text-muted-foreground">
          {MOD_KEY_LABEL}+Enter to save, Esc to cancel
        </span>
        <Button size="sm" kind="quiet" disabled={saving} onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" kind="primary" busy={saving} onClick={onSave}>
          Save
        </Button>
      </div>
    </div>
  );
}
