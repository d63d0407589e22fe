import { seenProjects, taskByName, taskKey } from '../access.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { blankSession, SESSION_STATUSES, type AgentSession } from '../data/agents.js';
import type { Id, SessionStatus } from '../records.js';

const MAX_SESSIONS = 100;
const MAX_EVENTS = 500;
const TOTALS = ['active_seconds', 'tokens_input', 'tokens_output', 'tokens_cache_read', 'tokens_cache_write'] as const;

export const deviceTokens: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [
    post('/agent-board/api/device-tokens', ({ body, person, sessions }) => {
      body.line('name');
      return { token: sessions.addDevice(person.id) };
    }),
  ],
};

/** What a computer with the app sends and asks by itself. */
export const devices: Family = {
  answers: 'data',
  on: 'desktop',
  caller: 'device',
  routes: [
    get('/agent-board/api/v1/me', ({ person }) => ({ id: person.id, name: person.firstName })),
    post('/agent-board/api/v1/sessions/batch', takeBatch),
    get('/agent-board/api/v1/tasks/lookup', lookUp),
  ],
};

function lookUp(call: Call) {
  const { query, world } = call;
  const task = taskByName(call, query.line('ref'));
  if (!task) throw new Refusal(404, 'Task not found.');
  const { uniqId, name } = world.projects.need(task.project_id);
  return {
    task: { key: taskKey(world, task), title: task.title, uniq_id: task.uniq_id },
    project: { uniq_id: uniqId, name },
  };
}

function takeBatch(call: Call) {
  const { body } = call;
  const [sent, changes] = [body.records('sessions'), body.records('events')];
  if (sent.length > MAX_SESSIONS || changes.length > MAX_EVENTS) {
    throw new Refusal(400, `Send at most ${MAX_SESSIONS} sessions and ${MAX_EVENTS} events.`);
  }
  // Everything is read before anything is stored, so that a batch is stored completely or not at all.
  const uploads = sent.map(readSession);
  const events = changes.map(readEvent);
  const known = new Map([...call.world.agentSessions].map(session => [session.uuid, session]));
  const skipped = uploads.filter(upload => !store(call, known, upload)).map(upload => upload.uuid);
  for (const event of events) {
    const session = known.get(event.uuid);
    if (session?.user_id === call.person.id) setStatus(session, event);
  }
  return { stored: uploads.length - skipped.length, skipped };
}

interface Change {
  seq: number;
  status: SessionStatus | null;
  status_reason: string | null;
}

/** The latest change applies, in whatever order they arrive. */
function setStatus(session: AgentSession, { seq, status, status_reason }: Change): void {
  if (status && seq >= session.seq) Object.assign(session, { seq, status, status_reason });
}

function readEvent(event: Input) {
  event.one('event_type', ['status_change']);
  event.time('occurred_at');
  const status = event.one('status', SESSION_STATUSES);
  const phase = event.keyed('payload').text('reason');
  return { uuid: event.line('session_uuid'), seq: event.whole('seq'), status, status_reason: reasonOf(phase, status) };
}

/** The phase in which a tool was, in words for people. Usually it adds nothing to the status. */
function reasonOf(phase: string, status: SessionStatus): string | null {
  if (phase === 'tool_wait') return 'A tool is still running';
  if (phase === 'working' && status === 'idle') return 'Went quiet while working';
  return phase === status ? null : phase || null;
}

type Upload = ReturnType<typeof readSession>;

function readSession(input: Input) {
  input.line('external_session_id');
  if (input.has('task_ref') && input.has('project_ref')) throw new Refusal(400, 'Send either task_ref or project_ref.');
  const facts = {
    cli_version: input.text('cli_version'),
    model: input.text('model'),
    provider: input.text('provider'),
    branch: input.text('branch'),
    started_at: input.time('started_at'),
    last_event_at: input.time('last_event_at'),
  };
  return {
    uuid: input.line('uuid'),
    parent: input.text('parent_uuid'),
    task: input.text('task_ref'),
    project: input.text('project_ref'),
    spinoff: input.text('spinoff_ref'),
    cli: input.line('cli'),
    source: input.one('source', ['observe', 'launch']),
    orchestrator: input.one('orchestrator', ['terminal', 'desktop']),
    // A value that is left out does not change the stored one.
    facts: Object.fromEntries(Object.entries(facts).filter(([, value]) => value)) as Partial<typeof facts>,
    totals: TOTALS.map(name => [name, input.number(name)] as const),
    cost: input.has('cost_usd') ? input.number('cost_usd') : null,
    change: {
      seq: input.whole('seq'),
      status: input.has('status') ? input.one('status', SESSION_STATUSES) : null,
      status_reason: null,
    },
  };
}

/** Returns false for somebody else's session, which is not changed: two people may use one computer, with the same files. */
function store(call: Call, known: Map<string, AgentSession>, upload: Upload): boolean {
  const { world, person, clock } = call;
  const { uuid, cli, source, orchestrator, facts, totals, cost } = upload;
  const old = known.get(uuid);
  if (old && old.user_id !== person.id) return false;
  const parent = known.get(upload.parent);
  const session =
    old ??
    world.agentSessions.add({
      ...blankSession(clock.iso()),
      uuid,
      cli,
      user_id: person.id,
      // Subagents of subagents also belong to the topmost session.
      parent_id: parent ? (parent.parent_id ?? parent.id) : null,
    });
  known.set(uuid, session);
  Object.assign(session, { source, orchestrator }, facts);
  // A repeated or late upload never reduces a value.
  for (const [name, value] of totals) session[name] = Math.max(session[name], value);
  if (cost !== null) {
    session.cost_usd = Math.max(session.cost_usd ?? 0, cost);
    session.cost_source = 'reported by the agent';
  }
  const spinoff = world.spinoffs.find(item => item.uuid === upload.spinoff);
  if (spinoff) session.spinoff_id = spinoff.id;
  if (upload.change.seq > session.seq || !old) setStatus(session, upload.change);
  place(call, session, upload);
  return true;
}

/** Sets the task and project of a session. A link to a task, even one made by hand, stays until another task is named. */
function place(call: Call, session: AgentSession, { task, project }: Upload): void {
  const found = task ? taskByName(call, task) : undefined;
  if (found) {
    session.task_id = found.id;
    session.project_id = found.project_id;
  } else if (session.task_id === null) {
    session.project_id = projectId(call, project) ?? session.project_id;
  }
}

const projectId = (call: Call, uniqId: string): Id | undefined =>
  uniqId ? seenProjects(call).find(project => project.uniqId === uniqId)?.id : undefined;
