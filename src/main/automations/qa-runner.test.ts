/*
 * Runs the QA runner against a git repository from the test helpers, with the server's queue, the
 * clock, the user and the window replaced by one mutable `world` object. A test changes `world`
 * between checks, and the clock moves only when it does. Start requests are collected instead of
 * reaching a page; `report` then answers in the page's place, which turns a sent commit into a
 * tested or a failed one. Tests that need only the queue or the status pass no folder, so their
 * checks stop before git.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { githubRepository } from '../../../dev/test-repository.js';
import type { ApiResult } from '../../contract/data.js';
import type { QaStartRequest } from '../../contract/qa.js';
import { openSettings } from '../settings.js';
import { createQaRunner } from './qa-runner.js';

const MINUTE = 60_000;
const BRANCH = 'WEB-7-login';
/**
 * `p-web` is the only key that `projectFolder` links to a folder, so an entry with another one is
 * counted in `queued` but passed over.
 */
const queued = (id: number, project = 'p-web') => ({
  task: { id, uniq_id: `u${id}`, key: `WEB-${id}`, title: 'Login', project_uniq_id: project },
  profile: { id: 3 },
});
const queueOf = (...data: unknown[]): ApiResult => ({ ok: true, status: 200, data: { data } });

function runnerIn(folder: string | null) {
  const settings = openSettings(join(newFolder(), 'settings.json'));
  settings.set({ signedIn: true, qaAutoRun: true });
  const world = { now: 0, person: 'ann', hasWindow: true, requests: 0, queue: queueOf(queued(7), queued(8, 'p-unlinked')) };
  const starts: QaStartRequest[] = [];
  const runner = createQaRunner({
    settings,
    async request() {
      world.requests++;
      return world.queue;
    },
    projectFolder: key => (key === 'p-web' ? folder : null),
    person: () => world.person,
    hasWindow: () => world.hasWindow,
    // `check` does not await `push`, but this body runs synchronously, so `starts` is complete
    // when the check ends.
    push: async (_, start) => void starts.push(start as QaStartRequest),
    now: () => world.now,
  });
  /** Runs a check, and returns the commits that the page is asked to test. */
  async function check() {
    await runner.runQaCheckNow();
    return starts.splice(0).map(({ sha }) => sha);
  }
  const report = (sha: string, error: string | null = null) => runner.qaLaunched({ taskId: 7, sha, ok: !error, error });
  return { runner, settings, world, check, report };
}

/** The task's branch is a colleague's, so this machine learns of it only by fetching. */
async function pullRequestOfColleague() {
  const { origin, repo, clone } = await githubRepository();
  const colleague = clone();
  colleague.git('switch', '--quiet', '-c', BRANCH);
  function push(text: string): string {
    const sha = colleague.commit(text, { 'login.txt': text });
    colleague.git('push', '--quiet', 'origin', BRANCH);
    return sha;
  }
  const first = push('First');
  const pull = await origin.open({ title: 'Login', head: BRANCH, author: 'bob' });
  return { origin, repo, pull, first, push, ...runnerIn(repo.folder) };
}

test('each newest commit of a pull request is tested once, and counts as tested only when the page confirms the start', async () => {
  const { runner, settings, world, check, report, first, push } = await pullRequestOfColleague();
  expect(await check()).toEqual([first]);
  expect(report(first, 'No such tool.').error).toBe('No such tool.');
  // The failure was reported at time 0, and 14 minutes is less than the 15 of `RETRY_MS`. One
  // minute later the difference equals the limit, and the commit is due again.
  world.now += 14 * MINUTE;
  expect(await check()).toEqual([]);
  world.now += MINUTE;
  expect(await check()).toEqual([first]);

  const second = push('Second');
  expect(await check()).toEqual([second]);
  // The start of `second` is pending without a `failedAt`, so no waiting time applies and it is
  // sent again.
  expect(await check(), 'the page could not start it yet').toEqual([second]);
  expect(report(first).started).toEqual([]);
  // Ids 8 to 507 fill the limit of 500, and the report for task 7 makes 501, so one must go. Tasks
  // 7 and 8 are in the queue and are kept; 9 is the lowest id that is not.
  settings.set({ qaRuns: Object.fromEntries(Array.from({ length: 500 }, (_, at) => [at + 8, 'older'])) });
  report(second);
  expect(runner.qaStatus()).toMatchObject({ queued: 2, error: null, started: [{ taskKey: 'WEB-7', pr: { headSha: second } }] });
  expect(Object.keys(settings.get('qaRuns')!).slice(0, 3), 'the queued tasks stay').toEqual(['7', '8', '10']);
  world.now += 60 * MINUTE;
  expect(await check()).toEqual([]);
});

test('the pull requests that have waited longest are sent first, so that frequent pushes to one task hold back no other', async () => {
  const { origin, repo, world, check, report, first, push } = await pullRequestOfColleague();
  const branch = 'WEB-9-search';
  repo.git('switch', '--quiet', '-c', branch);
  const other = repo.commit('Search', { 'search.txt': '' });
  repo.git('push', '--quiet', 'origin', branch);
  await origin.open({ title: 'Search', head: branch, author: 'bob' });
  world.queue = queueOf(queued(7), queued(9));
  expect(await check()).toEqual([first, other]);
  report(first);
  const second = push('Second');
  // The confirmed start has left `pending`, which now holds only task 9, so that goes first and
  // task 7 is added behind it. Sending 9 once more keeps its place in the Map, so the next check
  // gives the same order.
  expect(await check()).toEqual([other, second]);
  expect(await check()).toEqual([other, second]);
});

test('an entry without its task holds back none of the others, and stays an error when these have started', async () => {
  const { runner, world, check, report, first } = await pullRequestOfColleague();
  const error = 'The QA queue holds an entry without its task.';
  world.queue = queueOf({ profile: { id: 3 } }, queued(7));
  expect(await check()).toEqual([first]);
  expect(runner.qaStatus()).toMatchObject({ queued: 2, error });
  // A confirmed start derives the error from the queue again rather than clearing it: two entries
  // are listed, one is readable.
  expect(report(first)).toMatchObject({ started: [{ taskKey: 'WEB-7' }], error });
});

test("nothing starts for a draft, for a fork's commit, or without a window, but it does in a clone of a single branch", async () => {
  const { runner, world, check, origin, repo, pull, first } = await pullRequestOfColleague();
  // A default fetch now brings only `main`, so the start at the end depends on the task keys that
  // `check` passes to `fetchOrigin`.
  repo.git('remote', 'set-branches', 'origin', 'main');
  pull.draft = true;
  expect(await check()).toEqual([]);
  pull.draft = false;

  // The fork's branch has the same name but another head commit. If this pull request is the one
  // chosen for the task, `openPullRequest` sees that the tip on origin differs from `headSha`.
  const sameName = { title: 'Same name', head: BRANCH, headCommit: 'e'.repeat(40), fromFork: true };
  await origin.open({ ...sameName, author: 'ann-lee' });
  expect(await check()).toEqual([]);
  origin.pulls.pop();
  await origin.open({ ...sameName, author: 'eve' });

  // The missing window ends the check before the start is put in `pending`, so the same commit is
  // due at once when a window is back.
  world.hasWindow = false;
  expect(await check()).toEqual([]);
  expect(runner.qaStatus().error).toBe('Open the Quorvel window so QA agents can start.');
  world.hasWindow = true;
  expect(await check()).toEqual([first]);
});

test('the queue is asked only while the runner is on, the user signed in and no other check under way', async () => {
  const { runner, settings, world, check } = runnerIn(null);
  for (const off of ['qaAutoRun', 'signedIn']) {
    settings.set({ [off]: false });
    await check();
    settings.set({ [off]: true });
  }
  expect(runner.qaStatus().lastCheck).toBeNull();
  // `running` is set before the first await, so the second call returns without a request.
  await Promise.all([check(), check()]);
  expect(world.requests).toBe(1);
});

test('the runner works only for the user who has turned it on, since its agents act in the name of the signed-in user', async () => {
  const { runner, world, check } = runnerIn(null);
  expect(runner.setQaAutoRun(true).enabled).toBe(true);
  world.person = 'bo';
  await check();
  // The one request comes from the check that `setQaAutoRun` itself starts while ann is signed in.
  expect([runner.qaStatus().enabled, world.requests]).toEqual([false, 1]);
  world.person = 'ann';
  expect(runner.qaStatus().enabled).toBe(true);
});

test.each([
  [{ ok: false, status: 500, data: null, error: 'Down.' }, 'Down.'],
  [{ ok: false, status: 500, data: null }, 'Could not read the QA queue.'],
  [queueOf({ profile: { id: 3 } }), 'The QA queue holds an entry without its task.'],
])('a queue that cannot be read is an error until the next good check: %j', async (answer, error) => {
  const { runner, world, check } = runnerIn(null);
  world.queue = answer;
  await check();
  expect(runner.qaStatus().error).toBe(error);
  world.queue = queueOf();
  await check();
  expect(runner.qaStatus().error).toBeNull();
});
