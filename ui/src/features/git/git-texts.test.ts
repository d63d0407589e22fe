// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ChangedFile, StatusEntry } from '#contract/taskgit.js';
import type { TaskDetail } from '../../api/tasks.js';
import { changeLineNumber, diffReasonText } from './diff.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';
import { changeStateText, readPostCommitToTask, writePostCommitToTask } from './commits.js';
import { checkKey, followUpTaskTitle, pullRequestState } from './pull-requests.js';

/**
 * Each row below overrides some of these fields; left as it is, the entry is a file with changes
 * both in the index and in the worktree.
 */
const entry = { conflicted: false, untracked: false, staged: true, unstaged: true, index: 'M', worktree: 'D' } as StatusEntry;

// The last row sets two flags at once and so fixes their order: a conflict wins over an untracked
// file.
test.each([
  [{}, 'staged M, unstaged D'],
  [{ staged: false }, 'unstaged D'],
  [{ unstaged: false }, 'staged M'],
  [{ untracked: true }, 'new'],
  [{ untracked: true, conflicted: true }, 'conflict'],
])('a changed file with %j reads "%s"', (change, text) => {
  expect(changeStateText({ ...entry, ...change })).toBe(text);
});

// The first row fixes that binary wins over omitted. The rows with status M show that `cut`
// matters just for a file that was not parsed.
test.each([
  [{ binary: true, omitted: true }, true, 'Binary file not shown.'],
  [{ omitted: true }, true, 'The diff of this file is too large to show here.'],
  [{ status: 'R' }, true, 'Renamed without content changes.'],
  [{ status: 'M', cut: true }, true, 'No content changes.'],
  [{ status: 'M', cut: true }, false, 'Not shown (change set truncated).'],
  [{ status: 'M' }, false, 'The diff of this file is too large to show here.'],
])('in place of the diff of a file with %j, parsed %s: "%s"', (file, parsed, text) => {
  expect(diffReasonText(file as ChangedFile, parsed)).toBe(text);
});

// An unchanged line has both numbers, 5 and 8, and has to give the new one.
test('a review note names the line where it stands, or where it stood', () => {
  expect([
    changeLineNumber({ type: 'insert', lineNumber: 8 }),
    changeLineNumber({ type: 'delete', lineNumber: 5 }),
    changeLineNumber({ type: 'normal', oldLineNumber: 5, newLineNumber: 8 }),
  ]).toEqual([8, 5, 8]);
});

test('a check that fails names its task after itself and its workflow', () => {
  expect(followUpTaskTitle({ workflow: 'build', name: 'build' })).toBe('Fix failing check: build');
  expect(followUpTaskTitle({ workflow: 'CI', name: 'build' })).toBe('Fix failing check: CI / build');
  // The spread counts code points, while `length` would count each of these emoji as 2. The text
  // before them takes 24 of the 255 characters, which leaves room for 231 of the 300.
  expect([...followUpTaskTitle({ workflow: 'CI', name: '🙂'.repeat(300) })]).toHaveLength(255);
  // Put together with plain quotes and commas, both pairs would read the same, so this holds only
  // if the key escapes the quotes.
  expect(checkKey({ workflow: 'a', name: 'b","c' })).not.toBe(checkKey({ workflow: 'a","b', name: 'c' }));
  expect([pullRequestState('DRAFT').label, pullRequestState('QUEUED').label]).toEqual(['Draft', 'QUEUED']);
});

test('a task without a short project name is known to git by its ids alone', () => {
  const task = { id: 4, uniq_id: 'u4', case_no: 12, title: 'Fix login', project: { short_name: 'ALP' } } as TaskDetail;
  const identity = { taskUniqId: 'u4', taskId: 4, caseNo: 12, title: 'Fix login' };
  // The key is made of the short name and `case_no`, hence 12 and not the id 4.
  expect(toTaskIdentity(task)).toEqual({ ...identity, taskKey: 'ALP-12' });
  // `toEqual` ignores properties that are undefined, so the key may be absent or undefined here.
  expect(toTaskIdentity({ ...task, project: { ...task.project, short_name: '' } })).toEqual(identity);
});

test('whether commits are told on the task is remembered, and off where nothing can be stored', () => {
  // This has to come before the first write, since it checks the default.
  expect(readPostCommitToTask()).toBe(false);
  writePostCommitToTask(true);
  expect(readPostCommitToTask()).toBe(true);
  // With null in place of the storage, neither call may throw, and the read falls back to false
  // although true was stored before.
  vi.stubGlobal('localStorage', null);
  writePostCommitToTask(true);
  expect(readPostCommitToTask()).toBe(false);
  vi.unstubAllGlobals();
});
