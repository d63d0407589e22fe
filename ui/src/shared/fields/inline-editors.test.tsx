// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { readDate } from '../../kit/dates.js';
import { OpenEditors } from '../../kit/open-editors.js';
import { KitProvider } from '../../kit/provider.js';
import { toast } from '../../kit/toaster.js';
import { draftOf, putDraft, writeDraft } from '../../stores/drafts.js';
import { InlineDateField } from './InlineDateField.js';
import { InlineTextField } from './InlineTextField.js';
import { RichTextField } from './RichTextField.js';
import { useLeftEdits } from './use-left-edits.js';
import { useSavedValue } from './use-saved-value.js';

/**
 * One call of `onSave` that stays pending until the test settles it, so that a test can look at a
 * field before, during and after a save.
 */
interface Save {
  value: unknown;
  /**
   * Settling inside `act` makes React render what follows from the answer before the awaiting test
   * goes on. Without the `await`, the next expectation could still see the old state.
   */
  accept: () => Promise<void>;
  /**
   * The reason may be anything, as a promise can also be rejected with something that is not an
   * `Error`.
   */
  refuse: (reason?: unknown) => Promise<void>;
}
HTMLElement.prototype.showPopover = () => {}; // happy-dom has no popovers
// The command reports success but changes nothing. Tests therefore set the editor's `innerHTML`
// themselves and then fire `input`, so that the change is noticed.
Object.assign(document, { execCommand: () => true, queryCommandState: () => false }); // nor editing commands

/**
 * In the order of the calls, so `saves[0]` is the first one of the running test. `onSave` reads
 * the variable when it is called and thus fills the array that `beforeEach` has just made.
 */
let saves: Save[];
/** A server that answers when the test tells it to. */
const onSave = (value: unknown) =>
  new Promise<void>((resolve, reject) =>
    saves.push({ value, accept: () => act(async () => resolve()), refuse: reason => act(async () => reject(reason)) }),
  );
const sent = () => saves.map(save => save.value);
/**
 * The mocked return value keeps the real toast from running, so the recorded calls are what tells
 * which messages the user would have seen.
 */
const errors = vi.spyOn(toast, 'error').mockReturnValue(0);

beforeEach(() => {
  saves = [];
  // This forgets the calls but keeps the mocked return value. Otherwise, tests that compare the
  // whole list of calls would also see those of earlier tests.
  errors.mockClear();
});
// `screen` searches the whole document, so fields left over from one test would make the queries
// of the next one ambiguous.
afterEach(cleanup);

test('a text is sent once, and the field opens again when it was refused', async () => {
  const validate = (text: string) => (text ? null : 'Title cannot be empty');
  render(<InlineTextField ariaLabel="Title" value="Old" validate={validate} onSave={onSave} />);
  // The lookups throw if the button or the input is not there, so each call also checks that the
  // field was closed and has opened. The input is returned afresh because the one of an earlier
  // opening may be gone.
  const open = () => {
    fireEvent.click(screen.getByRole('button', { name: 'Edit Title' }));
    return screen.getByRole<HTMLInputElement>('textbox', { name: 'Title' });
  };
  const isOpen = () => screen.queryByRole('textbox') !== null;

  const untouched = open();
  act(() => untouched.blur());
  expect([isOpen(), sent()]).toEqual([false, []]);

  const input = open();
  fireEvent.change(input, { target: { value: '' } });
  fireEvent.keyDown(input, { key: 'Enter' });
  expect(screen.getByRole('alert').textContent).toBe('Title cannot be empty');
  fireEvent.change(input, { target: { value: 'New ' } });
  expect(screen.queryByRole('alert')).toBeNull();
  fireEvent.keyDown(input, { key: 'Enter' });
  // Enter has already sent the text. The blur that comes with the closing of a field must not send
  // it again, hence exactly one 'New ' below, with its blank as typed.
  act(() => input.blur());
  expect([isOpen(), sent()]).toEqual([false, ['New ']]);
  // Electron puts such a prefix before an error that comes from the main process. The toast must
  // show just the part after it. It has no description here, because the field opens again with
  // the text.
  await saves[0]!.refuse(new Error("Error invoking remote method 'api:request': Error: You may not edit this task."));
  expect(errors.mock.calls).toEqual([['You may not edit this task.']]);
  const refused = screen.getByRole<HTMLInputElement>('textbox');
  expect([refused.value, document.activeElement]).toEqual(['New ', refused]);

  fireEvent.keyDown(refused, { key: 'Enter' });
  await saves[1]!.accept();
  expect([isOpen(), sent().length]).toEqual([false, 2]);
  const closed = screen.getByRole('button');
  // `fireEvent` returns false if a handler has called `preventDefault`. A space on a focused
  // button would otherwise click it and open the field again.
  const isSpaceLeftToBrowser = () => fireEvent.keyDown(closed, { key: ' ' });
  expect(isSpaceLeftToBrowser()).toBe(false); // it belongs to the text that the user is typing
  act(() => closed.blur());
  expect(isSpaceLeftToBrowser()).toBe(true);

  const again = open();
  fireEvent.change(again, { target: { value: 'Other' } });
  fireEvent.keyDown(again, { key: 'Escape', isComposing: true }); // this only takes back a suggestion of the input method
  expect(again.value).toBe('Other');
  fireEvent.keyDown(again, { key: 'Escape' });
  // The closed field shows 'Old' because the test has not rendered it with another `value` since.
  // The count of 2 proves that Escape has sent nothing.
  expect([isOpen(), sent().length, screen.getByRole('button').textContent]).toEqual([false, 2, 'Old']);
});

test('a text that is entered while the one before is being saved is saved after it, and is the one that stays', async () => {
  render(<InlineTextField ariaLabel="Title" value="Old" onSave={onSave} />);
  const closed = () => screen.getByRole('button', { name: 'Edit Title' });
  const input = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Title' });
  // Checks in passing that the closed field shows the new text at once and is marked as busy,
  // although no answer has arrived.
  const enter = (text: string) => {
    fireEvent.click(closed());
    fireEvent.change(input(), { target: { value: text } });
    fireEvent.keyDown(input(), { key: 'Enter' });
    expect([closed().textContent, closed().getAttribute('aria-busy')]).toEqual([text, 'true']);
  };
  enter('First');
  // If the user went on typing, the keys would open the field again, or other screens.
  const isLeftToBrowser = ['Enter', 'a', ' '].map(key => fireEvent.keyDown(closed(), { key }));
  expect(isLeftToBrowser).toEqual([false, false, false]);
  enter('Second');
  enter('Old');
  // `onSave` has been called three times while all three promises are pending. 'Old' is sent
  // although it equals the `value` prop, since 'Second' would otherwise be the last text that the
  // server gets.
  expect(sent()).toEqual(['First', 'Second', 'Old']);
  // A later text has taken the place of 'First', so the field stays closed and the refused text is
  // kept in the description of the toast.
  await saves[0]!.refuse(new Error('Too short.'));
  expect(errors.mock.lastCall).toMatchObject(['Too short.', { description: 'First' }]);
  await saves[1]!.accept();
  expect(closed().getAttribute('aria-busy')).toBe('true');

  fireEvent.click(closed());
  fireEvent.change(input(), { target: { value: 'Third' } });
  // The user is already typing again. The refused text must go to the toast instead of replacing
  // 'Third' in the input.
  await saves[2]!.refuse(new Error('Asleep.'));
  expect([errors.mock.lastCall, input().value]).toMatchObject([['Asleep.', { description: 'Old' }], 'Third']);
});

// A digit starts an entry in a field that is empty or holds a time such as 2:30, but not in one
// with a title. A letter does not open the time field either.
test.each([
  ['Old title', '3', false],
  ['2:30', '3', true],
  ['', '3', true],
  ['2:30', 'h', false],
])('on the closed field "%s", %s opens it: %s', (value, key, opens) => {
  render(<InlineTextField ariaLabel="Field" value={value} onSave={onSave} />);
  fireEvent.keyDown(screen.getByRole('button'), { key });
  expect(screen.queryByRole('textbox') !== null).toBe(opens);
});

test('a field that was only opened does not undo what somebody else has saved meanwhile', () => {
  const { rerender } = render(<InlineTextField ariaLabel="Title" value="Old" onSave={onSave} />);
  fireEvent.click(screen.getByRole('button', { name: 'Edit Title' }));
  rerender(<InlineTextField ariaLabel="Title" value="From an agent" onSave={onSave} />);
  // The input still holds 'Old', which now differs from the `value` prop. If the field took that
  // difference for an edit, this blur would write 'Old' over the newer text.
  act(() => screen.getByRole('textbox').blur());
  expect([sent(), screen.getByRole('button').textContent]).toEqual([[], 'From an agent']);
});

test('a description that somebody else has saved while the editor was open is not overwritten without a question', () => {
  const field = (html: string) => <RichTextField draftKey="description task qd 8" source="qd" html={html} onSave={onSave} />;
  const { rerender } = render(field('<p>Old</p>'), { wrapper: KitProvider });
  fireEvent.click(screen.getByRole('button', { name: 'Edit' }));
  // The editor is open, so `before` in the field keeps '<p>Old</p>' although the stored text is a
  // new one.
  rerender(field('<p>From an agent</p>'));
  const editor = screen.getByRole('textbox', { name: 'Task description' });
  editor.innerHTML = '<p>Older</p>';
  fireEvent.input(editor);
  // `from` is the text that the user started with, not the one stored by now. It is what shows
  // that the draft was not based on the newer text.
  expect(draftOf('description task qd 8')).toEqual({ value: '<p>Older</p>', from: '<p>Old</p>' });
  expect(screen.getByText('From an agent')).toBeTruthy();
});

test('a text whose field is gone stays in a toast until it is saved', async () => {
  // Returns `unmount` without calling it, so that a test can decide what happens between typing
  // and the end of the field.
  const edit = () => {
    const { unmount } = render(<InlineTextField ariaLabel="Title" value="Old" onSave={onSave} />);
    fireEvent.click(screen.getByRole('button', { name: 'Edit Title' }));
    fireEvent.change(screen.getByRole('textbox'), { target: { value: 'New' } });
    return unmount;
  };
  // The field goes while its text is not confirmed. That alone has to send it, or `saves[0]` would
  // not exist.
  edit()();
  await saves[0]!.refuse(new Error('Asleep.'));
  const unmount = edit();
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  unmount();
  await saves[1]!.refuse(new Error('Asleep.'));
  // Both ways of losing the field end in the same toast. It has no time limit, as no field is left
  // that could show the text.
  expect(errors.mock.calls).toMatchObject([1, 2].map(() => ['Asleep.', { description: 'New', duration: Infinity }]));

  const { action } = errors.mock.lastCall![1] as unknown as { action: { onClick: () => void } };
  // The action sends the text once more, although its component was unmounted long ago. After the
  // success, the number of error toasts stays at 2.
  action.onClick();
  await saves[2]!.accept();
  expect([sent(), errors.mock.calls.length]).toEqual([['New', 'New', 'New'], 2]);
});

test('a half-written description stays open even if its text is the old one again', () => {
  // A draft that differs from the stored text opens the editor on the first render, without a
  // click on the Edit button.
  writeDraft('description task qd 5', '<p>Older</p>', '<p>Old</p>');
  render(<RichTextField draftKey="description task qd 5" source="qd" html="<p>Old</p>" onSave={onSave} />, {
    wrapper: KitProvider,
  });
  const editor = screen.getByRole('textbox', { name: 'Task description' });
  editor.innerHTML = '<p>Old</p>';
  fireEvent.input(editor);
  // Writing the stored text again removes the draft, so `value` equals `stored` in the field. The
  // editor stays because `change` has also called `setOpened(true)`. Otherwise it would vanish
  // while the user is typing.
  expect([draftOf('description task qd 5'), editor.isConnected]).toEqual([undefined, true]);
});

test('a saved field gets the focus back only if the user has not moved on', async () => {
  const all = (
    <>
      <InlineTextField ariaLabel="Title" value="Old" onSave={onSave} />
      <RichTextField draftKey="description task qd 4" source="qd" html="<p>Old</p>" onSave={onSave} />
      <input aria-label="Elsewhere" />
    </>
  );
  render(all, { wrapper: KitProvider });
  const title = () => screen.getByRole('textbox', { name: 'Title' });
  // Takes a function, because the entry in `saves` does not exist until Enter has been pressed.
  const editTitle = async (save: () => Promise<void>) => {
    fireEvent.click(screen.getByRole('button', { name: 'Edit Title' }));
    fireEvent.change(title(), { target: { value: 'New' } });
    fireEvent.keyDown(title(), { key: 'Enter' });
    await save();
  };
  const elsewhere = screen.getByLabelText('Elsewhere');
  await editTitle(() => saves[0]!.accept());
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Edit Title' }));
  // The answer has arrived, but the page has not rendered again.
  await editTitle(() =>
    act(async () => {
      // An `act` inside another one leaves the rendering to the outer one. So the focus moves
      // after the answer but before React renders its result.
      await saves[1]!.accept();
      elsewhere.focus();
    }),
  );
  expect([screen.queryByRole('textbox', { name: 'Title' }), document.activeElement]).toEqual([null, elsewhere]);

  fireEvent.click(screen.getByRole('button', { name: 'Edit' }));
  const area = screen.getByRole('textbox', { name: 'Task description' });
  area.innerHTML = '<p>New</p>';
  fireEvent.input(area);
  fireEvent.keyDown(area, { key: 'Enter', ctrlKey: true });
  // The editor closes after this, and its Edit button is rendered with `focusIfLost`. That finds
  // the focus on this input instead of on the body, and leaves it there.
  elsewhere.focus();
  await saves[2]!.accept();
  expect([screen.queryByRole('textbox', { name: 'Task description' }), document.activeElement]).toEqual([null, elsewhere]);
});

test('a choice is shown at once, and undone when it is refused', async () => {
  // Set again by each render, so that the test reads the latest result of the hook and not the one
  // of the first render.
  let field!: ReturnType<typeof useSavedValue<string | null>>;
  const Field = ({ value }: { value: string }) => {
    field = useSavedValue<string | null>(value, onSave);
    return null;
  };
  const { rerender } = render(<Field value="a" />);
  act(() => void field.choose('b'));
  expect(field).toMatchObject({ shown: 'b', saving: true });
  // A string has no error message to show, so the toast falls back to a general text.
  await saves[0]!.refuse('no error');
  expect(field).toMatchObject({ shown: 'a', saving: false });
  expect(errors.mock.lastCall?.[0]).toBe('Could not save');

  act(() => void field.choose('b'));
  rerender(<Field value="c" />);
  // The choice 'b' is undone to the value that the field has now, 'c', and not to the 'a' that was
  // shown when the user chose.
  await saves[1]!.refuse(new Error('Refused.'));
  expect(field.shown).toBe('c');
});

test('a date is read once, when it was confirmed or picked, and stays when it cannot be read', async () => {
  const { unmount } = render(<InlineDateField ariaLabel="Due date" value="2025-05-10 08:00:00" onSave={onSave} />);
  const input = screen.getByLabelText<HTMLInputElement>('Due date');
  const enter = (text: string, key: string) => {
    fireEvent.change(input, { target: { value: text } });
    fireEvent.keyDown(input, { key });
  };
  // Without the focus, the date is written out and its time is left away. With the focus, it turns
  // into the form that can be typed, 5/10/2025.
  expect(input.value).toBe('May 10, 2025');
  act(() => input.focus());
  enter('12/10/2025', 'Escape');
  expect([input.value, sent()]).toEqual(['5/10/2025', []]);
  // The day does not exist. The text stays for correction, and nothing is sent.
  enter('31/2/2025', 'Enter');
  expect([input.value, screen.getByRole('alert').textContent]).toEqual(['31/2/2025', 'Write the date like 1/15/2027']);
  enter('12/10/2025', 'Enter');
  expect([sent(), screen.queryByRole('alert')]).toEqual([['2025-12-10'], null]);

  const calendar = document.querySelector<HTMLInputElement>('[type="date"]')!;
  fireEvent.input(calendar, { target: { value: '2025-12-23' } }); // an arrow key in the calendar
  fireEvent.change(calendar, { target: { value: '2025-12-24' } });
  // The picked date is shown at once, but it is not sent while the save of December 10 is pending.
  // It follows when that one is accepted.
  expect([input.value, sent()]).toEqual(['12/24/2025', ['2025-12-10']]);
  await saves[0]!.accept();
  expect(sent()).toEqual(['2025-12-10', '2025-12-24']);
  await saves[1]!.refuse(new Error('Refused.'));
  // The field returns to the last date that was accepted, December 10, although its `value` prop
  // is still the one of May.
  expect(input.value).toBe('12/10/2025');

  calendar.showPicker = () => {};
  fireEvent.keyDown(input, { key: 'ArrowDown', altKey: true });
  // A lone number would otherwise count as a day of the shown month. Right after the calendar it
  // is doubtful, so it is neither sent here nor when the field is left twice below.
  enter('8', 'Enter'); // for "Story points": the click on that field has only closed the calendar
  for (const _ of ['to "Story points"', 'past the field']) {
    act(() => input.focus());
    act(() => input.blur());
  }
  expect([screen.getByRole('alert').textContent, sent().length]).toEqual(['Write the date like 1/15/2027', 2]);
  enter('12/8/2025', 'Enter');
  await saves[2]!.accept();
  // After a date was written in full, a lone day is taken again: with December 2025 from the date
  // before, 9 becomes 2025-12-09.
  enter('9', 'Enter');
  await saves[3]!.accept();
  expect(sent().slice(2)).toEqual(['2025-12-08', '2025-12-09']);

  fireEvent.click(screen.getByRole('button', { name: 'Clear due date' }));
  expect(sent().at(-1)).toBeNull();

  fireEvent.change(input, { target: { value: 'next week' } });
  // Text that cannot be read cannot be sent either, so the toast has to keep it when the field
  // goes.
  unmount();
  expect(errors).toHaveBeenLastCalledWith('Write the date like 1/15/2027', { description: 'next week' });
});

// Parts that are not typed come from the date before, 2030-05-10, and not from today: '1/15' takes
// its year, and '17' its year and month. Days that do not exist and years such as 0202 give null.
test.each([
  ['1/15/2027', '2027-01-15'],
  ['1/15', '2030-01-15'],
  ['17', '2030-05-17'],
  ['01152027', '2027-01-15'],
  ['2027-01-15', '2027-01-15'],
  ['15.1.', '2030-01-15'],
  ['31/2/2027', null],
  ['1/15/0202', null],
  ['Jan 15', null],
  [' ', null],
  ['２０２７／０１／１５', '2027-01-15'],
])('on December 29, 2026, "%s" makes of a date in 2030 %s', (text, date) => {
  // Months count from 0, so 11 is December. Just `Date` is faked, and timers go on as usual.
  vi.useFakeTimers({ now: new Date(2026, 11, 29, 12), toFake: ['Date'] });
  expect(readDate(text, '2030-05-10')).toBe(date);
  vi.useRealTimers();
});

// A year that is not typed is not simply the old one. From 2026-12-27, '1/12' means the January 16
// days later, and from 2027-01-12, '12/29' goes back to 2026. A date from 2024 does not pull
// '12/28' into its long past year. Without a date before, a lone day has no month and gives null.
test.each([
  ['2026-12-27', '1/12', '2027-01-12'],
  ['2024-12-27', '12/28', '2026-12-28'],
  ['2026-05-10', '12/30', '2026-12-30'],
  ['2028-05-10', '5/12', '2028-05-12'],
  ['2027-01-12', '12/29', '2026-12-29'],
  ['2027-10-01', '9/15', '2027-09-15'],
  [null, '1/12', '2027-01-12'],
  [null, '12', null],
])('on December 29, 2026, a date that was %s becomes with "%s" %s', (before, text, date) => {
  vi.useFakeTimers({ now: new Date(2026, 11, 29, 12), toFake: ['Date'] });
  expect(readDate(text, before)).toBe(date);
  vi.useRealTimers();
});

test('its table loads again after a text was refused or saved', async () => {
  const open = { editors: 0 };
  // An editor calls this when it begins to hold back the table, and calls the returned function
  // when it ends. The count must return to 0, or the table would wait forever.
  const opened = () => {
    open.editors++;
    return () => open.editors--;
  };
  render(
    <OpenEditors value={opened}>
      <InlineTextField ariaLabel="Estimate" value="2:30" validate={text => (text === '3' ? 'Use HH:MM' : null)} onSave={onSave} />
      <InlineDateField ariaLabel="Due date" value="2025-05-10" onSave={onSave} />
    </OpenEditors>,
  );
  const enter = (name: string, text: string) => {
    const input = screen.getByLabelText(name);
    fireEvent.change(input, { target: { value: text } });
    expect(open.editors).toBe(1);
    fireEvent.keyDown(input, { key: 'Enter' });
  };
  fireEvent.keyDown(screen.getByRole('button', { name: 'Edit Estimate' }), { key: '3' });
  // `validate` refuses this text, so the input stays open, but it no longer counts. Typing in it
  // again counts it anew, as the check inside `enter` shows.
  enter('Estimate', '3');
  expect(open.editors).toBe(0);
  enter('Estimate', '3:00');
  await saves[0]!.refuse(new Error('Refused.'));
  expect(open.editors).toBe(0);
  enter('Due date', '5/12');
  // The count is 0 as soon as the date is sent, without waiting for the answer.
  expect(open.editors).toBe(0);
});

test('a click on the place of a description opens it, and a pasted picture leaves its text unchanged', () => {
  render(<RichTextField draftKey="description task qd 7" source="qd" html="<p></p>" onSave={onSave} />, { wrapper: KitProvider });
  // The stored '<p></p>' has no text once its tags are removed, so the field shows this button in
  // place of the description.
  fireEvent.click(screen.getByText('No description.'));
  const area = screen.getByRole('textbox', { name: 'Task description' });
  expect(document.activeElement).toBe(area);
  // False means that the default was prevented, so pressing the mouse on the toolbar does not take
  // the focus from the text.
  const takesKeyboard = fireEvent.mouseDown(screen.getByRole('toolbar')); // as the second click of a double click
  expect(takesKeyboard).toBe(false);

  const run = vi.spyOn(document, 'execCommand');
  const infoToast = vi.spyOn(toast, 'info').mockReturnValue(0);
  const files = [new File(['x'], 'screen.png')];
  // The clipboard holds a picture both as HTML and as a file. No editing command may run for it,
  // and a toast tells the user instead.
  fireEvent.paste(area, {
    clipboardData: {
      types: ['text/html', 'Files'],
      files,
      getData: (type: string) => (type === 'text/html' ? '<img src="screen.png">' : ''),
    },
  });
  expect([run.mock.calls, infoToast.mock.calls.length]).toEqual([[], 1]);
  // A drop with files is stopped and brings the second toast. One without files, such as moved
  // text, is left to the browser.
  const isLeftToBrowser = [files, []].map(dropped => fireEvent.drop(area, { dataTransfer: { files: dropped } }));
  expect([isLeftToBrowser, infoToast.mock.calls.length]).toEqual([[false, true], 2]);
});

test('a description in Markdown is edited as it is shown, and not saved without a change', async () => {
  const stored = 'Steps &amp; result:\n1. open <Login>\n2. wait';
  render(<RichTextField draftKey="description task qd 6" source="qd" html={stored} onSave={onSave} />, { wrapper: KitProvider });
  expect(await screen.findByText(/open <Login>/)).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'Edit' }));
  const area = screen.getByRole('textbox', { name: 'Task description' });
  // The entity is shown as one character and '<Login>' as text instead of a tag, so both are
  // escaped in the editor's HTML.
  expect(area.innerHTML).toBe('<p>Steps &amp; result:</p>\n<ol>\n<li>open &lt;Login&gt;</li>\n<li>wait</li>\n</ol>');
  fireEvent.keyDown(area, { key: 'Enter', ctrlKey: true });
  // The value is still the stored Markdown, so `save` closes the editor without calling `onSave`.
  // Otherwise, merely opening a text would turn it into HTML.
  expect(sent()).toEqual([]);
});

test('a description that looks the same is not saved, whatever else changes in its HTML', async () => {
  const stored = '<script>x()</script><p style="color:red">Old <img src="/1.png"></p>';
  render(<RichTextField draftKey="description task qd 5" source="qd" html={stored} onSave={onSave} />, { wrapper: KitProvider });
  const edit = () => fireEvent.click(screen.getByRole('button', { name: 'Edit' }));
  const area = () => screen.getByRole('textbox', { name: 'Task description' });
  edit();
  fireEvent.keyDown(area(), { key: 'Enter', ctrlKey: true });
  expect([screen.queryByRole('textbox'), sent()]).toEqual([null, []]);

  edit();
  // Changes just the words, so that the box that stands for the picture remains beside them.
  area().querySelector('p')!.firstChild!.nodeValue = 'New ';
  fireEvent.input(area());
  fireEvent.keyDown(area(), { key: 'Enter', metaKey: true });
  // The edited paragraph is put together again: its box gives back the stored picture, and the
  // `style` is copied from the stored element. The script had no counterpart in the editor, so it
  // is gone as soon as anything is edited.
  expect(sent()).toEqual(['<p style="color:red">New <img src="/1.png"></p>']);
  await saves[0]!.refuse(new Error('Refused.'));
  expect(area().textContent).toContain('New');
  fireEvent.keyDown(area(), { key: 'Escape' });
  expect([screen.queryByRole('textbox'), sent().length]).toEqual([null, 1]);
});

test('of what may not have been saved before the app ended, only texts are offered the next day', async () => {
  const data = { email: 'ann@desktop.test' };
  fakeQv({ 'wb:info': async () => ({}) as never, 'api:request': async () => ({ ok: true, status: 200, data }) });
  // The first row has no second element, so its draft holds a request with an undefined text. That
  // makes it the one that must not be offered.
  for (const [path, text] of [['status'], ['title', 'New']])
    putDraft(`field ${path} task qd 4`, { value: { request: { path }, text, sentAt: 1 }, from: null });
  renderHook(useLeftEdits);
  // The hook asks the server before it offers anything, so the toast does not come with the first
  // render.
  await vi.waitFor(() => expect(errors).toHaveBeenCalled());
  expect(errors.mock.calls.map(([, offer]) => offer?.description)).toEqual(['New']);
});
