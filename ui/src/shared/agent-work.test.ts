// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { SessionSummary } from '../../../src/contract/agents.js';
import { runResumeTarget, sameFolder } from './agent-sessions.js';
import { matchRunSession, scheduleLabel } from './automation-runs.js';
import { findMyTask, readInboxWikiSnapshot, rotateWikiBatch, wikiTitleFromSummary } from './inbox-feed.js';
import { modelLabel } from './models.js';
import { fileExtension, mimeTypeOf, previewKindOf } from './preview-kinds.js';
import { resampleTo16k } from './voice.js';
import {
  WORKSPACE_DONE_AFTER_MS,
  loadWorkspaceBoard,
  loadWorkspaceFilters,
  workspaceLane,
  workspaceStatus,
} from './workspace-board.js';

const session = (facts: Partial<SessionSummary>) =>
  ({ uuid: 'u', resumeId: 'r', cli: 'claude_code', cwd: '/code', title: null, model: null, ...facts }) as SessionSummary;

test.each([
  ['sonnet', 'Sonnet 5.5'],
  ['claude-haiku-4-5-20251001', 'Haiku 4.5'],
  ['CLAUDE-OPUS-4', 'Opus 4'],
  ['claude-sonnet-4-20250514', 'Sonnet 4'],
  ['claude-opus-4-1-20250805', 'Opus 4.1'],
  ['openai/gpt-5', 'gpt-5'],
  [' ', ''],
])('model %s', (id, label) => expect(modelLabel(id)).toBe(label));

test('folders are the same however they are written', () => {
  expect(sameFolder('C:\\Work\\App\\', 'c:/work/app')).toBe(true);
  expect(sameFolder('/work/app/', '/work/app')).toBe(true);
  expect(sameFolder('/Work', '/work')).toBe(false);
  expect(sameFolder('', '')).toBe(false);
});

test('a run belongs to the first session of its tool and folder from its start on', () => {
  const run = { sessionUuid: null, toolId: 'claude', cwd: '/code/', startedAt: 1e6 };
  const at = (uuid: string, delay: number, facts = {}) => session({ uuid, startedAt: 1e6 + delay, ...facts });
  const others = [at('early', -10_001), at('late', 600_001), at('codex', 0, { cli: 'codex' }), at('elsewhere', 0, { cwd: '/' })];
  expect(matchRunSession(run, others)).toBeUndefined();
  const near = [...others, at('before', -10_000), at('second', 9000), at('first', 2000)];
  expect(matchRunSession(run, near)?.uuid).toBe('first');
  expect(matchRunSession({ ...run, sessionUuid: 'late' }, near)?.uuid).toBe('late');
  expect(matchRunSession({ ...run, sessionUuid: 'gone' }, near)).toBeUndefined();
});

test('a session goes on under its title, its model or a plain name', () => {
  expect(runResumeTarget(session({ resumeId: null }))).toBeNull();
  expect(runResumeTarget(session({}))).toMatchObject({ toolId: 'claude', title: 'Agent session', fork: false });
  expect(runResumeTarget(session({ model: 'opus' }))?.title).toBe('Opus 5.5');
});

test('schedules in words', () => {
  const texts = [
    scheduleLabel({ kind: 'interval', hours: 1 }),
    scheduleLabel({ kind: 'interval', hours: 6 }),
    scheduleLabel({ kind: 'weekdays', time: '09:00' }),
    scheduleLabel({ kind: 'daily', time: '17:30' }),
  ];
  expect(texts).toEqual(['Every hour', 'Every 6 hours', 'Weekdays at 09:00', 'Every day at 17:30']);
});

test('the inbox looks at the newest tasks every time and at the others in turn', () => {
  const items = Array.from({ length: 25 }, (_, i) => i + 1);
  const turns = [1, 2, 3].map(() => rotateWikiBatch(items).slice(10));
  expect(turns).toEqual([
    [11, 12, 13, 14, 15, 16, 17, 18, 19, 20],
    [21, 22, 23, 24, 25, 11, 12, 13, 14, 15],
    [16, 17, 18, 19, 20, 21, 22, 23, 24, 25],
  ]);
  expect(rotateWikiBatch(items.slice(0, 20))).toHaveLength(20);
});

test('the inbox finds a task by its key, and the page that a notification names', () => {
  const item = { task: { id: 1, uniq_id: 'abc', case_no: 4, title: 'T' }, projectShortName: 'PAX', source: 'qd' } as const;
  expect([findMyTask('pax-4', [item]), findMyTask('abc', [item]), findMyTask('#4', [item])]).toEqual([item, item, undefined]);
  expect(wikiTitleFromSummary('Ann mentioned you in "Seat rules" of "Book"')).toBe('Seat rules');
  localStorage.setItem('qv.inbox.wiki', '{"1":"2026-05-10","2":5}');
  expect(readInboxWikiSnapshot()).toEqual({ 1: '2026-05-10' });
  localStorage.setItem('qv.inbox.wiki', '[]');
  expect(readInboxWikiSnapshot()).toBeNull();
});

test('a workspace rests after a week, unless the user has put it elsewhere', () => {
  const board = { lanes: { moved: 'in_review' as const }, pinned: [], links: {} };
  const workspace = (facts: object) => ({
    ...{ key: 'k', root: '/code', repo: null, live: false, needsAttention: false, lastEventAt: Date.now() },
    sessions: [{ status: 'idle' as const }],
    ...facts,
  });
  const look = (facts: object) => [workspaceLane(workspace(facts), board), workspaceStatus(workspace(facts))];
  expect(look({})).toEqual(['in_progress', 'idle']);
  expect(look({ lastEventAt: Date.now() - WORKSPACE_DONE_AFTER_MS - 1 })).toEqual(['done', 'done']);
  expect(look({ sessions: [{ status: 'error' }] })).toEqual(['done', 'done']);
  expect(look({ key: 'moved', live: true, needsAttention: true })).toEqual(['in_review', 'needs_you']);
});

test('foreign values in storage leave the workspace board empty', () => {
  localStorage.setItem('qv.workspaceBoard', '{"lanes":[],"pinned":{},"links":null}');
  expect(loadWorkspaceBoard()).toEqual({ lanes: {}, pinned: [], links: {} });
  localStorage.setItem('qv.workspaceBoard.filters', '{"statuses":["idle","gone"],"agents":[3],"repos":"x"}');
  expect(loadWorkspaceFilters()).toEqual({ statuses: ['idle'], agents: [], repos: [] });
});

test('what a file can be looked at as', () => {
  const names = ['Report.PDF', 'logo.SVG', 'src/Makefile', 'archive.zip', '.gitignore'];
  expect(names.map(previewKindOf)).toEqual(['pdf', 'image', 'text', null, 'text']);
  expect([fileExtension('C:\\a.b\\Dockerfile'), mimeTypeOf('notes.md')]).toEqual(['dockerfile', 'text/plain']);
});

test('a recording is brought to 16 kHz', () => {
  const second = Float32Array.from({ length: 48_000 }, (_, i) => i);
  const resampled = resampleTo16k([second.subarray(0, 1000), second.subarray(1000)], 48_000);
  expect([resampled.length, resampled[1], resampled[15_999]]).toEqual([16_000, 3, 47_997]);
  expect(resampleTo16k([second], 16_000)).toEqual(second);
  expect([...resampleTo16k([Float32Array.of(0, 1, 2)], 24_000)]).toEqual([0, 1.5]);
});
