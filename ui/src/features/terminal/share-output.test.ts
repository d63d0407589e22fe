// @vitest-environment happy-dom
import { Terminal } from '@xterm/headless';
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { readTaskDetail, type TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { addContextChip, contextChips } from '../../stores/chat/context-chips.js';
import { useDrafts } from '../../stores/drafts.js';
import { revertNote } from './checkpoint-texts.js';
import { shareOutput } from './share-output.js';
import { fenceText, readTerminal, tailText } from './terminal-text.js';

/**
 * The key shown in toasts is built from this data: short name ALP and case number 4 give "ALP-4".
 * The source is added because the save to the wiki reads it for its requests and for its lock.
 */
const task: TaskDetail = { ...readTaskDetail({ id: 4, case_no: 4, project: { short_name: 'ALP' } }), source: 'qd' };
/**
 * The line count stays 1 whatever the text is, since shareOutput reads only the text and counts
 * the lines of what it sends.
 */
const outputOf = (text: string) => ({ text, lines: 1, selection: false });
const lastToast = () => (toast.getHistory().at(-1) as { title: string }).title;

// Toasts are not cleared along with the drafts, so lastToast has to look at the newest entry of
// the history.
beforeEach(() => useDrafts.setState({ drafts: {} }));

async function read(written: string, selected = '') {
  const terminal = new Terminal({ allowProposedApi: true });
  // The terminal parses what is written later, so the buffer is complete only when this callback
  // runs.
  await new Promise<void>(resolve => terminal.write(written, resolve));
  return readTerminal({ buffer: terminal.buffer, getSelection: () => selected });
}

test('the selection is read, or else the last 200 rows that are not blank', async () => {
  const rows = Array.from({ length: 350 }, (_, i) => `row ${i}`);
  // The selection holds nothing but blanks, so the rows are read instead. The blank rows at the
  // end are dropped first and the last 200 taken after that, which leaves rows 150 to 349.
  expect(await read(`${rows.join('  \r\n')}\r\n\r\n  `, ' \n ')).toEqual({
    text: rows.slice(150).join('\n'),
    lines: 200,
    selection: false,
  });
  expect(await read('a', 'a  \r\nb\n')).toEqual({ text: 'a\nb', lines: 2, selection: true });
  expect(await read('  \r\n')).toBeUndefined();
});

test('a shortened text begins with a complete line where that costs little, and no backticks end its code block', () => {
  // The text has 23 characters, so its last 20 begin with "a" and a line end at index 1. That is
  // below 20 / 10, and the cut line is dropped. In the next case the line end is at index 2, which
  // is not below 2, so the rest of the line stays.
  expect(tailText(`aaaa\n${'b'.repeat(18)}`, 20)).toBe('b'.repeat(18));
  expect(tailText(`aaaa\n${'b'.repeat(17)}`, 20)).toBe(`aa\n${'b'.repeat(17)}`);
  // Two backticks cannot end a block, so the usual three suffice; a run of five needs a fence of
  // six.
  expect([fenceText('a `` b'), fenceText('`````')]).toEqual(['```text\na `` b\n```', '``````text\n`````\n``````']);
});

test('the chat gets as much as it has room for', async () => {
  // This leaves room for 10 characters of 12,000. The output has 16, and its last 10 are exactly
  // "second\nend".
  addContextChip({ source: 'file', label: 'Big', text: 'x'.repeat(11_990) });
  await shareOutput('chat', outputOf('first\nsecond\nend'), 'Bash', undefined);
  expect(contextChips()[1]).toMatchObject({ label: 'Bash output (2 lines)', text: 'second\nend' });
  expect(lastToast()).toBe('Only the newest 2 lines fit in the chat context.');
  await shareOutput('chat', outputOf('more'), 'Bash', undefined);
  expect(lastToast()).toMatch(/^The chat context can hold 12000 characters and has no room left/);
  expect(contextChips()).toHaveLength(2);
});

test('a second save to the wiki is refused while one runs, and without the right to a space nothing is created', async () => {
  // No page is linked to the task, and the only space belongs to project 2 while the task is in
  // project 1, so the save gets as far as looking for a space.
  const api = vi.fn(({ path }: { path: string; method?: string }) => {
    const data = path.endsWith('/detail') ? { id: 4, project: { id: 1, name: 'Alpha' } } : undefined;
    return { ok: true, status: 200, data: { success: true, data, documents: null, spaces: [{ id: 9, project_id: 2 }] } };
  });
  fakeQv({ 'api:request': api });
  // Not awaited: the first save has registered itself before its first request is answered, and so
  // the second one meets it.
  const first = shareOutput('wiki', outputOf('a'), 'Bash', task);
  await shareOutput('wiki', outputOf('b'), 'Bash', task);
  expect(lastToast()).toBe('Output is already being saved to the ALP-4 wiki page. Try again when it finishes.');
  await first;
  const shown = toast.getToasts().map(one => ('title' in one ? one.title : ''));
  expect(shown).toContainEqual(expect.stringMatching(/^This project has no wiki space, and you cannot create one/));
  // A request without a method counts as a write here too.
  expect(api.mock.calls.filter(([request]) => request.method !== 'GET')).toEqual([]);
});

test('the comment on a revert names twenty files', () => {
  const files = Array.from({ length: 250 }, (_, i) => ({ path: `f${i}`, status: 'M' }));
  const note = revertNote({ n: 2, at: '2026-01-01T10:00:00Z', label: 'Saved' }, { restored: 249, removed: 1, undo: 3 }, files);
  // Of 250 files, f0 to f19 are listed and 230 are only counted. The date is matched loosely
  // because its form depends on the locale and time zone.
  expect(note).toMatch(/checkpoint 2 \("Saved", .+\): 249 files restored, 1 removed\.\n\n- f0\n[^]*- f19\n- and 230 more$/);
});
