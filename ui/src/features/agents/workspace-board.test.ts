// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import {
  WORKSPACE_DONE_AFTER_MS,
  loadWorkspaceBoard,
  loadWorkspaceFilters,
  workspaceLane,
  workspaceStatus,
} from './workspace-board.js';

test('a workspace rests after a week, unless the user has put it elsewhere', () => {
  // `moved` has a valid lane. The lane stored for `k` is unknown and must be ignored, so the
  // default workspace below gets its lane from its own facts.
  localStorage.setItem('qv.workspaceBoard', '{"lanes":{"moved":"in_review","k":"of another version"}}');
  const board = loadWorkspaceBoard();
  const workspace = (facts: object) => ({
    ...{ key: 'k', root: '/code', repo: null, live: false, needsAttention: false, lastEventAt: Date.now() },
    sessions: [{ status: 'idle' as const }],
    ...facts,
  });
  const look = (facts: object) => [workspaceLane(workspace(facts), board), workspaceStatus(workspace(facts))];
  expect(look({})).toEqual(['in_progress', 'idle']);
  // One millisecond past the limit is enough.
  expect(look({ lastEventAt: Date.now() - WORKSPACE_DONE_AFTER_MS - 1 })).toEqual(['done', 'done']);
  // A failed session rests at once, although its last event is recent.
  expect(look({ sessions: [{ status: 'error' }] })).toEqual(['done', 'done']);
  // The user's lane outranks the live state, while the status still reports that it needs
  // attention.
  expect(look({ key: 'moved', live: true, needsAttention: true })).toEqual(['in_review', 'needs_you']);
});

test('foreign values in storage leave the workspace board empty', () => {
  // Each field has the wrong type and falls back on its own.
  localStorage.setItem('qv.workspaceBoard', '{"lanes":[],"pinned":{},"links":null}');
  expect(loadWorkspaceBoard()).toEqual({ lanes: {}, pinned: [], links: {} });
  // Lists are filtered entry by entry, so the valid `idle` survives next to an unknown status.
  localStorage.setItem('qv.workspaceBoard.filters', '{"statuses":["idle","gone"],"agents":[3],"repos":"x"}');
  expect(loadWorkspaceFilters()).toEqual({ statuses: ['idle'], agents: [], repos: [] });
});
