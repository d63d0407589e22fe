import type { WorkspaceSession } from '../src/contract/agents.js';

/** A session as the collector lists it, for the page's tests: an idle one of Claude Code, in a main checkout. */
export const localSession = (differences: Partial<WorkspaceSession> = {}): WorkspaceSession => ({
  uuid: crypto.randomUUID(),
  parentUuid: null,
  resumeId: null,
  cli: 'claude_code',
  cwd: '/code/shop',
  startCwd: '/code/shop',
  root: '/code/shop',
  repo: 'shop',
  branch: 'main',
  taskRef: null,
  model: null,
  status: 'idle',
  phaseSince: null,
  pid: null,
  midTurn: false,
  title: null,
  startedAt: null,
  lastEventAt: Date.now(),
  activeSeconds: 0,
  tokensInput: 0,
  tokensOutput: 0,
  tokensCacheRead: 0,
  tokensCacheWrite: 0,
  ...differences,
});
