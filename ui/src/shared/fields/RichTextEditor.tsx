import { useEffect, useRef, useState, type DragEvent, type KeyboardEvent, type MouseEvent } from 'react';
import { Bold, Italic, List, ListOrdered } from 'lucide-react';
import { escapeHtml } from '#contract/escape-html.js';
import { linesToHtml } from '#contract/html-text.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { openText, pastedHtml } from './editable-html.js';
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
    const read = () => setActive(COMMANDS.map(({ id }) => (document.queryCommandState(id) ? id : '')).join(' '));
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
      if (place.current) select(place.current);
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

const selectedRange = () => getSelection()!.getRangeAt(0);

function select(place: Range): void {
  getSelection()!.removeAllRanges();
  getSelection()!.addRange(place);
}

const elementAt = (place: Node) => (place instanceof Element ? place : place.parentElement);
const codeAround = (place: Node) => elementAt(place)?.closest('pre');

/** Whether what is selected is in a block of code. One that has been emptied does not decide what is pasted into it. */
const isInCode = (): boolean => Boolean(codeAround(selectedRange().commonAncestorContainer)?.innerText.trim());

/** The elements that give the line at a place its form, such as "li ul". */
function formOf(place: Node | null): string {
  const block = place && elementAt(place)?.closest('p, h1, h2, h3, h4, li, ul, ol, blockquote, pre, table, hr');
  return block ? `${block.localName} ${formOf(block.parentElement)}` : '';
}

/** Whether anything stands between a place and the boundary of its line, or of the text. */
function hasMore(place: Node, offset: number, direction: string, boundary = 'paragraphboundary'): boolean {
  const selection = getSelection()!;
  const selected = selectedRange();
  selection.collapse(place, offset);
  selection.modify('extend', direction, boundary);
  const isFurther = !selection.isCollapsed;
  select(selected);
  return isFurther;
}

/**
 * With three clicks, people select a line and the beginning of the next one, which would be joined to it. This takes the selection
 * back to the end of the line, and tells whether it did.
 */
function leaveNextLine(): boolean {
  const selection = getSelection()!;
  const { collapsed, startContainer, startOffset, endContainer: end, endOffset } = selectedRange();
  if (collapsed || hasMore(end, endOffset, 'backward') || !hasMore(end, endOffset, 'forward', 'documentboundary')) return false;
  selection.collapseToEnd();
  selection.modify('move', 'backward', 'character');
  const isAboveTable = selection.focusNode!.childNodes[selection.focusOffset]?.nodeName === 'TABLE';
  if (isAboveTable) selection.modify('move', 'backward', 'character'); // no line is there
  selection.setBaseAndExtent(startContainer, startOffset, selection.focusNode!, selection.focusOffset);
  return true;
}

/** A line is deleted with its end, unless the next line would take on its form. */
function keepNextLine(event: Event): void {
  const { collapsed, startContainer, endContainer: end, endOffset } = selectedRange();
  if (collapsed || formOf(startContainer) === formOf(end.childNodes[endOffset] ?? end)) return;
  if (leaveNextLine() && selectedRange().collapsed) event.preventDefault(); // only the line's end was selected
}

const insertHtml = (html: string) => document.execCommand('insertHTML', false, html);

/** Inserts a text as if it were typed, with all its blanks. The user can undo that without what was typed before and after it. */
function insertText(text: string): void {
  select(selectedRange()); // begins another step
  document.execCommand('insertText', false, text.replaceAll('\t', '    ').replace(/ (?= )/g, '\u00a0'));
  select(selectedRange());
}

/** The browser moves each line out of the paragraph at the cursor, or types it, which takes seconds with the lines of a log. */
const hasManyLines = (text: string): boolean => text.split(/\n|<(?:br|div|li|p|tr)\b/, 50).length === 50;

function insertFormatted(html: string): void {
  // The browser would insert everything into the block of code at the cursor, even if all that was in it has been deleted.
  const codeAtStart = () => codeAround(selectedRange().startContainer);
  if (!selectedRange().collapsed && codeAtStart() && !isInCode()) document.execCommand('delete');
  if (codeAtStart()?.innerText.trim() === '') document.execCommand('formatBlock', false, 'p');
  // Without a line before and after a block of code, all that is written there or in its place would be code.
  if (/^<pre>[^]*<\/pre>$/.test(html)) insertHtml(`<div><p><br></p>${html}<p><br></p></div>`);
  else if (hasManyLines(html) && !html.startsWith('<div><div>')) insertHtml(`<div>${html}</div>`);
  // The browser marks the end of whole lines so, and does not insert it as an empty line.
  else insertHtml(html.replace(/<br>$/, '<br class="Apple-interchange-newline">'));
}

/** What a line that was copied with three clicks has behind it: a line break, and the empty beginning of a list below. */
const LINE_END = /(?:<(\w+)><\/\1>)*<br>$/;

/** Inserts at the cursor what was pasted or dropped. */
function insertCopied(event: Event, data: DataTransfer): void {
  event.preventDefault(); // formatting that would not be saved must not appear either
  let html = pastedHtml(data.getData('text/html'));
  let text = data.getData('text/plain').replaceAll('\r', '');
  if (!text && !html.trim()) {
    if (data.files.length > 0) pointToFiles();
    return;
  }
  const isLineReplaced = leaveNextLine();
  const { collapsed, startContainer, startOffset } = selectedRange();
  const isInSentence = !isInCode() && (!collapsed || hasMore(startContainer, startOffset, 'backward'));
  // With three clicks, people copy a line and its end, which would add an empty line, or tear a sentence in two.
  if (isLineReplaced || (isInSentence && /^.+\n+$/.test(text))) {
    text = text.trimEnd();
    html = html.replace(LINE_END, '');
  }
  const isForCode = text && isInCode() && !html.includes('<img '); // any markup would tear it in two
  const isWordOfCode = html.startsWith('<pre>') && !text.includes('\n'); // it is copied as a block
  const isPlain = text && (isWordOfCode || !html.includes('<'));
  // A paragraph is copied with an empty line below it.
  if (isForCode) insertHtml(escapeHtml(text.replace(/\n\n$/, '\n')));
  else if (isPlain && !hasManyLines(text)) insertText(text);
  else insertFormatted(isPlain ? linesToHtml(text) : html);
}

/** Marks what is dragged from a description. Its value tells whether the browser can insert it as it is everywhere, or only in code. */
const DRAGGED = 'application/x-description';

/** One undo takes back a whole move only if the browser does it by itself. */
function prepareDrag({ dataTransfer }: DragEvent): void {
  const text = dataTransfer.getData('text/plain');
  const isCode = isInCode(); // any markup would tear it in two
  if (!isCode) leaveNextLine();
  const html = isCode ? escapeHtml(text) : pastedHtml(dataTransfer.getData('text/html')).replace(LINE_END, '');
  dataTransfer.setData('text/html', `<body>${html}`); // the browser would leave out blanks before the body
  dataTransfer.setData(DRAGGED, isCode && text.includes('\n') ? 'code' : 'text');
}

/** The timer that takes back a move. */
let takeBack = 0;

function onBeforeInput(event: InputEvent): void {
  const { inputType, dataTransfer } = event;
  const area = event.currentTarget as HTMLElement;
  if (event.isComposing) return;
  clearTimeout(takeBack);
  if (inputType === 'deleteByDrag') {
    // If it is dropped into the line in which the selection ends, the browser inserts it nowhere.
    takeBack = window.setTimeout(() => area.matches(':focus') && document.execCommand('undo'));
  } else if (inputType === 'insertFromDrop') {
    const dragged = dataTransfer!.getData(DRAGGED);
    if (!dragged || (dragged === 'code' && !isInCode())) insertCopied(event, dataTransfer!);
  } else if (inputType.startsWith('insert')) leaveNextLine();
  else if (inputType.startsWith('delete')) keepNextLine(event);
  // Then the browser selects what was dropped, and the next key would replace it.
  if (!event.defaultPrevented && /^(?:insertFromDrop|historyRedo)$/.test(inputType))
    area.addEventListener('input', () => getSelection()!.collapseToEnd(), { once: true });
}

export interface RichTextEditorProps {
  /** The text to edit, as it is stored or was left half-written. It is reported again if the user takes back all changes. */
  html: string;
  onChange: (html: string) => void;
  /** Whether the user has just opened the editor, and will type here. */
  takesFocus: boolean;
  saving: boolean;
  onSave: () => void;
  onCancel: () => void;
}

export function RichTextEditor({ html, onChange, takesFocus, saving, onSave, onCancel }: RichTextEditorProps) {
  const area = useRef<HTMLDivElement>(null);
  const [opened] = useState(html);
  const textToSave = useRef(() => opened);
  const active = useActiveCommands();
  const lastingCursor = useLastingCursor();

  useEffect(() => {
    const box = area.current!;
    textToSave.current = openText(box, opened);
    document.execCommand('defaultParagraphSeparator', false, 'p');
    box.addEventListener('beforeinput', onBeforeInput);
    return () => box.removeEventListener('beforeinput', onBeforeInput);
  }, [opened]);
  useEffect(() => {
    if (takesFocus) area.current!.focus();
  }, [takesFocus]);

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
        onInput={() => onChange(textToSave.current())}
        onCompositionStart={leaveNextLine}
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
