/*
 * Drives the collector's engine with transcripts, hook events and databases made for each test,
 * and checks what it lists, stores and uploads. Records are appended to files in a temporary home;
 * they show in `list` after a `scan`, while `applyHook` changes a session directly. `flush` hands
 * the changes to a `send` function, which a test can replace to refuse, delay or lose an upload.
 * What outlives an engine is in its state file, so `restart` gives a second engine that goes on
 * from there. Many tests pass their own `now`, and move time by changing a variable.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { checkoutAt } from '../../../dev/github/checkout.js';
import { localRepository } from '../../../dev/test-repository.js';
import { answered, asked, jsonLines, trackedHome } from '../../../dev/test-tracking.js';
import { createBranch } from '../git/task/create-branch.js';
import { IDLE_AFTER_MS } from './constants.js';
import type { CollectorEngine } from './engine.js';
import { sessionUuid } from './session.js';
import { resolveTaskRef } from './task-ref.js';
import type { BatchOutcome, IngestBatch } from './upload.js';
import { createWorkspaces } from './workspaces.js';

async function scanned(engine: CollectorEngine) {
  await engine.scan();
  return engine.list();
}
/**
 * The messages have amounts such as 1, 20 and 300, so that a sum tells which of them were counted:
 * 21 is the first two, and 41 would mean that the second counted twice.
 */
const outputs = async (engine: CollectorEngine) => (await scanned(engine)).map(session => session.tokensOutput);
/**
 * Spread this into a record after its other fields, or pass it as the extra ones, to set the time
 * at which it was written.
 */
const at = (time: number) => ({ timestamp: new Date(time).toISOString() });
/**
 * `more` comes last, so a test can also replace the session or the folder.
 */
const hook = (event: string, more: object = {}) => ({ session_id: 's1', hook_event_name: event, cwd: '/code/shop', ...more });

// The id depends on nothing but the tool and its own session id. The literal value pins the
// derivation: if it changed, known sessions would reach the server as new ones.
test('a session has the same uuid on every machine', () => {
  expect(sessionUuid('codex', 'abc')).toBe('0cf2bc21-49e1-58f3-80d5-71055b917497');
});

describe('reading transcripts', () => {
  test('a half-written line is left for later, and corrupt lines or random bytes are skipped', async () => {
    const { engine, claude, append } = trackedHome();
    append('.claude/projects/shop/noise.jsonl', randomBytes(50_000));
    const file = claude('s1', answered('m1', 1));
    const line = jsonLines(answered('m2', 20));
    // Three kinds of bad line, namely broken JSON, `null` and an array, and then the first 40
    // characters of a good one without a line break.
    appendFileSync(file, `{"type":"assist\nnull\n[1]\n${line.slice(0, 40)}`);
    // The random bytes in the other file must not produce a session either, so the list has one
    // entry.
    expect(await outputs(engine)).toEqual([1]);
    appendFileSync(file, line.slice(40));
    expect(await outputs(engine)).toEqual([21]);
    // A scan that finds nothing new must leave the total alone.
    expect(await outputs(engine)).toEqual([21]);
  });

  test('lines that cross a chunk, or are longer than one, count once', async () => {
    const { engine, claude } = trackedHome();
    // `é` takes two bytes in UTF-8, so a chunk may also end in the middle of a character. The
    // longest line has about 6 MB.
    const sizes = [700_000, 700_000, 3_000_000, 10];
    claude('s1', ...sizes.map((size, i) => answered(`m${i}`, 1, { padding: 'é'.repeat(size) })));
    expect(await outputs(engine)).toEqual([4]);
  });

  // The first scan has counted 321. The position that it reached now lies behind the end of the
  // file, so the old total has to be dropped and the file read anew, which gives 21.
  test('a file that has become shorter is counted again from its start', async () => {
    const { engine, claude } = trackedHome();
    const file = claude('s1', answered('m1', 1), answered('m2', 20), answered('m3', 300));
    await engine.scan();
    writeFileSync(file, jsonLines(answered('m1', 1), answered('m2', 20)));
    expect(await outputs(engine)).toEqual([21]);
  });

  test('a transcript that has moved counts once, with or without a link in its old place', async () => {
    const { engine, home, machine, claude } = trackedHome();
    const moveTo = (folder: string) => {
      const from = machine.env['CLAUDE_CONFIG_DIR'] ?? join(home, '.claude');
      // Changing the variable between two scans makes the engine look in the new folder, with the
      // session still known under its old path.
      machine.env['CLAUDE_CONFIG_DIR'] = join(home, folder);
      renameSync(from, join(home, folder));
      return from;
    };
    claude('s1', answered('m1', 1), answered('m2', 20));
    await engine.scan();
    // The arguments are evaluated first, so the folder has already been renamed when the link is
    // put in its old place.
    symlinkSync(join(home, 'disk'), moveTo('disk'));
    expect(await outputs(engine)).toEqual([21]);
    claude('s1', answered('m3', 300));
    expect(await outputs(engine)).toEqual([321]);
    // The link in the first place now leads nowhere, and the transcript has a third path. Its 321
    // tokens must not be counted again.
    moveTo('other-disk');
    expect(await outputs(engine)).toEqual([321]);
  });

  // Four days are beyond the three of `LOOKBACK_MS`, so the first scan leaves the file out. The
  // later message brings it back, and the total must contain the earlier one too: 1 + 20.
  test('an old transcript is read from its start once it changes', async () => {
    const { engine, claude } = trackedHome();
    const fourDaysAgo = new Date(Date.now() - 4 * 86_400_000);
    utimesSync(claude('s1', answered('m1', 1)), fourDaysAgo, fourDaysAgo);
    expect(await outputs(engine)).toEqual([]);
    claude('s1', answered('m2', 20));
    expect(await outputs(engine)).toEqual([21]);
  });

  test("the Home chat's turns are never listed or sent, even those that name no folder", async () => {
    // The slash at the end is on purpose: the records name the same folder without it.
    const { engine, claude, append, sent } = trackedHome({ ignoreDirs: ['/data/chat/'] });
    const rollout = '.codex/sessions/rollout-1-00000000-0000-0000-0000-000000000001.jsonl';
    // This record has no folder, so at the first scan nothing tells yet that the session belongs
    // to the Home chat.
    claude('s1', { type: 'queue-operation', ...at(Date.now()) });
    await engine.scan();
    claude('s1', asked('Hello', { cwd: '/data/chat' }));
    append(rollout, jsonLines({ type: 'session_meta', ...at(Date.now()), payload: { cwd: '/data/chat' } }));
    await engine.scan();
    // Once the folder is known, later records without one must not bring the session back.
    claude('s1', { type: 'queue-operation' });
    append(rollout, jsonLines({ type: 'event_msg', ...at(Date.now()), payload: { type: 'task_started' } }));
    await engine.applyHook(hook('Stop', { cwd: '/data/chat' }));
    expect(await scanned(engine)).toEqual([]);
    await engine.flush();
    expect(sent).toEqual([]);
  });
});

test("in a second account's folder, only sessions that the app started count, and only once if the folder is a link or a copy", async () => {
  const accounts: string[] = [];
  const { engine, home, claude, append } = trackedHome({ accountFolders: cli => (cli === 'claude_code' ? accounts : []) });
  const inAccount = (id: string, ...records: object[]) => append(`work/projects/shop/${id}.jsonl`, jsonLines(...records));
  // `accountFolders` returns this same array, so the folders can be added after `trackedHome` has
  // made the home.
  accounts.push(join(home, 'work'), join(home, 'linked'));
  claude('old', answered('m1', 1));
  await engine.scan();

  // A copy in the account's folder that has gone on by itself. The session is already read from
  // the default folder, so its total stays 1.
  inAccount('old', answered('m1', 1), answered('m2', 2));
  // The folder differs from that of the start below, so nothing links this session to the app, and
  // its 4 tokens must be missing in the result.
  inAccount('by-hand', asked('Go', { cwd: '/code/other' }), answered('m1', 4, { cwd: '/code/other' }));
  symlinkSync('work', join(home, 'linked'));
  engine.hint({ cli: 'claude_code', cwd: '/code/shop' });
  inAccount('hinted', answered('m1', 10));
  inAccount('hinted/subagents/agent-1', answered('m1', 20));
  // A hook is a second way to know a session of the app, without a hint.
  await engine.applyHook(hook('SessionStart', { session_id: 'hooked' }));
  inAccount('hooked', answered('m1', 40));
  await engine.scan();
  // A subagent is accepted when its parent has a file that was read in this folder. The first scan
  // may list both before it has read the parent, so a second one is needed.
  inAccount('hinted', answered('m2', 100));
  await engine.scan();
  const counted = [...engine.sessions.values()].map(({ externalId, tokensOutput }) => [externalId, tokensOutput]);
  expect(Object.fromEntries(counted)).toEqual({ old: 1, hinted: 110, 'hinted:agent-1': 20, hooked: 40 });
});

describe('status', () => {
  test('pauses count five minutes at most, and ten quiet minutes make a working session idle', async () => {
    let now = Date.now();
    const { engine, claude } = trackedHome({ now: () => now });
    // The pauses last 2 and 18 minutes. The second counts as 5, which gives 120 + 300 = 420 active
    // seconds.
    claude('s1', ...[-20, -18, 0].map(minutes => asked('Go', at(now + minutes * 60_000))));
    // One millisecond less than `IDLE_AFTER_MS`, so the session is still working. The next step
    // reaches the limit exactly.
    now += 599_999;
    expect(await scanned(engine)).toMatchObject([{ activeSeconds: 420, status: 'working' }]);
    now += 1;
    // `midTurn` stays true, since silence does not prove that the turn is over.
    expect(await scanned(engine)).toMatchObject([{ status: 'idle', midTurn: true }]);
  });

  // The two rows with `error` are hooks that do not show that the agent goes on: a compaction and
  // the end of a subagent. After `Stop`, a running subagent keeps the session at work, but a shell
  // in the background does not.
  test.each([
    ['PermissionRequest', {}, 'needs_attention'],
    ['Stop', {}, 'idle'],
    ['Stop', { background_tasks: [{ type: 'subagent', status: 'running' }] }, 'working'],
    ['Stop', { background_tasks: [{ type: 'shell', status: 'running' }] }, 'idle'],
    ['SessionStart', { source: 'compact' }, 'error'],
    ['SubagentStop', {}, 'error'],
    ['PostToolUseFailure', {}, 'working'],
    ['SessionEnd', {}, 'done'],
  ])('after a failure, the hook %s %j gives %s', async (event, more, status) => {
    const { engine } = trackedHome();
    await engine.applyHook(hook('StopFailure'));
    await engine.applyHook(hook(event, more));
    expect(engine.list()).toMatchObject([{ status }]);
  });

  test.each([
    [['UserPromptSubmit'], 'idle'],
    [['PermissionRequest', 'Notification'], 'idle'],
    [['UserPromptSubmit', 'Stop', 'Notification'], 'done'],
  ])('an agent that ends after %j is %s, since it has finished only if its turn was over', async (events, status) => {
    const { engine } = trackedHome();
    // The id of the test's own process belongs to a running program, so the engine does not take
    // the agent for ended before `SessionEnd`.
    for (const event of events) await engine.applyHook(hook(event), process.pid);
    // A `Notification` by itself does not make a session ask: in the last row it only follows a
    // finished turn.
    expect(engine.list()).toMatchObject([{ asks: events.includes('PermissionRequest') }]);
    await engine.applyHook(hook('SessionEnd'), process.pid);
    expect(engine.list()).toMatchObject([{ status, pid: null }]);
  });

  // The events come at 1000, 2000, 3000 and 4000. The reminder at 2000 keeps 1000, while the
  // answer at 3000 ends that question, so the one at 4000 starts afresh.
  test('the next question has a time of its own, but a reminder keeps the old one', async () => {
    let now = 1000;
    const { engine } = trackedHome({ now: () => now });
    const times: unknown[] = [];
    for (const event of ['PermissionRequest', 'Notification', 'PostToolUse', 'PermissionRequest']) {
      await engine.applyHook(hook(event));
      times.push(engine.list()[0]!.phaseSince);
      now += 1000;
    }
    expect(times).toEqual([1000, 1000, 3000, 4000]);
  });

  test('a question is open until its own agent continues, and then the next one is shown', async () => {
    let now = 0;
    const { engine } = trackedHome({ now: () => now });
    async function after(event: string, agent?: string) {
      // The clock goes up by one before each event, so `phaseSince` is the number of the event
      // that began the phase.
      now++;
      await engine.applyHook(hook(event, { agent_id: agent }));
      const { status, phaseSince } = engine.list()[0]!;
      return [status, phaseSince];
    }
    expect(await after('PermissionRequest')).toEqual(['needs_attention', 1]);
    // Another agent's tool call does not answer the main agent's question.
    expect(await after('PostToolUse', 'reader')).toEqual(['needs_attention', 1]);
    expect(await after('PermissionRequest', 'writer')).toEqual(['needs_attention', 1]);
    // The main agent goes on, so the writer's question moves up. It counts from event 4, when it
    // was first shown, and not from event 3, when it was asked.
    expect(await after('PostToolUse')).toEqual(['needs_attention', 4]);
    expect(await after('PreToolUse')).toEqual(['needs_attention', 4]);
    expect(await after('SubagentStop', 'reader')).toEqual(['needs_attention', 4]);
    // A stopped subagent can no longer get an answer, so its question goes with it. None is left,
    // and the session works again.
    expect(await after('SubagentStop', 'writer')).toEqual(['working', 7]);
  });

  test('a question is also closed if a later one was answered, its agent was stopped or the user writes something', async () => {
    const { engine } = trackedHome();
    async function after(event: string, more: object = {}) {
      await engine.applyHook(hook(event, more));
      return engine.list()[0]!.status;
    }
    const subagent = { agent_id: 'tester' };
    // The prompt by which Claude Code reports that a background task has ended. It comes through
    // the same hook as the user's own words, but concerns only the task that it names.
    const ended = { prompt: '<task-notification>\n<task-id>tester</task-id>' };
    await after('PermissionRequest', subagent);
    await after('PermissionRequest');
    // The tester asked first and the main agent second. The answer to the later question also
    // closes the earlier one, although the tester itself has reported nothing.
    expect(await after('PostToolUse')).toBe('working');

    await after('PermissionRequest', subagent);
    // The same report about another agent leaves the tester's question open, and must not count as
    // something that the user wrote.
    expect(await after('UserPromptSubmit', { prompt: ended.prompt.replace('tester', 'reader') })).toBe('needs_attention');
    expect(await after('UserPromptSubmit', ended)).toBe('working');

    await after('PermissionRequest', subagent);
    expect(await after('UserPromptSubmit', { prompt: 'And the tests?' })).toBe('working');
    await after('Notification'); // the question is still open
    await after('SessionStart', { source: 'resume' }); // only a fork has started
    // The reminder has brought back the tester's question together with its owner, so the main
    // agent's tool call does not close it, but the tester's does.
    expect(await after('PostToolUse')).toBe('needs_attention');
    expect(await after('PostToolUse', subagent)).toBe('working');
  });

  test('the status comes from hooks, except after a permission, after Esc and after a restart', async () => {
    const { engine, claude, restart } = trackedHome();
    // A tool call from a second before the question. It says nothing about the answer, so the
    // session must keep waiting when it is read.
    const start = { type: 'call-started', ...at(Date.now() - 1000) };
    await engine.applyHook(hook('PermissionRequest'));
    claude('s1', answered('m1', 1), start);
    expect(await scanned(engine)).toMatchObject([{ status: 'needs_attention' }]);
    // The same record with a later time does prove that the user has agreed, as the tool has
    // started.
    claude('s1', { ...start, ...at(Date.now()) });
    expect(await scanned(engine)).toMatchObject([{ status: 'working' }]);
    await engine.applyHook(hook('PermissionRequest'));
    claude('s1', asked('[Request interrupted by user for tool use]'));
    expect(await scanned(engine)).toMatchObject([{ status: 'idle' }]);
    engine.close();
    // The new engine has received no hook for this session, so the transcript alone decides.
    claude('s1', asked('Go on'));
    expect(await scanned(restart())).toMatchObject([{ status: 'working' }]);
  });

  test('a reminder that arrives after the answer does not open the question again', async () => {
    let now = Date.now();
    const { engine, claude } = trackedHome({ now: () => now });
    await engine.applyHook(hook('PermissionRequest'));
    // The answer is one second younger than the question, and the reminder comes another second
    // later. No scan is run in between, so the reminder may be handled before this line has been
    // read.
    claude('s1', answered('m1', 1), { type: 'call-started', ...at(now + 1000) });
    now += 2000;
    await engine.applyHook(hook('Notification'));
    expect(await scanned(engine)).toMatchObject([{ status: 'working' }]);
  });

  test('a question is closed when its agent has ended', async () => {
    const { engine } = trackedHome();
    await engine.applyHook(hook('PermissionRequest'), process.pid);
    expect(await scanned(engine)).toMatchObject([{ status: 'needs_attention' }]);
    // `spawnSync` returns after its process has ended, so this id belongs to an agent that is
    // gone.
    await engine.applyHook(hook('PermissionRequest'), spawnSync('true').pid);
    expect(await scanned(engine)).toMatchObject([{ status: 'idle', pid: null }]); // with a process, it would count as answered
  });

  test('an agent that was killed at work is recognised when it is resumed', async () => {
    let now = Date.now();
    const { engine } = trackedHome({ now: () => now });
    const resumed = async () => {
      await engine.applyHook(hook('SessionStart', { source: 'resume' }), process.pid);
      return engine.list();
    };
    // The agent was at work when its process ended, and no hook has reported that. The scan has to
    // find out.
    await engine.applyHook(hook('PreToolUse'), spawnSync('true').pid);
    await engine.scan();
    expect(await resumed()).toMatchObject([{ status: 'idle', pid: process.pid }]);

    await engine.applyHook(hook('SessionEnd'));
    // Without a process id, nothing shows whether this agent still runs. A `SessionStart` from
    // another process is then taken for a fork, and changes neither status nor process.
    await engine.applyHook(hook('PreToolUse'));
    expect(await resumed(), 'only a fork has started').toMatchObject([{ status: 'working', pid: null }]);
    // After ten quiet minutes the session is idle, so the same event now counts as a real resume
    // and brings its process with it.
    now += IDLE_AFTER_MS;
    await engine.scan();
    expect(await resumed()).toMatchObject([{ status: 'idle', pid: process.pid }]);
  });

  test('a question is closed when the app is started again', async () => {
    const { engine, restart } = trackedHome();
    await engine.applyHook(hook('PermissionRequest'));
    engine.close();
    expect(await scanned(restart())).toMatchObject([{ status: 'idle' }]);
  });

  test('a Codex that asks the user waits until its terminal reports otherwise, also in a resumed session', async () => {
    // `waiting` is declared further down. That works because the callback reads it when a scan
    // asks, not while `trackedHome` runs.
    const { append, ...tracked } = trackedHome({ waitsForUser: pid => pid === waiting });
    let { engine } = tracked;
    let waiting = 0;
    const id = '00000000-0000-0000-0000-000000000001';
    async function statusAfter(type: string): Promise<string> {
      const records = [
        { type: 'session_meta', payload: { cwd: '/code/shop' } },
        { type: 'event_msg', payload: { type } },
      ].map(record => ({ ...record, ...at(Date.now()) }));
      append(`.codex/sessions/rollout-1-${id}.jsonl`, jsonLines(...records));
      return (await scanned(engine))[0]!.status;
    }
    engine.hint({ cli: 'codex', cwd: '/code/shop', pid: process.pid });
    expect(await statusAfter('task_started')).toBe('working');
    waiting = process.pid;
    // `token_count` says nothing about a question. The status comes from the process that the hint
    // has tied to the session.
    expect(await statusAfter('token_count')).toBe('needs_attention');
    waiting = 0;
    expect(await statusAfter('token_count')).toBe('working');
    waiting = process.pid;
    expect(await statusAfter('token_count')).toBe('needs_attention');

    engine.close();
    engine = tracked.restart();
    waiting = 0;
    // No hint has given the new engine a process for this session, so nothing shows that its agent
    // still runs.
    expect(await statusAfter('token_count')).toBe('idle');
    // `resumes` names the session, so the process is tied to it even though the folder differs.
    // The parent process serves as a second one that is running.
    engine.hint({ cli: 'codex', cwd: '/code/elsewhere', pid: process.ppid, resumes: id });
    waiting = process.ppid;
    expect(await statusAfter('task_started')).toBe('needs_attention');
    waiting = 0;
    expect(await statusAfter('turn_aborted')).toBe('idle');
  });

  test('an agent in a terminal of the app counts as ended when the app has ended', async () => {
    const start = Date.now();
    // The app's start lies after the first records, so after the restart they belong to an earlier
    // run of the app.
    const { engine, claude, restart } = trackedHome({ appStartedAt: start + 1000 });
    engine.hint({ cli: 'claude_code', cwd: '/code/shop' });
    claude('s1', asked('Go', at(start)));
    claude('s1/subagents/agent-1', asked('Help', at(start)));
    // This session is in a folder where the app has started nothing. Its terminal may have
    // outlived the app, so it stays at work.
    claude('elsewhere', asked('Go', { ...at(start), cwd: '/code/other' }));
    await engine.scan();
    engine.close();
    const next = restart();
    const statuses = async () =>
      Object.fromEntries((await scanned(next)).map(({ resumeId, status }) => [resumeId ?? 'subagent', status]));
    // It is read after the restart but was written before the app's start, so it does not prove
    // that the agent still runs.
    claude('s1', answered('m1', 1, at(start + 500), { stop_reason: 'tool_use' }));
    expect(await statuses()).toEqual({ s1: 'idle', subagent: 'idle', elsewhere: 'working' });
    // A record from after the app's start does. Only the session that goes on is revived, not its
    // subagent.
    claude('s1', asked('Go on', at(start + 2000)));
    expect(await statuses()).toEqual({ s1: 'working', subagent: 'idle', elsewhere: 'working' });
  });

  // A hook makes a session known before there is a conversation to reopen. `resumeId` stays null,
  // also across a restart, until the transcript contains a message.
  test('a session can be reopened once it contains a message', async () => {
    const { engine, claude, restart } = trackedHome();
    await engine.applyHook(hook('SessionStart'));
    expect(engine.list()).toMatchObject([{ resumeId: null }]);
    engine.close();
    const next = restart();
    expect(await scanned(next)).toMatchObject([{ resumeId: null }]);
    claude('s1', asked('Go'));
    expect(await scanned(next)).toMatchObject([{ resumeId: 's1' }]);
  });
});

test('a database that was read while the clock was ahead is read again', async () => {
  let now = Date.now() + 86_400_000;
  const readSessions = vi.fn(() => []);
  // The database's time follows the clock. After the first scan the remembered time is a day
  // ahead, so a check for newer times alone would skip every read until then.
  const databases = [{ cli: 'opencode', latestMtime: () => now, readSessions }];
  const { engine } = trackedHome({ now: () => now, sources: { transcripts: [], databases } });
  await engine.scan();
  now -= 86_400_000;
  await engine.scan();
  expect(readSessions).toHaveBeenCalledTimes(2);
});

describe('uploads', () => {
  test('are split into batches with subagents last, and sent again after a failure', async () => {
    const batches: IngestBatch[] = [];
    const { engine, claude } = trackedHome({ send: async batch => (batches.push(batch) === 2 ? 'failed' : 'accepted') });
    // The subagent is found a scan before its parent, so the order of discovery would send it
    // first.
    claude('s0/subagents/agent-1', asked('Help'));
    await engine.scan();
    for (let i = 0; i < 249; i++) claude(`s${i}`, asked('Go'));
    await engine.scan();
    // With the subagent there are 250 sessions. The first flush sends 100 and fails with the next
    // 100; these are sent again, and the last 50 follow.
    expect([await engine.flush(), await engine.flush(), await engine.flush()]).toEqual([false, true, true]);
    expect(batches.map(({ sessions, events }) => [sessions.length, events.length])).toEqual(
      [100, 100, 100, 50].map(count => [count, count]),
    );
    expect(batches.at(-1)!.sessions.at(-1)).toMatchObject({ parent_uuid: sessionUuid('claude_code', 's0') });
  });

  test('a session that the server refuses for good delays only its subagents, until it changes', async () => {
    const arrived: string[][] = [];
    let asked = 0;
    const { engine, claude } = trackedHome({
      async send({ sessions }) {
        asked++;
        // The whole batch is refused, without a word on which session is at fault. The engine has
        // to split it to find `s5`.
        if (sessions.some(session => session.external_session_id === 's5' && session.tokens_output < 9)) return 'invalid';
        arrived.push(sessions.map(session => session.external_session_id));
        return 'accepted';
      },
    });
    const warned = vi.spyOn(console, 'warn').mockReturnValue();
    for (let i = 0; i < 20; i++) claude(`s${i}`, answered('m1', 1));
    claude('s5/subagents/agent-1', answered('m1', 1));
    await engine.scan();
    // True, although a session was refused: the server can be reached, so the flush has not
    // failed.
    expect(await engine.flush()).toBe(true);
    // 20 sessions and one subagent, without `s5` and its subagent, which must not arrive before
    // its parent.
    expect(arrived.flat()).toHaveLength(19);
    expect(warned.mock.calls.flat().join()).toContain('s5');

    const before = asked;
    claude('s6', answered('m2', 1));
    await engine.scan();
    await engine.flush();
    // One request with `s6` alone: the refused session is not tried again while it stays the same.
    expect([asked - before, arrived.at(-1)]).toEqual([1, ['s6']]);

    // The total rises to 1 + 9 = 10, which the server takes. The subagent has waited for that, and
    // follows in a batch of its own.
    claude('s5', answered('m2', 9));
    await engine.scan();
    await engine.flush();
    expect(arrived.slice(-2)).toEqual([['s5'], ['s5:agent-1']]);
  });

  test('events over 500 wait, in their order', async () => {
    // The clock stands still, so the numbers of the events can't come from the time alone. They
    // start at it and go up by one, which makes the second batch begin at 1e12 + 500.
    const { engine, sent } = trackedHome({ now: () => 1e12 });
    for (let i = 0; i < 700; i++) await engine.applyHook(hook(i % 2 ? 'Stop' : 'PreToolUse'));
    await engine.flush();
    await engine.flush();
    expect(sent.map(({ events }) => [events.length, events[0]!.seq])).toEqual([
      [500, 1e12],
      [200, 1e12 + 500],
    ]);
  });

  test('a session that changes during its upload is sent again', async () => {
    const totals: number[] = [];
    const { engine, claude } = trackedHome({
      async send({ sessions }) {
        // `push` returns the new length, so the transcript grows during the first upload only.
        if (totals.push(sessions[0]!.tokens_output) === 1) claude('s1', answered('m2', 20));
        // The change is read while the upload is still open. The answer `accepted` then covers the
        // total of 1, and must not mark the 21 as sent. The third flush finds nothing more to
        // send.
        await engine.scan();
        return 'accepted';
      },
    });
    claude('s1', answered('m1', 1));
    await engine.scan();
    for (let i = 0; i < 3; i++) await engine.flush();
    expect(totals).toEqual([1, 21]);
  });

  test('after a kill in the middle of a flush, nothing is lost or counted twice', async () => {
    let hangs = false;
    const { engine, claude, restart } = trackedHome({
      send: () => (hangs ? new Promise(() => {}) : Promise.resolve('accepted')),
    });
    claude('s1', answered('m1', 5));
    await engine.scan();
    await engine.flush();
    // `m1` is written again with a higher count, which replaces the 5. The total is 12 + 100 =
    // 112, and not 117.
    claude('s1', answered('m1', 12), answered('m2', 100));
    await engine.scan();
    hangs = true;
    // This flush never ends, so it can't be awaited. The first engine is not closed either, as
    // after a kill.
    void engine.flush();
    const next = restart();
    expect(await outputs(next)).toEqual([112]);
    // The last upload got no answer, so the session still has to be sent.
    expect([...next.sessions.values()]).toMatchObject([{ dirty: true }]);
  });

  test("an upload that ends after its engine was closed does not change the next one's state", async () => {
    let answer!: (outcome: BatchOutcome) => void;
    const { engine, claude, statePath } = trackedHome({ send: () => new Promise(resolve => (answer = resolve)) });
    claude('s1', asked('Go'));
    await engine.scan();
    const flush = engine.flush();
    engine.close();
    writeFileSync(statePath, 'the next state');
    // Nothing is awaited since `flush` was called, so it must have called `send` before its first
    // pause. Otherwise `answer` would not be set yet.
    answer('accepted');
    await flush;
    expect(readFileSync(statePath, 'utf8')).toBe('the next state');
  });

  // JSON that breaks off, an unknown version, sessions in the wrong shape, and entries without the
  // fields of a session. In each case the transcript has to be read from its start, and counted
  // once.
  test.each(['{"vers', '{"version":2}', '{"version":1,"sessions":[1]}', '{"version":1,"sessions":{"claude_code:s1":{},"x":3}}'])(
    'go on with the state file %s',
    async state => {
      const { claude, statePath, restart, sent } = trackedHome();
      writeFileSync(statePath, state);
      claude('s1', answered('m1', 7));
      const engine = restart();
      await engine.scan();
      await engine.flush();
      expect(sent).toMatchObject([{ sessions: [{ tokens_output: 7 }] }]);
    },
  );
});

test('the state file contains every session as it is, even one that has not changed for years', async () => {
  const { engine, claude, statePath, restart } = trackedHome();
  // The record is from 2001 but its file is new, so it is read. The session then stays as it is
  // through all later writes.
  claude('old', asked('Then', at(1e12)));
  claude('s1', answered('m1', 1));
  // Each pass saves the state before it appends, so the title and the second answer reach the file
  // in separate writes.
  for (const more of [{ type: 'summary', summary: 'Login' }, answered('m2', 2)]) {
    await engine.scan();
    await engine.flush();
    claude('s1', more);
  }
  await engine.scan();
  await engine.flush();
  const { sessions } = JSON.parse(readFileSync(statePath, 'utf8')) as { sessions: object };
  // This also requires that the fields of a session survive JSON: a `Map` or a `Date` among them
  // would come back as something else.
  expect(sessions).toEqual(Object.fromEntries(engine.sessions));
  expect(restart().list()).toMatchObject([{ title: 'Login' }, { title: 'Then' }]);

  // Renaming the key gives a state file without `startCwd`. The folder then has to come from what
  // else is stored.
  writeFileSync(statePath, readFileSync(statePath, 'utf8').replaceAll('"startCwd"', '"unknown"'));
  expect(restart().list(), 'from an earlier version').toMatchObject([{ startCwd: '/code/shop' }, { startCwd: '/code/shop' }]);
});

describe('links', () => {
  // A key has at least two letters and a number that no further letter follows, in either case. An
  // underscore or a dot ends it too, and the first of several keys wins.
  test.each([
    ['feature/abc-12-login', 'ABC-12'],
    ['release_ABC-12.fix', 'ABC-12'],
    ['x/AB-1/CD-2', 'AB-1'],
    ['feature/ABC-12x', null],
    ['a-1', null],
  ])('the branch %s names the task %s', async (branch, key) => expect(await resolveTaskRef(null, branch)).toBe(key));

  test('a marker up to four folders above wins over the branch', async () => {
    const { home, append } = trackedHome();
    append('.quorvel/session.json', '{"task_ref":" t-7 "}');
    append('a/.quorvel/session.json', '{"task_ref":" "}');
    // From `a/b/c/d` the home is the fourth folder above, from `a/b/c/d/e` the fifth and so out of
    // reach. The blank marker in `a` does not stop the search.
    const found = ['a/b/c/d', 'a/b/c/d/e'].map(below => resolveTaskRef(join(home, below), 'ABC-12'));
    expect(await Promise.all(found)).toEqual(['t-7', 'ABC-12']);
  });

  test('in the main checkout the branch tells the task, whatever marker an earlier version has left there', async () => {
    const repo = localRepository({ 'src/a.txt': 'a' });
    const worktree = checkoutAt(`${repo.folder}-worktrees/old`);
    repo.git('worktree', 'add', '--quiet', worktree.folder);
    for (const { write } of [repo, worktree]) write({ '.quorvel/session.json': '{"task_ref":"t-1"}' });
    repo.git('switch', '--quiet', '-c', 'login');
    // This ties the branch `login` to the task, whose id can't be read from the name.
    const named = await createBranch(repo.folder, { taskUniqId: 't-7', caseNo: 7, title: 'Login' }, { name: 'login' });
    expect(named.path).toBe(repo.folder);
    const refsIn = (folder: string) =>
      Promise.all(['main', 'login', 'ABC-9-search'].map(branch => resolveTaskRef(folder, branch)));
    expect(await refsIn(`${repo.folder}/src`)).toEqual([null, 't-7', 'ABC-9']);
    // In a worktree the marker wins over each branch, even over `login`, which has a task of its
    // own.
    expect(await refsIn(worktree.folder)).toEqual(['t-1', 't-1', 't-1']);
  });

  test('a marker that never ends, such as a link to a device or a named pipe, is ignored', async () => {
    const { home } = trackedHome();
    for (const folder of ['device', 'pipe']) mkdirSync(join(home, folder, '.quorvel'), { recursive: true });
    // `/dev/zero` gives bytes without end, and opening a pipe to which nobody writes blocks.
    // Reading either like a normal file would hang the scan.
    symlinkSync('/dev/zero', join(home, 'device/.quorvel/session.json'));
    execFileSync('mkfifo', [join(home, 'pipe/.quorvel/session.json')]);
    const found = ['device', 'pipe'].map(folder => resolveTaskRef(join(home, folder), 'ABC-12'));
    expect(await Promise.all(found)).toEqual(['ABC-12', 'ABC-12']);
  });

  test('a start by the app is linked to the session that begins in the same folder at that time, and to its subagents', async () => {
    const now = Date.now();
    const { engine, claude } = trackedHome({ now: () => now });
    engine.hint({ cli: 'claude_code', cwd: '/code/shop/', taskRef: 't-7', spinoffRef: 'spin' });
    // Both ends of the window count: 5 seconds before the start and 10 minutes after it. A
    // millisecond outside is too much.
    const starts = {
      early: -5001,
      first: -5000,
      last: 600_000,
      late: 600_001,
      'first/subagents/agent-1': 0,
      'early/subagents/agent-1': 0,
    };
    for (const [id, delay] of Object.entries(starts)) claude(id, asked('Go', at(now + delay)));
    claude('elsewhere', asked('Go', { cwd: '/code' }));
    await engine.scan();
    const linked = [...engine.sessions.values()].filter(({ taskRef }) => taskRef === 't-7');
    // A subagent takes the task from its parent but not the spin-off. That of `early` gets
    // nothing, although it began within the window itself.
    expect(Object.fromEntries(linked.map(({ externalId, spinoffRef }) => [externalId, spinoffRef]))).toEqual({
      first: 'spin',
      last: 'spin',
      'first:agent-1': null,
    });
  });

  test('agents that are started in one folder, one after the other, each get their own spin-off and process', async () => {
    let now = Date.now();
    const { engine, claude } = trackedHome({ now: () => now });
    // The starts are a minute apart, so their windows of ten minutes overlap. Each session has to
    // go to the latest start before it.
    for (const [pid, purpose] of ['work', 'qa', 'fix'].entries()) {
      engine.hint({ cli: 'claude_code', cwd: '/code/shop', taskRef: 't-7', spinoffRef: purpose, pid: pid + 1 });
      claude(purpose, asked('Go', at(now + 1000)));
      now += 60_000;
      await engine.scan();
    }
    for (const pid of [4, 5]) {
      // The starts are at 8 and 10 seconds, the sessions at 9 and 11. The window of the second
      // opens at 5 seconds and so contains both sessions, yet the first must go to process 4.
      const start = now + pid * 2000;
      engine.hint({ cli: 'claude_code', cwd: '/code/both', pid, at: start });
      claude(`at-once-${pid}`, asked('Go', { ...at(start + 1000), cwd: '/code/both' }));
    }
    claude('next', asked('Go', { ...at(now + 15_000), cwd: '/code/both' }));
    const listed = await scanned(engine);
    // Process 5 has begun a second session. Both keep `agentPid`, but the list shows the process
    // only at the newest, where it is now.
    expect(listed.filter(({ pid }) => pid === 5)).toMatchObject([{ resumeId: 'next' }]);
    const found = [...engine.sessions.values()].map(({ spinoffRef, agentPid }) => [spinoffRef, agentPid]);
    expect(found).toEqual([
      ['work', 1],
      ['qa', 2],
      ['fix', 3],
      [null, 4],
      [null, 5],
      [null, 5],
    ]);
  });

  test('an agent keeps the task for which the app has started it, and no other session gets that task', async () => {
    let now = Date.now();
    const { engine, claude, restart } = trackedHome({ now: () => now });
    // Every record names a branch with another task, which must not replace the one from the
    // start.
    const goOn = (id: string) => claude(id, asked('Go', { ...at(now), gitBranch: 'ABC-9-other' }));
    const start = (session_id: string, pid: number) => engine.applyHook(hook('SessionStart', { session_id }), pid);
    engine.hint({ cli: 'claude_code', cwd: '/code/shop', taskRef: 't-7', pid: 1 });
    await start('started', 1);
    for (const id of ['started', 'started/subagents/agent-1']) goOn(id);
    now += 60_000;
    // It begins in the same folder and within the window, but that start already has its session,
    // so the branch decides.
    goOn('by-hand');
    engine.hint({ cli: 'claude_code', cwd: '/code/shop', pid: 2 });
    await start('for-no-task', 2);
    now += 3_600_000;
    // More than an hour has passed, far beyond the window. The process id alone links this session
    // to the first start, and so to `t-7`.
    await start('after-clear', 1);
    for (const id of ['for-no-task', 'after-clear']) goOn(id);
    await engine.scan();
    engine.close();
    const next = restart();
    goOn('started');
    await next.scan();
    const tasks = [...next.sessions.values()].map(({ externalId, taskRef }) => [externalId, taskRef]);
    expect(Object.fromEntries(tasks)).toEqual({
      started: 't-7',
      'started:agent-1': 't-7',
      'by-hand': 'ABC-9',
      'for-no-task': 'ABC-9',
      'after-clear': 't-7',
    });
  });

  test('the branch that is checked out now says nothing about a session that has ended', async () => {
    const repo = localRepository({ 'a.txt': 'a' });
    repo.git('switch', '--quiet', '-c', 'ABC-9-search');
    const { engine, claude } = trackedHome();
    // The records name no branch, so it is looked up in the folder. After 11 quiet minutes the
    // session no longer counts as active, and the checkout may have moved on since.
    for (const minutes of [0, 11]) claude(`${minutes}`, asked('Go', { cwd: repo.folder, ...at(Date.now() - minutes * 60_000) }));
    expect(await scanned(engine)).toMatchObject([{ taskRef: 'ABC-9' }, { taskRef: null }]);
  });

  test('many earlier starts hardly slow down a scan', async () => {
    const { engine, claude } = trackedHome();
    const timeOf = async (work: () => unknown) => {
      const started = performance.now();
      await work();
      return performance.now() - started;
    };
    const launches = await timeOf(() => {
      for (let i = 0; i < 20_000; i++) engine.hint({ cli: 'claude_code', cwd: '/code/shop', at: i });
    });
    const scans: number[] = [];
    for (const id of ['s1', 's2', 's3', 's4']) {
      claude(id, asked('Go'));
      scans.push(await timeOf(engine.scan));
    }
    // The time for adding 20,000 starts is the measure, so the limit adapts to the speed of the
    // machine.
    expect(Math.min(...scans)).toBeLessThan(launches); // each single one may be delayed by a busy machine
  });

  // The innermost project wins, and a folder with `-worktrees` belongs to the project beside it.
  // `/w/repox` only begins with the same letters.
  test.each([
    ['/w/repo/sub/x', 'p2'],
    ['/w/repo-worktrees/ABC-12', 'p1'],
    ['/w/repox', undefined],
  ])('a session in %s is sent with the project %s', async (cwd, project) => {
    const { engine, claude, sent } = trackedHome({ projectFolders: () => ({ p1: '/w/repo', p2: '/w/repo/sub' }) });
    claude('s1', asked('Go', { cwd }));
    await engine.scan();
    await engine.flush();
    expect(sent[0]!.sessions[0]!.project_ref).toBe(project);
  });

  test('a session belongs to its project also where the linked folder is reached by a link', async () => {
    const { engine, home, claude, sent } = trackedHome({ projectFolders: () => ({ p1: join(home, 'work/shop') }) });
    mkdirSync(join(home, 'disk/shop'), { recursive: true });
    // The target is relative to the link's own folder. The project is linked as `work/shop`, and
    // the session reports `disk/shop`, so both have to be resolved before they can match.
    symlinkSync('disk', join(home, 'work'));
    claude('s1', asked('Go', { cwd: join(home, 'disk/shop') }));
    await engine.scan();
    await engine.flush();
    expect(sent[0]!.sessions[0]!.project_ref).toBe('p1');
  });

  test('the worktrees of one repository have the same repository name', async () => {
    const repo = localRepository({ 'src/a.txt': 'a' });
    const worktree = `${repo.folder}-worktrees/ABC-1`;
    // Without a branch, `git worktree add` names a new one after the last part of the path. That
    // is where `ABC-1` in the result comes from.
    repo.git('worktree', 'add', '--quiet', worktree);
    const { engine, claude } = trackedHome();
    const now = Date.now();
    // Each session is a millisecond older than the one before, which fixes the order of the list.
    for (const [i, cwd] of [`${repo.folder}/src`, worktree, '/gone'].entries())
      claude(`s${i}`, asked('Go', { cwd, ...at(now - i) }));
    const sessions = await scanned(engine);
    expect((await createWorkspaces(() => ({ tracking: true, sessions }), Date.now)()).sessions).toMatchObject([
      { root: repo.folder, repo: 'shop', taskRef: null },
      { root: worktree, repo: 'shop', taskRef: 'ABC-1' },
      { root: '/gone', repo: null },
    ]);
  });

  test('a session stays in its folder while a subagent works in a worktree of its own', async () => {
    const { engine } = trackedHome();
    await engine.applyHook(hook('SessionStart'));
    // The hook carries the session's id but comes from a subagent, so its folder must not become
    // that of the session.
    await engine.applyHook(hook('PreToolUse', { agent_id: 'tester', cwd: '/code/shop/.claude/worktrees/agent-1' }));
    expect(engine.list()).toMatchObject([{ cwd: '/code/shop' }]);
  });

  // The versions have to be compared number by number: as text, 2.1.99 would come after 2.1.222. A
  // folder that is gone leads back to the one where the session began.
  test.each([
    ['2.1.223', 'shop/server', 'shop'],
    ['2.1.223', 'shop/vendor', 'shop'],
    ['2.1.223', 'shop/worktrees/ABC-1/server', 'shop/worktrees/ABC-1'],
    ['2.1.223', 'docs/pages', 'docs'],
    ['2.1.223', 'gone', 'shop'],
    ['2.1.222', 'shop/worktrees/ABC-1', 'shop/worktrees/ABC-1'],
    ['2.1.222', 'docs', 'shop'],
    ['2.1.99', 'shop/worktrees/ABC-1', 'shop'],
  ])('Claude Code %s reopens a session that has moved from shop to %s in %s', async (version, last, expected) => {
    const repo = localRepository({ 'server/a.txt': 'a' });
    repo.git('worktree', 'add', '--quiet', 'worktrees/ABC-1');
    // `vendor` is a repository inside `shop`, and `docs` is one beside it. Each has a root of its
    // own, but only the second is left as a place to reopen a session.
    for (const other of ['vendor', '../docs']) repo.git('init', '--quiet', other);
    mkdirSync(join(repo.folder, '../docs/pages'));
    const { engine, claude } = trackedHome();
    const inFolder = (folder: string) => ({ cwd: join(repo.folder, '..', folder), version });
    claude('s1', asked('Go', inFolder('shop')), asked('Go on', inFolder(last)));
    const sessions = await scanned(engine);
    const list = await createWorkspaces(() => ({ tracking: true, sessions }), Date.now)();
    expect(list.sessions).toMatchObject([{ resumeCwd: inFolder(expected).cwd }]);
  });
});
