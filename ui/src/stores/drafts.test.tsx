// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MAY_BE_DONE } from '#contract/answers.js';
import { ApiError } from '../api/request.js';
import { useEntries } from '../shared/fields/use-entries.js';
import { useSentDraft } from '../shared/fields/use-sent-draft.js';
import { stateKey } from './draft-keys.js';
import { discardDraftsOf, useDraft, useDrafts, useEarlierDraft, useNewerValue } from './drafts.js';
import { useSentKeys } from './sent-drafts.js';

/**
 * The keys come in the order of the store, with the draft that was changed last at the end.
 */
const stored = () => Object.keys(useDrafts.getState().drafts);
/**
 * This replaces the whole text of the field, so a test that types more has to repeat what is there
 * already.
 */
const type = (name: string, value: string) => fireEvent.change(screen.getByRole('textbox', { name }), { target: { value } });
const textIn = (name: string) => screen.getByRole<HTMLInputElement>('textbox', { name }).value;

// The stores belong to their modules and outlive the components, so without a reset the drafts of
// one test would appear in the next.
afterEach(() => {
  cleanup();
  useDrafts.setState({ drafts: {} });
  useSentKeys.setState({ keys: [] });
});

interface Profile {
  name: string;
  model: string;
}

function ProfileForm({ saved }: { saved: Profile }) {
  const [form, setForm] = useDraft('profile qd 3', saved);
  const newer = useNewerValue('profile qd 3', saved);
  // The change is a function, so it starts from the form as it is at that moment, including the
  // other field's draft.
  const field = (name: keyof Profile) => (
    <input aria-label={name} value={form[name]} onChange={event => setForm(now => ({ ...now, [name]: event.target.value }))} />
  );
  return (
    <>
      {field('name')}
      {field('model')}
      {newer && <p>Changed to {newer.value.name}</p>}
      {newer && <button onClick={newer.keepOwn}>Keep mine</button>}
    </>
  );
}

test('a form keeps what was changed, follows its record in all other fields, and says when both have changed the same one', () => {
  const saved = { name: 'Reviewer', model: 'small' };
  render(<ProfileForm saved={saved} />);
  type('name', 'Critic');
  // Unmounting and rendering again stands for a form that is closed and opened later. The draft
  // stays in the store, with only the name in it, so the model can follow the record.
  cleanup();
  render(<ProfileForm saved={{ ...saved, model: 'large' }} />);
  expect([textIn('name'), textIn('model')]).toEqual(['Critic', 'large']);
  expect(screen.queryByText(/Changed to/)).toBeNull();

  cleanup();
  // The draft began from "Reviewer" and contains "Critic". "Editor" differs from both, so it is
  // reported. Keeping "Critic" makes "Editor" the new starting value, which ends the report.
  render(<ProfileForm saved={{ ...saved, name: 'Editor' }} />);
  screen.getByText('Changed to Editor');
  fireEvent.click(screen.getByText('Keep mine'));
  expect([textIn('name'), screen.queryByText(/Changed to/)]).toEqual(['Critic', null]);

  // The typed name now equals the saved one, so no changed field is left and the draft goes away.
  type('name', 'Editor');
  expect(stored()).toEqual([]);
});

test('a deleted record loses its drafts, and those of the other server stay', () => {
  // A key belongs to the record if it ends with a space and "task qd 4". That includes the key
  // with a mark, but neither the same number on "v4" nor number 14.
  useDrafts.setState({
    drafts: Object.fromEntries(
      ['comment task qd 4', '+17 to-do task qd 4', 'comment task v4 4', 'comment task qd 14'].map(key => [
        key,
        { value: 'x', from: '' },
      ]),
    ),
  });
  discardDraftsOf('task qd 4');
  expect(stored()).toEqual(['comment task v4 4', 'comment task qd 14']);
});

test('drafts that an earlier version of the app has stored are found again', () => {
  useDrafts.setState({
    drafts: { '@a1 commit task qd 4': { value: 'Older', from: '' }, '+17 to-do qd': { value: 'Call Ann', from: '' } },
  });
  expect(renderHook(() => useEarlierDraft(stateKey('b2', 'commit task qd 4'))).result.current?.value).toBe('Older');
  const { unsaved } = renderHook(() => useEntries('to-do qd', '', async () => {})).result.current;
  expect(unsaved.map(({ value }) => value)).toEqual(['Call Ann']);
});

test('a very long text removes no other draft', () => {
  const Field = ({ name }: { name: string }) => {
    const [text, setText] = useDraft(`note ${name}`, '');
    return <input aria-label={name} value={text} onChange={event => setText(event.target.value)} />;
  };
  render(['a', 'b'].map(name => <Field key={name} name={name} />));
  type('a', 'short');
  // The limit of the store counts drafts, not characters, so two million characters must not push
  // out the short one.
  type('b', '.'.repeat(2_000_000));
  expect(stored()).toEqual(['note a', 'note b']);
});

function Comment({ save }: { save: (text: string) => Promise<unknown> }) {
  const { value, setValue, discard, isUnsure, isSending, send } = useSentDraft('comment task qd 4', '');
  return (
    <>
      <input aria-label="Comment" value={value} onChange={event => setValue(event.target.value)} />
      <button onClick={() => void send(save)}>Send</button>
      <button onClick={discard}>Cancel</button>
      <p role="status">{[isSending && 'sending', isUnsure && 'unsure'].filter(Boolean)}</p>
    </>
  );
}
const status = () => screen.getByRole('status').textContent;

test('a saved text is removed; what was typed meanwhile stays, and can be sent next', async () => {
  const sent: string[] = [];
  // Each save waits until the test calls its function from here, so the test decides what happens
  // during a save.
  const answers: (() => void)[] = [];
  const save = (text: string) => {
    sent.push(text);
    return new Promise<void>(resolve => void answers.push(resolve));
  };
  render(<Comment save={save} />);
  type('Comment', 'One');
  fireEvent.click(screen.getByText('Send'));
  // "One" is still being saved. Once that succeeds, it is cut from the start of the text, so the
  // second click sends "Two" and not "OneTwo".
  type('Comment', 'OneTwo');
  fireEvent.click(screen.getByText('Send'));
  type('Comment', 'OneTwoThr'); // the user has not asked to send this
  cleanup(); // the tab closes during the save
  await act(async () => answers.shift()!());
  // The second save has to start although no component is mounted any more.
  await vi.waitFor(() => expect(sent).toEqual(['One', 'Two']));
  render(<Comment save={save} />);
  // "Two" is still on its way, so it stays in the field in front of "Thr", which was typed after
  // the click.
  expect([textIn('Comment'), status()]).toEqual(['TwoThr', 'sending']);
  await act(async () => answers.shift()!());
  expect([textIn('Comment'), status()]).toEqual(['Thr', '']);

  fireEvent.click(screen.getByText('Send'));
  fireEvent.click(screen.getByText('Send')); // a double click sends nothing more
  type('Comment', 'ThrFive');
  // Cancel removes only "Five", since "Thr" is being sent.
  fireEvent.click(screen.getByText('Cancel')); // what is being sent stays
  expect(textIn('Comment')).toBe('Thr');
  type('Comment', 'ThrFour');
  await act(async () => answers.shift()!());
  expect([textIn('Comment'), status()]).toEqual(['Four', '']);
  expect(sent).toEqual(['One', 'Two', 'Thr']);
});

// The last column is the expected status. Both errors with status 0 look alike except for the
// third argument, which tells that the server was not reached, so nothing can have been saved.
test.each([
  ['a refusal', new ApiError('You may not comment.', 403), ''],
  ['a server that was not reached', new ApiError("Can't reach the server.", 0, true), ''],
  ['a lost answer', new ApiError("Can't reach the server.", 0), 'unsure'],
  ['a gateway that gave up', new ApiError('Request failed (504)', 504), 'unsure'],
  ['a handoff that got half-way', new Error(`Come back later. ${MAY_BE_DONE}`), 'unsure'],
])('after %s the text stays, even if cancelled, and says whether it may have been saved already', async (_, error, state) => {
  render(<Comment save={() => Promise.reject(error)} />);
  type('Comment', 'One');
  // Both clicks happen before the rejection is handled, so Cancel meets a text that is still being
  // sent and has to leave it.
  await act(async () => ['Send', 'Cancel'].forEach(name => fireEvent.click(screen.getByText(name))));
  expect([textIn('Comment'), status()]).toEqual(['One', state]);
  // Once the save has ended, Cancel removes the text, even if it is unsure.
  fireEvent.click(screen.getByText('Cancel'));
  expect(textIn('Comment')).toBe('');
});

test('a text that may have been saved still says so after another try has not reached the server', async () => {
  // The second error alone would leave the status empty, as in the table above. The doubt from the
  // first one has to outlast it.
  const errors = [new ApiError('No answer.', 0), new ApiError("Can't reach the server.", 0, true)];
  render(<Comment save={() => Promise.reject(errors.shift()!)} />);
  type('Comment', 'One');
  await act(async () => fireEvent.click(screen.getByText('Send')));
  await act(async () => fireEvent.click(screen.getByText('Send')));
  // The empty list proves that both clicks have led to a save.
  expect([errors, status()]).toEqual([[], 'unsure']);
});

function AddBox({ save }: { save: (text: string) => Promise<unknown> }) {
  const { value, setValue, add, unsaved } = useEntries('to-do qd', '', save);
  return (
    <>
      <input aria-label="New" value={value} onChange={event => setValue(event.target.value)} />
      <button onClick={() => add()}>Add</button>
      {unsaved.map(entry => (
        <button key={entry.key} onClick={entry.retry}>
          {`${entry.value}${entry.isSending ? ' ...' : ''}`}
        </button>
      ))}
    </>
  );
}

test('texts that are entered fast are saved one after the other, and none that fails is lost', async () => {
  const saved: string[] = [];
  const answers: ((error?: Error) => void)[] = [];
  const save = (text: string) =>
    new Promise<void>((resolve, reject) => {
      // `saved` gets a text only when its save succeeds, so its order is that of the successes.
      answers.push(error => (error ? reject(error) : (saved.push(text), resolve())));
    });
  render(<AddBox save={save} />);
  for (const text of ['One', 'Two', 'Three']) {
    type('New', text);
    fireEvent.click(screen.getByText('Add'));
    // The field is free for the next text at once, before the save has ended.
    expect(textIn('New')).toBe('');
  }
  // Waiting for exactly one open save also checks the order: three texts were added, but the next
  // save may start only after the answer to the one before.
  const answer = (error?: Error) =>
    act(async () => void (await vi.waitFor(() => expect(answers).toHaveLength(1)), answers.shift()!(error)));
  await answer();
  // With "Fo" in the field, the refused "Two" can't return there, so it stays in the list of
  // unsaved texts and "Three" is still saved.
  type('New', 'Fo');
  await answer(new Error('Refused.'));
  await answer();
  expect([saved, textIn('New')]).toEqual([['One', 'Three'], 'Fo']);
  fireEvent.click(screen.getByText('Two'));
  await answer(new Error('Refused again.'));
  expect(textIn('New')).toBe('Fo');
  fireEvent.click(screen.getByText('Two'));
  await answer();
  // Only the draft of "Fo" is left, so the entries have lost their own drafts once they were
  // saved.
  expect([saved, stored()]).toEqual([['One', 'Three', 'Two'], ['to-do qd']]);

  // This time the field is empty when the save fails, so the text goes back into it.
  fireEvent.click(screen.getByText('Add'));
  await answer(new Error('Refused.'));
  expect(textIn('New')).toBe('Fo');
});

test('a form that has failed returns to its fields if they contain only the choices for the next one', async () => {
  const refuse = () => Promise.reject(new Error('Refused.'));
  const { result } = renderHook(() => useEntries('new task project qd 1', { title: '', type: 1 }, refuse));
  const titles = () => [result.current.value.title, ...result.current.unsaved.map(({ value }) => value.title)];
  act(() => result.current.setValue({ title: 'One', type: 2 }));
  await act(async () => {
    // The argument is what the form contains next: the title is empty, but the chosen type stays.
    // The title "Two" is entered before the refusal arrives, so "One" has to wait outside the
    // fields.
    result.current.add({ title: '', type: 2 });
    result.current.setValue({ title: 'Two', type: 2 });
  });
  expect(titles()).toEqual(['Two', 'One']);
  // Type 2 differs from the initial 1, but it is only a choice. Without a title the form counts as
  // free, so after the next refusal "One" returns to it and no unsaved entry is left.
  act(() => result.current.setValue({ title: '', type: 2 }));
  await act(async () => result.current.unsaved[0]!.retry());
  expect(titles()).toEqual(['One']);
});
