// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AllHandlers } from '#contract/channels.js';
import {
  NEW_COMMITS,
  type PullRequestLookup,
  type CheckBucket,
  type ChangedFile,
  type DiffMode,
  type PullRequestView,
  type StatusEntry,
  type TaskBranchState,
  type TaskLocalAnswer,
  type TaskRepositoryState,
} from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { InSight } from '../../api/poll.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { KitProvider } from '../../kit/provider.js';
import { toast } from '../../kit/toaster.js';
import { TaskGitSection } from './TaskGitSection.js';

/**
 * The cast allows a task with few fields. The title is the same for all ids, so a toast about task
 * 4 reads "WEB-4: Login". The source decides which server gets the comments and appears in links.
 */
const taskOf = (id: number) =>
  ({
    id,
    uniq_id: `u${id}`,
    case_no: id,
    title: 'Login',
    project: { uniq_id: 'p', short_name: 'WEB' },
    subtasks: [] as TaskDetail['subtasks'],
    source: 'v4',
  }) as TaskDetail;
/**
 * It has a GitHub remote, so that pull requests are possible. The row of the table about a remote
 * elsewhere sets `github` to null.
 */
const repo = { root: '/shop', mainRoot: '/shop', defaultBranch: 'main', github: { owner: 'acme', repo: 'shop' }, remoteUrl: '' };
const counts = { ahead: 0, behind: 0, changed: 0 };
/**
 * The branch is on this machine and on origin, level with it, and without uncommitted files. A
 * test that needs another situation spreads this object and changes single fields.
 */
const branch: TaskBranchState = { name: 'WEB-4', local: true, remote: true, worktree: '/shop', lastCommit: null, ...counts };
const checks = { passed: 0, failed: 0, pending: 0 };
/**
 * Open and without checks. The cast leaves out fields such as `headSha`, which the test of merging
 * adds.
 */
const pr = { number: 9, title: 'Login', url: null, state: 'OPEN', head: 'WEB-4', base: 'main', checks } as PullRequestView;
const merged: PullRequestView = { ...pr, state: 'MERGED' };

const noSearch = { missing: null, detectedFrom: null, candidates: [] };
/**
 * The change is spread last and replaces whole fields. A test that changes one count of the branch
 * must therefore spread `branch` itself, or the other fields would be lost.
 */
const stateWith = (change: Partial<TaskRepositoryState> = {}): TaskLocalAnswer => ({
  folder: '/shop',
  repo,
  branches: { local: [], remote: [], current: null },
  suggestedBranch: 'WEB-4',
  branch,
  ...noSearch,
  ...change,
});

/**
 * The GitHub CLI is signed in and there is no pull request yet, which is the situation where the
 * section offers to create one.
 */
const lookup: PullRequestLookup = {
  gh: { installed: true, authenticated: true, account: null },
  pr: null,
  prError: null,
  isOutgrown: false,
};

/**
 * The handlers of the test come after the default one and can replace it. The returned `rerender`
 * draws another element inside the same KitProvider.
 */
function show(handlers: Partial<AllHandlers>) {
  fakeQv({ 'taskgit:github-state': () => lookup, ...handlers });
  return render(<TaskGitSection task={taskOf(4)} />, { wrapper: KitProvider });
}
/**
 * Waits until the button is there. The query throws if several buttons have the name, so tests
 * that draw two sections pick one with `getAllByRole` instead.
 */
const click = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }));

// Unmounts the sections and puts back the functions of `toast` that tests spy on. Toasts that are
// still open are not removed here, which is why a later test dismisses them itself.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

// A row has the text to wait for, the local answer, the labels of the usable buttons in their
// order, and what differs in GitHub's answer. The last part may be missing.
test.each<[string, TaskLocalAnswer, string[], Partial<PullRequestLookup>?]>([
  ['has 2 inside', { ...noSearch, folder: '/code', repo: null, candidates: ['/a', '/b'] }, ['/a', '/b', 'Change folder']],
  ['/code is not there', { ...noSearch, folder: null, repo: null, missing: '/code is not there.' }, ['Link code folder']],
  ['remote only', stateWith({ branch: { ...branch, local: false, worktree: null } }), ['Changes', 'Create pull request']],
  [
    'The origin remote is not on GitHub',
    stateWith({ repo: { ...repo, github: null }, branch: { ...branch, ahead: null } }),
    ['Terminal', 'Changes', 'Commit', 'Push'],
  ],
  [
    'Install the GitHub CLI',
    stateWith(),
    ['Terminal', 'Changes', 'Commit'],
    { gh: { installed: false, authenticated: false, account: null } },
  ],
  [
    'Sign the GitHub CLI in once',
    stateWith(),
    ['Terminal', 'Changes', 'Commit', 'Open terminal'],
    { gh: { installed: true, authenticated: false, account: null } },
  ],
  [
    'GitHub has not confirmed the sign-in',
    stateWith(),
    ['Terminal', 'Changes', 'Commit'],
    { gh: { installed: true, authenticated: false, unconfirmed: true, account: null } },
  ],
  ['Draft', stateWith(), ['Terminal', 'Changes', 'Commit'], { pr: { ...pr, state: 'DRAFT' } }],
  ['Merged', stateWith(), ['Terminal', 'Changes', 'Commit'], { pr: merged }],
  ['Merged', stateWith(), ['Terminal', 'Changes', 'Commit', 'Create pull request'], { pr: merged, isOutgrown: true }],
  ['Closed', stateWith(), ['Terminal', 'Changes', 'Commit', 'Create pull request'], { pr: { ...pr, state: 'CLOSED' } }],
])('where it says "%s", only possible actions are offered', async (text, state, offered, change) => {
  // The change is spread over the default lookup, so a row that names just `pr` keeps the
  // signed-in CLI.
  show({ 'taskgit:local-state': () => state, 'taskgit:github-state': () => ({ ...lookup, ...change }) });
  await screen.findByText(text, { exact: false });
  const usable = screen.getAllByRole<HTMLButtonElement>('button').filter(button => !button.disabled);
  // Buttons without text are left out. The comparison is exact, so an action too many fails a row
  // just as a missing one does.
  expect(usable.map(button => button.textContent).filter(Boolean)).toEqual(offered);
});

test('a late answer for one task is never shown for the next', async () => {
  // Each request leaves its resolver here, so the test can answer them in another order than they
  // were sent.
  const waiting: ((state: TaskLocalAnswer) => void)[] = [];
  const { rerender } = show({ 'taskgit:local-state': () => new Promise(resolve => waiting.push(resolve)) });
  rerender(<TaskGitSection task={taskOf(5)} />);
  // The second request belongs to task 5 and is answered first. The answer for task 4 then comes
  // late, with a branch that must not appear.
  await act(async () => waiting[1]!(stateWith({ branch: null })));
  await act(async () => waiting[0]!(stateWith()));
  expect(screen.queryByText('WEB-4')).toBeNull();
  // `getByText` throws if nothing matches, so it checks the text without an `expect`.
  screen.getByText('No branch for this task yet.');
});

test('a task that was shown before starts in the loading state', async () => {
  show({ 'taskgit:local-state': () => stateWith() });
  await screen.findByText('WEB-4');
  cleanup();
  // This request is never answered. If the branch name were on the screen now, it could come only
  // from what the first mount had left behind.
  show({ 'taskgit:local-state': () => new Promise<never>(() => {}) });
  expect(screen.queryByText('WEB-4')).toBeNull();
});

test('the error of a failed push stays when an earlier reload ends after it, and is told in a toast if the section is gone', async () => {
  const waiting: (() => void)[] = [];
  // The first answers come at once and have no remote branch, which the section shows as "local
  // only".
  const state = vi.fn<AllHandlers['taskgit:local-state']>(() => stateWith({ branch: { ...branch, remote: false } }));
  const push = vi.fn(() => Promise.reject(new Error('Refused.')));
  const errors = vi.spyOn(toast, 'error');
  const { rerender } = show({ 'taskgit:local-state': state, 'taskgit:push': push });
  await screen.findByText('local only');
  // This answer differs from the first one in that the branch is on origin. When "local only"
  // vanishes, the delayed answer has surely been drawn.
  const unpushed = stateWith({ branch: { ...branch, ahead: 1 } });
  // From here on, reads wait. The one that Refresh starts is thus still open when the push fails.
  state.mockImplementation(() => new Promise(resolve => waiting.push(() => resolve(unpushed))));
  await click('Refresh');
  await click('Push');
  await screen.findByText('Refused.');
  // Ends all waiting reads, also the one from before the push. Its success must not wipe out the
  // newer error.
  await act(async () => waiting.forEach(answer => answer()));
  expect(screen.queryByText('local only')).toBeNull();
  screen.getByText('Refused.');

  // The section is in sight and shows the error itself, so no toast is needed.
  expect(errors).not.toHaveBeenCalled();
  // Replaced when the push handler is called. The test has to wait for the second call before it
  // goes to another task, or it would run this empty function.
  let refuse = () => {};
  push.mockImplementation(() => new Promise((_, reject) => (refuse = () => reject(new Error('Refused again.')))));
  await click('Push');
  await waitFor(() => expect(push).toHaveBeenCalledTimes(2));
  rerender(<TaskGitSection task={taskOf(5)} />);
  await act(async () => refuse());
  // The user no longer sees task 4, so the toast has to name it, and it stays until it is
  // dismissed.
  expect(errors).toHaveBeenCalledWith(
    'Refused again.',
    expect.objectContaining({ description: 'WEB-4: Login', duration: Infinity }),
  );
});

/**
 * The titles of the error toasts that are open. Entries without a title and toasts of other types
 * are skipped.
 */
const refusals = () => toast.getToasts().flatMap(told => ('title' in told && told.type === 'error' ? [told.title] : []));

test('refused pushes of a task that is out of sight are told in one toast, until a later one succeeds', async () => {
  let end = () => {};
  // Set anew in each round before the click, as the handler returns whatever promise is here at
  // that moment.
  let outcome: Promise<{ branch: string }>;
  const state = stateWith({ branch: { ...branch, ahead: 1 } });
  const { rerender } = show({ 'taskgit:local-state': () => state, 'taskgit:push': () => outcome });
  // Removes what earlier tests have left, such as the lasting toast of the test above, which would
  // otherwise be counted.
  toast.dismiss();
  // Two refusals and then a success, for which null stands. The open errors should be "Refused.",
  // then just "Refused again.", then none.
  for (const reason of ['Refused.', 'Refused again.', null]) {
    outcome = new Promise((resolve, reject) => {
      end = () => (reason ? reject(new Error(reason)) : resolve({ branch: branch.name }));
    });
    // Back to task 4 for the next push. The section moves on to task 5 before the push ends, so
    // that its result comes while the task is out of sight.
    rerender(<TaskGitSection task={taskOf(4)} />);
    await click('Push');
    rerender(<TaskGitSection task={taskOf(5)} />);
    await act(async () => end());
    expect(refusals()).toEqual(reason ? [reason] : []);
  }
});

test('changes made elsewhere are shown after a failed push and after a Refresh, and coming back to the window loads nothing', async () => {
  let answer: PullRequestLookup = { ...lookup, pr };
  // The handlers below read `behind` and `answer` when they are called. Assigning to them acts
  // like a change made outside the app, which shows only after a new request.
  let behind = 0;
  const read = vi.fn<AllHandlers['taskgit:local-state']>(() => stateWith({ branch: { ...branch, ahead: 1, behind } }));
  const push = () => Promise.reject(new Error('Refused.'));
  show({ 'taskgit:local-state': read, 'taskgit:github-state': () => answer, 'taskgit:push': push });
  await screen.findByRole('button', { name: 'Merge' });
  // The window gets the focus, and the count of reads must stay at the one from mounting.
  fireEvent.focus(window);
  expect(read).toHaveBeenCalledTimes(1);
  // Set before the push, so that only a read after the failure can bring "2 behind". The error has
  // to stay beside the new state.
  behind = 2;
  await click('Push');
  await screen.findByText('2 behind');
  screen.getByText('Refused.');
  // Now GitHub's side changes. Refresh has to ask GitHub again too, and it also removes the old
  // error.
  answer = { ...lookup, pr: { ...pr, state: 'MERGED' } };
  await click('Refresh');
  await screen.findByText('Merged');
  expect(screen.queryByText('Refused.')).toBeNull();
});

test('what an agent did to the branch is shown when the tab comes to the front again', async () => {
  let changed = 0;
  const { rerender } = show({ 'taskgit:local-state': () => stateWith({ branch: { ...branch, changed } }) });
  await screen.findByText('WEB-4');
  const section = <TaskGitSection task={taskOf(4)} />;
  // False stands for a tab in the background. The change is made meanwhile, and the section has to
  // load it once the value is true again, without a click.
  rerender(<InSight value={false}>{section}</InSight>);
  changed = 2;
  rerender(<InSight value>{section}</InSight>);
  await screen.findByText('2 uncommitted');
});

test('a typed branch name is still there after Cancel', async () => {
  show({ 'taskgit:local-state': () => stateWith({ branch: null }) });
  await click('Create branch');
  // The name differs from the suggested "WEB-4", so a form that was filled in afresh would not
  // pass the last check.
  fireEvent.change(screen.getByLabelText('Branch name'), { target: { value: 'mine' } });
  await click('Cancel');
  await click('Create branch');
  screen.getByDisplayValue('mine');
});

test('changes made in one section of a task are shown in the other', async () => {
  // Both sections read this variable through the same handler, and the push sets it as a real push
  // would change origin.
  let remote = false;
  const push = () => {
    remote = true;
    return { branch: branch.name };
  };
  show({ 'taskgit:local-state': () => stateWith({ branch: { ...branch, remote } }), 'taskgit:push': push });
  // A second `render` makes a separate React root. The sections have no common parent in React
  // that could pass the news from one to the other.
  render(<TaskGitSection task={taskOf(4)} compact />, { wrapper: KitProvider });
  // Both must have shown the old state first. Then the push is made in one of them, and the text
  // has to go from both.
  await waitFor(() => expect(screen.getAllByText('local only')).toHaveLength(2));
  fireEvent.click(screen.getAllByRole('button', { name: 'Push' })[0]!);
  await waitFor(() => expect(screen.queryAllByText('local only')).toEqual([]));
});

test('while GitHub does not answer, the branch is shown and can be pushed, and no pull request is offered', async () => {
  let remote = false;
  const push = () => {
    remote = true;
    return { branch: branch.name };
  };
  // GitHub's answers are held back here while the local state is answered at once, so the two can
  // be seen to load independently.
  const waiting: ((state: PullRequestLookup) => void)[] = [];
  show({
    'taskgit:local-state': () => stateWith({ branch: { ...branch, remote } }),
    'taskgit:github-state': () => new Promise(resolve => waiting.push(resolve)),
    'taskgit:push': push,
  });
  await click('Push');
  await waitFor(() => expect(screen.queryByText('local only')).toBeNull());
  screen.getByText('Asking GitHub', { exact: false });
  // Disabled buttons are counted here, unlike in the table above. "Create pull request" must be
  // absent, not just unusable, while it is unknown whether there is one already.
  expect(
    screen
      .getAllByRole('button')
      .map(button => button.textContent)
      .filter(Boolean),
  ).toEqual(['Terminal', 'Changes', 'Commit']);
  // The push may have led to more than one request, so all of them are answered.
  await act(async () => waiting.forEach(answer => answer(lookup)));
  screen.getByRole('button', { name: 'Create pull request' });
});

test('a new pull request links to the task on its own server, and its text is there again if GitHub refuses it after Cancel', async () => {
  // The two servers have different addresses. The test task has the source "v4", so its link must
  // begin with `liveOrigin`.
  const info = { platform: 'linux', version: '1', serverOrigin: 'https://desktop', liveOrigin: 'https://v4' };
  let refuse = () => {};
  const create = () => new Promise<never>((_, reject) => (refuse = () => reject(new Error('Refused.'))));
  show({ 'taskgit:local-state': () => stateWith(), 'wb:info': () => info, 'taskgit:create-pr': create });
  // The button that opens the form and the one that sends it have the same name. This click opens
  // it, and the next click on that name sends it.
  await click('Create pull request');
  const body = await screen.findByDisplayValue('https://v4/view/task/u4', { exact: false });
  fireEvent.change(body, { target: { value: 'It mends the cart.' } });
  await click('Create pull request');
  // While the request runs, the fields are inert, so the text cannot differ from what was sent.
  expect(body.closest('[inert]')).not.toBeNull();
  // Leaves the form before GitHub has answered. The refusal that follows must still be shown in
  // the section, and the typed text must return when the form is opened again.
  await click('Cancel');
  await act(async () => refuse());
  await screen.findByText('Refused.');
  await click('Create pull request');
  await screen.findByDisplayValue('It mends the cart.');
  await click('Cancel');
});

test('a merge includes the pull request as it was when the dialog opened, and a refusal shows what is new', async () => {
  // Refuses each merge as if commits had been added to the pull request since it was read.
  const merge = vi.fn<AllHandlers['taskgit:merge']>(() => Promise.reject(new Error(NEW_COMMITS)));
  let answer: PullRequestLookup = { ...lookup, pr: { ...pr, headSha: 'seen' } };
  let ahead = 0;
  const state = () => stateWith({ branch: { ...branch, ahead } });
  show({ 'taskgit:local-state': state, 'taskgit:github-state': () => answer, 'taskgit:merge': merge });
  const begin = await screen.findByRole('button', { name: 'Merge' });
  // A commit is made after the section was drawn but before the dialog opens, so the dialog has to
  // read the state again to know of it.
  ahead = 1;
  fireEvent.click(begin);
  const dialog = within(screen.getByRole('dialog'));
  fireEvent.click(dialog.getByRole('button', { name: 'Merge' })); // this is too early: the new commit is not shown yet
  await dialog.findByText('GitHub lacks 1 commit of this branch, which will not be merged.');
  // Waits until the dialog has the fresh state. The early click above must not have been kept and
  // sent then.
  await dialog.findByRole('button', { name: 'Merge', busy: false });
  expect(merge).not.toHaveBeenCalled();
  // The new title makes it visible when the section has loaded the changed pull request.
  answer = { ...lookup, pr: { ...pr, headSha: 'pushed', title: 'More' } };
  const mergeAgain = () => fireEvent.click(dialog.getByRole('button', { name: 'Merge' }));
  mergeAgain();
  await dialog.findByText(NEW_COMMITS);
  await screen.findByText('More');
  mergeAgain();
  // The second attempt still sends "seen" and not "pushed", although the newer commit is known by
  // then. An open dialog merges just the commit with which it was opened, so nothing gets in that
  // the user has not agreed to.
  await waitFor(() => expect(merge.mock.calls.map(([, { headSha }]) => headSha)).toEqual(['seen', 'seen']));
});

test('a merge that GitHub has only queued is not shown as merged, and no section offers it while GitHub is being asked', async () => {
  const [success, info] = [vi.spyOn(toast, 'success'), vi.spyOn(toast, 'info')];
  // Returns the pull request still open, which is how a queued merge looks.
  const merge = vi.fn(() => pr);
  show({
    'taskgit:local-state': () => stateWith(),
    'taskgit:github-state': () => (merge.mock.calls.length > 0 ? new Promise<never>(() => {}) : { ...lookup, pr }),
    'taskgit:merge': merge,
  });
  // The second section must stop offering the merge as well. GitHub's state is never answered
  // after the merge, so both sections remain in the time of waiting.
  render(<TaskGitSection task={taskOf(4)} compact />, { wrapper: KitProvider });
  await waitFor(() => expect(screen.getAllByRole('button', { name: 'Merge' })).toHaveLength(2));
  fireEvent.click(screen.getAllByRole('button', { name: 'Merge' })[0]!);
  // The search is limited to the dialog, because the sections have buttons of the same name. It
  // waits until the button is no longer busy.
  fireEvent.click(await within(await screen.findByRole('dialog')).findByRole('button', { name: 'Merge', busy: false }));
  await waitFor(() => expect(info).toHaveBeenCalled());
  expect(success).not.toHaveBeenCalled();
  await waitFor(() => expect(screen.queryAllByRole('button', { name: 'Merge' })).toEqual([]));
});

test('the follow-up task of a failing check is not offered again until that task is closed or deleted, whoever created it', async () => {
  const check = (name: string) => ({ name, workflow: null, state: 'FAILURE', bucket: 'fail' as const, link: null });
  const failing = { ...pr, checks: { ...checks, failed: 2 } };
  // The title ties a subtask to its check. In this test, a `legend` of 1 is an open task and 3 is
  // a closed one.
  const followUp = (name: string, id: number, legend: number) => ({
    title: `Fix failing check: ${name}`,
    id,
    case_no: id,
    legend,
  });
  // The request that creates the follow-up is answered with task 9 for the check "lint".
  fakeQv({
    'api:request': () => ({ ok: true, status: 200, data: followUp('lint', 9, 1) }),
    'taskgit:local-state': () => stateWith(),
    'taskgit:github-state': () => ({ ...lookup, pr: failing }),
    'taskgit:pr-checks': () => ({ available: true, reason: null, checks: [check('unit'), check('lint')] }),
  });
  // The open follow-up of "unit" is always among the subtasks. The arguments are those of "lint".
  const sectionWith = (...lint: object[]) => (
    <TaskGitSection task={{ ...taskOf(4), subtasks: [followUp('unit', 7, 1), ...lint] } as TaskDetail} />
  );
  // The follow-up of "lint" is closed at first, so only #7 is shown and "lint" can get a new one.
  const { rerender } = render(sectionWith(followUp('lint', 8, 3)), { wrapper: KitProvider });
  const followUps = () => screen.queryAllByText(/^Follow-up #/).map(({ textContent }) => textContent);
  await screen.findByText('Follow-up #7');
  expect(followUps()).toHaveLength(1);

  // The query would throw if two buttons matched, so this also shows that "unit" is not offered
  // again.
  fireEvent.click(screen.getByRole('button', { name: /Create follow-up task/ }));
  await screen.findByText('Follow-up #9');
  // The reloaded task now contains #9, but under another title. It must still count as the
  // follow-up, although the title no longer names the check.
  rerender(sectionWith({ ...followUp('lint', 9, 1), title: 'Mend the linter' }));
  expect(followUps()).toHaveLength(2);
  // First #9 is closed, then it is missing as if deleted. In both cases its link has to go, even
  // though it was created from this section.
  for (const subtasks of [[followUp('lint', 9, 3)], []]) {
    rerender(sectionWith(...subtasks));
    expect(followUps()).toEqual(['Follow-up #7']);
  }
});

test('the checks stay while newer ones are loaded, and do not change while the pointer moves over them', async () => {
  vi.useFakeTimers();
  // Registered at once, so that later tests get real timers even if this one fails.
  onTestFinished(() => void vi.useRealTimers());
  // Moves the fake clock and lets React draw what follows. With 0 ms it just lets promises settle.
  // The `findBy` queries wait with timers, so this test uses `getBy` after a pass.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  async function refresh(): Promise<void> {
    fireEvent.click(screen.getByRole('button', { name: 'Refresh' }));
    await pass(0);
  }
  const check = (bucket: CheckBucket) => ({ name: 'unit', workflow: null, state: '', bucket, link: null });
  // The answers about checks are given by hand. The index is the order of the requests: 0 from
  // mounting, 1 from the first refresh.
  const answers: ((bucket: CheckBucket) => void)[] = [];
  let pending = 1;
  show({
    'taskgit:local-state': () => stateWith(),
    'taskgit:github-state': () => ({ ...lookup, pr: { ...pr, checks: { ...checks, pending } } }),
    'taskgit:pr-checks': () =>
      new Promise(resolve => answers.push(bucket => resolve({ available: true, reason: null, checks: [check(bucket)] }))),
  });
  await pass(0);
  answers[0]!('pending');
  await pass(0);
  pending = 2;
  await refresh();
  // The second request is still open, and the check from the first answer has to remain instead of
  // a loading state.
  screen.getByRole('img', { name: 'Pending' });
  // The pointer is over the section when the failed check arrives. A list that changed now could
  // put another button under it.
  fireEvent.pointerMove(screen.getByRole('button', { name: 'Merge' }));
  answers[1]!('fail');
  // After 900 ms the old check is still there, and after 1000 ms the new one is drawn, as the
  // pointer has rested for long enough.
  await pass(900);
  screen.getByRole('img', { name: 'Pending' });
  await pass(100);
  screen.getByRole('button', { name: /Create follow-up task/ });

  // A new commit has no checks at first, and the failed one belonged to the old commit.
  for (pending of [0, 1]) await refresh();
  // The requests of these refreshes are not answered. The count comes from the pull request
  // itself, and the failed check must not be kept until the list arrives.
  screen.getByText('1 pending');
  expect(screen.queryByRole('button', { name: /Create follow-up task/ })).toBeNull();
});

test("the first files without a conflict are committed but no nested repository and nothing just taken out of git, and a failed push still leaves a comment on the task's server", async () => {
  const errors = vi.spyOn(toast, 'error');
  // The letters are those of git's short status: "?" makes a file untracked and "U" makes it
  // conflicted.
  const entry = (path: string, index: string, worktree: string) =>
    ({ path, index, worktree, untracked: index === '?', conflicted: index === 'U' }) as StatusEntry;
  // The same path twice: deleted in the index and untracked on disk. That is a file just taken out
  // of git, and committing it would put it back.
  const twice = [entry('.env', 'D', ' '), entry('.env', '?', '?')];
  const free = [entry('a', ' ', 'M'), entry('gone', 'D', ' '), entry('c', '?', '?')];
  // Files that must not be chosen come first. With a limit of 2 paths, "a" and "gone" are the
  // first free ones, and "c" no longer fits.
  const files = [entry('conflict', 'U', 'U'), entry('nested/', '?', '?'), ...twice, ...free];
  const commit = vi.fn<AllHandlers['taskgit:commit']>(() => ({
    branch: 'WEB-4',
    commit: 'abc',
    pushed: false,
    pushError: 'Offline',
  }));
  const request = vi.fn<AllHandlers['api:request']>(() => ({ ok: true, status: 200, data: { success: true, data: {} } }));
  show({
    'taskgit:local-state': () => stateWith({ branch: { ...branch, ahead: 1 } }),
    'taskgit:push': () => ({ branch: 'WEB-4' }),
    'taskgit:status': () => ({ branch: 'WEB-4', files, unavailable: null, limits: { maxMessage: 99, maxPaths: 2 } }),
    'taskgit:commit': commit,
    'api:request': request,
  });
  await click('Commit');
  const dialog = within(await screen.findByRole('dialog'));
  // "a" is ticked from the start, and this click takes it out. "Choose all files" is then
  // unticked, and a click on it has to bring "a" back.
  fireEvent.click(await dialog.findByRole('checkbox', { name: 'a', checked: true }));
  fireEvent.click(dialog.getByRole('checkbox', { name: 'Choose all files', checked: false }));
  dialog.getByRole('checkbox', { name: 'a', checked: true });
  fireEvent.change(await screen.findByLabelText('Commit message'), { target: { value: ' Subject\n\nBody ' } });
  fireEvent.click(screen.getByRole('checkbox', { name: 'Post the commit to the task as a comment' }));
  await click('Commit and push');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  // The deleted file goes into `removals`, apart from the paths, and the message has lost its
  // outer spaces.
  expect(commit.mock.calls[0]![2]).toEqual({ paths: ['a'], removals: ['gone'], message: 'Subject\n\nBody', push: true });
  const untilRead = expect.objectContaining({ description: 'WEB-4: Login', duration: Infinity });
  // One toast tells both that the commit exists and that the push failed. It stays open, as the
  // dialog is closed by then.
  expect(errors.mock.calls).toEqual([['The commit was made, but the push failed: Offline', untilRead]]);
  // The comment goes to the server of the task. It has just the first line of the message, and its
  // 2 files are one path and one removal.
  expect(request.mock.calls[0]![0]).toMatchObject({
    source: 'v4',
    body: { body: '<p>Committed abc on WEB-4: Subject (2 files)</p>' },
  });
  // This push succeeds, so the error about the earlier one is out of date and has to go.
  await click('Push');
  await waitFor(() => expect(refusals()).toEqual([]));
});

test('newer lists of files keep what is left out of a commit and what is added to it, until all files are chosen', async () => {
  const entry = (path: string, index = ' ') => ({ path, index, worktree: 'M' }) as StatusEntry;
  let files = [entry('.env', '?'), entry('a'), entry('lib/')];
  const limits = { maxMessage: 99, maxPaths: 9 };
  const status = () => ({ branch: 'WEB-4', files, unavailable: null, limits });
  const { rerender } = show({ 'taskgit:local-state': () => stateWith(), 'taskgit:status': status });
  await click('Commit');
  const dialog = within(await screen.findByRole('dialog'));
  const list = () => within(dialog.getByRole('group', { name: 'Files' }));
  // The names of the ticked files in the order of the list. "Choose all files" is outside the
  // group and is not among them.
  const ticked = () =>
    list()
      .queryAllByRole('checkbox', { checked: true })
      .map(box => box.getAttribute('aria-label'));
  const toggle = (name: string) => fireEvent.click(dialog.getByRole('checkbox', { name }));
  // The last file of the newer list must not be in the list before it, or the wait would end
  // before the new list is drawn.
  async function refresh(...newer: StatusEntry[]): Promise<void> {
    files = newer;
    fireEvent.click(dialog.getByRole('button', { name: 'Refresh' }));
    await dialog.findByRole('checkbox', { name: newer.at(-1)!.path });
  }
  await dialog.findByRole('checkbox', { name: '.env' });
  // ".env" was ticked and is now left out. "lib/" was not, as a path that ends with a slash is not
  // chosen by itself, and is now added.
  toggle('.env');
  toggle('lib/');
  // Both files are missing from this list and return in the next one, with another status for
  // ".env". The choices about them have to survive that, while the new "c" is ticked by default.
  await refresh(entry('a'), entry('b'));
  await refresh(entry('.env', 'A'), entry('a'), entry('lib/'), entry('c'));
  expect(ticked()).toEqual(['a', 'lib/', 'c']);
  // The same task with a new title must not reset the choices.
  rerender(<TaskGitSection task={{ ...taskOf(4), title: 'Renamed' }} />);
  await dialog.findByRole('checkbox', { name: '.env' });
  expect(ticked()).toEqual(['a', 'lib/', 'c']);
  // Choosing all ends the single choices: ".env" is in again, and "lib/" is out, as it has to be
  // added by hand.
  toggle('Choose all files');
  expect(ticked()).toEqual(['.env', 'a', 'c']);
  // The second click unticks everything. After that, just "a" is added, and the new file "d" must
  // not be ticked by itself.
  toggle('Choose all files');
  toggle('a');
  await refresh(entry('.env', 'A'), entry('a'), entry('d'));
  expect(ticked()).toEqual(['a']);
});

test('a commit shows in the section before its dialog closes, and takes only its own message with it', async () => {
  let changed = 1;
  // After the commit, reads of the local state wait here. The comments to the task wait in the
  // list below, so each step after a commit can be ended separately.
  const reads: (() => void)[] = [];
  const comments: (() => void)[] = [];
  // Replaced with each request for the files, so it answers the latest one.
  let listFiles = () => {};
  const limits = { maxMessage: 99, maxPaths: 2 };
  const state = () =>
    stateWith({ branch: { ...branch, changed, lastCommit: { hash: changed ? 'a1' : 'b2', subject: 'Work', when: 'now' } } });
  const files = [{ path: 'a', index: ' ', worktree: 'M' }] as StatusEntry[];
  show({
    'taskgit:local-state': () => (changed ? state() : new Promise(resolve => reads.push(() => resolve(state())))),
    'taskgit:status': () =>
      new Promise(resolve => (listFiles = () => resolve({ branch: 'WEB-4', files, unavailable: null, limits }))),
    'taskgit:commit': () => {
      // From now on the state has no uncommitted files and another last commit, but the section
      // learns of it only through a new read.
      changed = 0;
      return { branch: 'WEB-4', commit: 'abc', pushed: false, pushError: null };
    },
    'api:request': () =>
      new Promise(resolve => comments.push(() => resolve({ ok: true, status: 200, data: { success: true, data: {} } }))),
  });
  await click('Commit');
  fireEvent.change(await screen.findByLabelText('Commit message'), { target: { value: 'Subject' } });
  await act(async () => listFiles());
  const post = screen.queryByRole('checkbox', { name: 'Post the commit to the task as a comment', checked: false });
  if (post) fireEvent.click(post); // otherwise an earlier test has ticked it
  // The section has a button of the same name, so the search is limited to the dialog.
  const commit = () => fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Commit' }));
  async function close(): Promise<void> {
    fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  }
  commit();
  // The commit is made, but its comment is still being sent. The dialog is closed at this point,
  // and the rest goes on without it.
  await waitFor(() => expect(comments).toHaveLength(1));
  await close();
  await click('Commit');
  // Typed while the first commit is still finishing. Its end may clear "Subject", but not this
  // text.
  fireEvent.change(await screen.findByLabelText('Commit message'), { target: { value: 'The next one' } });
  await act(async () => comments[0]!());
  await waitFor(() => expect(reads).toHaveLength(1));
  await act(async () => reads[0]!());
  // The section shows the commit as soon as the read is answered.
  expect(screen.queryByText('1 uncommitted')).toBeNull();
  await close();
  await click('Commit');
  const useEarlier = await screen.findByRole('button', { name: 'Use it' });
  // `fireEvent` returns false if a handler has prevented the default action, which for a pressed
  // mouse button would move the focus.
  expect(fireEvent.mouseDown(useEarlier)).toBe(false); // the message keeps the focus
  fireEvent.click(useEarlier);
  await screen.findByDisplayValue('The next one');
  await act(async () => listFiles());
  commit();
  await waitFor(() => expect(comments).toHaveLength(2));
  await act(async () => comments[1]!());
  await waitFor(() => expect(reads).toHaveLength(2));
  // The comment is sent, but the read is still open. If the dialog closed now, the section behind
  // it would show the old state for a moment.
  screen.getByRole('dialog');
  await act(async () => reads[1]!());
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

test('while a commit outlasts its dialog, none opens that would list its files, and its message is there again if it fails', async () => {
  const files = [{ path: 'a', index: ' ', worktree: 'M' }] as StatusEntry[];
  // Replaced when the commit is requested, so that the test can let it fail long after the dialog
  // has been closed.
  let end = () => {};
  show({
    'taskgit:local-state': () => stateWith(),
    'taskgit:status': () => ({ branch: 'WEB-4', files, unavailable: null, limits: { maxMessage: 99, maxPaths: 2 } }),
    'taskgit:commit': () => new Promise((_, reject) => (end = () => reject(new Error('Refused.')))),
  });
  await click('Commit');
  const message = await screen.findByLabelText('Commit message');
  fireEvent.change(message, { target: { value: 'Mend the cart' } });
  fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Commit' }));
  // The message is inert while its commit runs, so it stays as it was sent.
  expect(message.closest('[inert]')).not.toBeNull();
  await click('Cancel');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  // The commit is still running, and a new dialog would list files that it is about to take. The
  // click must therefore open nothing.
  await click('Commit');
  expect(screen.queryByRole('dialog')).toBeNull();
  await act(async () => end());
  // Waits until the failed commit has released the button. The click then opens the dialog with
  // the message that was not used.
  fireEvent.click(await screen.findByRole('button', { name: 'Commit', busy: false }));
  await screen.findByDisplayValue('Mend the cart');
});

test('the requested comparison is shown, even if it is empty', async () => {
  // Only the comparison with the base has a file. The answer repeats the requested mode, so the
  // dialog can tell which comparison it got.
  const diff: AllHandlers['taskgit:diff'] = (_project, _task, mode) => ({
    mode: mode as DiffMode,
    files: mode === 'branch' ? [{ path: 'a.ts' } as ChangedFile] : [],
    diff: '',
    base: 'main',
    branch: 'WEB-4',
    unavailable: null,
    truncated: false,
  });
  // One uncommitted file is reported, yet the comparison finds none, as if it had been committed
  // meanwhile. The dialog must say so and not switch to the other comparison by itself.
  show({ 'taskgit:local-state': () => stateWith({ branch: { ...branch, changed: 1 } }), 'taskgit:diff': diff });
  await click('Changes');
  await screen.findByText('No uncommitted changes.');
  fireEvent.click(screen.getByRole('radio', { name: 'Branch vs base' }));
  await screen.findByText('1 file changed', { exact: false });
});
