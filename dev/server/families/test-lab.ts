/*
 * Keeps defects, test scenarios and test cases, and connects defects to tasks. Each save route
 * both creates and edits: an id in the body selects the stored record, otherwise a blank one is
 * filled. The readers passed to sent decide which fields a caller may set, and Object.assign or
 * add then writes them to the tables in world. Records are checked through seen or projectFor
 * before use, and deleting a scenario or a case only hides it from the lists.
 */
import { editableTask, projectFor, taskFor, taskKey } from '../access.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { blankCase, blankDefect, blankScenario, type StoredCase, type StoredScenario } from '../data/test-lab.js';
import type { Defect, Id, Scenario, TestCase } from '../records.js';
import type { World } from '../world.js';

const SEVERITIES = ['blocker', 'critical', 'major', 'minor', 'trivial'];
/**
 * Defects have their own scale, with "urgent" at the top, where scenarios and cases use "critical"
 * from PRIORITIES.
 */
const DEFECT_PRIORITIES = ['urgent', 'high', 'medium', 'low'];
/**
 * A status in this list is accepted by setStatus and also clears the resolution there, so adding
 * one has both effects.
 */
const OPEN_STATUSES = ['new', 'open', 'in_progress'];
const STATUSES = [...OPEN_STATUSES, 'fixed', 'retest', 'verified', 'closed', 'rejected', 'duplicate'];
const RESOLUTIONS = ['fixed', 'wont_fix', 'duplicate', 'cannot_reproduce', 'works_as_designed'];
const PRIORITIES = ['critical', 'high', 'medium', 'low'];
const STATES = ['draft', 'in_review', 'active', 'deprecated'];
const TYPES = [
  'functional',
  'regression',
  'smoke',
  'security',
  'performance',
  'usability',
  'acceptance',
  'exploratory',
  'integration',
  'api',
];

/** Defects, test scenarios and test cases. */
export const testLab: Family = {
  answers: 'flat',
  routes: [
    get('/test-lab/api/links/workitem-defects', taskDefects),
    get('/test-lab/api/defects/detail/#id', defectDetail),
    post('/test-lab/api/defects/save', saveDefect),
    post('/test-lab/api/defects/status', setStatus),
    post('/test-lab/api/links/add', addLink),
    post('/test-lab/api/comments/add', addComment),
    get('/test-lab/api/scenarios', call => ({
      scenarios: listed(call, call.world.scenarios).map(row => scenario(call.world, row)),
    })),
    post('/test-lab/api/scenarios/save', saveScenario),
    post('/test-lab/api/scenarios/delete/#id', call => archive(call, call.world.scenarios.need(call.ids.id))),
    get('/test-lab/api/cases', call => ({ cases: listed(call, call.world.cases).map(row => testCase(row, false)) })),
    get('/test-lab/api/cases/detail/#id', call => ({ case: testCase(seen(call, call.world.cases.need(call.ids.id))) })),
    post('/test-lab/api/cases/save', saveCase),
    post('/test-lab/api/cases/delete/#id', call => archive(call, call.world.cases.need(call.ids.id))),
  ],
};

/**
 * Passes the record through once projectFor has accepted its project, so it can wrap a look-up
 * directly.
 */
function seen<T extends { project_id: Id }>(call: Call, record: T): T {
  projectFor(call, record.project_id);
  return record;
}

const defectFor = (call: Call, id: Id) => seen(call, call.world.defects.need(id));

function taskDefects(call: Call) {
  const { query, world } = call;
  // The task is resolved for the caller first, and its own id is then used to collect the links.
  const task = taskFor(call, query.id('workitem_id'));
  const links = world.defectLinks.where(link => link.task_id === task.id);
  return { defects: links.map(link => world.defects.need(link.defect_id)) };
}

function defectDetail(call: Call & { ids: { id: Id } }) {
  const { world } = call;
  const defect = defectFor(call, call.ids.id);
  const comments = world.defectComments.where(comment => comment.defect_id === defect.id);
  const links = world.defectLinks.where(link => link.defect_id === defect.id);
  return {
    defect,
    comments: comments.map(({ id, body, created }) => ({ id, body, created })),
    links: links.map(({ id, task_id }) => {
      const task = world.tasks.need(task_id);
      return { id, target_type: 'workitem', target_id: task_id, key: taskKey(world, task), title: task.title };
    }),
  };
}

/** The fields that were sent, each read by its own reader. An edit leaves the others unchanged. */
function sent<T extends object>(body: Input, readers: { [Name in keyof T]: (name: string) => T[Name] }): Partial<T> {
  // The names come from the readers and not from the body, so a field without a reader is ignored
  // even when it is sent.
  const names = Object.keys(readers) as (keyof T & string)[];
  // A reader runs only for a name that is present. If one refuses, nothing has been written yet,
  // since the result is still a separate object.
  return Object.fromEntries(names.filter(name => body.has(name)).map(name => [name, readers[name](name)])) as Partial<T>;
}

/**
 * These helpers take the body first and return a reader that needs only the field's name, which is
 * the form that sent expects.
 */
const text = (body: Input) => (name: string) => body.text(name);
const one = (body: Input, allowed: string[]) => (name: string) => body.one(name, allowed);
const title = (body: Input) => (name: string) => body.line(name, 500);

/** The number of a record of the same project; "" for none. */
const related =
  (body: Input, project_id: Id, find: (id: Id) => { project_id: Id }) =>
  (name: string): Id | null => {
    // The empty text must be caught before body.id reads the field as a number. It yields null,
    // which clears the relation, while a missing field never gets here and leaves it alone.
    if (body.raw(name) === '') return null;
    const id = body.id(name);
    if (find(id).project_id !== project_id) throw new Refusal(400, `${name} must be one of the same project.`);
    return id;
  };

function saveDefect(call: Call) {
  const { body, world, clock } = call;
  const old = body.has('id') ? defectFor(call, body.id('id')) : null;
  // An existing defect keeps its project, and a project_id in the body is then not read. The value
  // is needed before the fields, because related compares the case's project with it.
  const project_id = old?.project_id ?? projectFor(call, body.id('project_id')).id;
  // Status and resolution are left out of the type, as setStatus is where they change together.
  const fields = sent<Omit<Defect, 'id' | 'defect_no' | 'project_id' | 'status' | 'resolution' | 'created'>>(body, {
    title: title(body),
    description: text(body),
    steps_to_reproduce: text(body),
    expected: text(body),
    actual: text(body),
    environment: text(body),
    severity: one(body, SEVERITIES),
    priority: one(body, DEFECT_PRIORITIES),
    case_id: related(body, project_id, id => world.cases.need(id)),
  });
  if (old) return { defect: Object.assign(old, fields) };
  // The number follows from the size of the whole table, across projects: with 4 defects stored,
  // the next one is number 5.
  const blank = { ...blankDefect(clock.iso()), project_id, defect_no: world.defects.size + 1 };
  // The title is read once more because sent silently skips a missing one, and a new defect has to
  // have its title checked. When it was sent, both reads give the same value.
  return { defect: world.defects.add({ ...blank, title: body.line('title', 500), ...fields }) };
}

function setStatus(call: Call) {
  const { body } = call;
  const defect = defectFor(call, body.id('id'));
  // The status is read first and written last, so a refused status or resolution leaves the defect
  // unchanged.
  const status = body.one('status', STATUSES);
  // A resolution that was sent is kept even with an open status. Without one, "open" clears the
  // old resolution, while "verified" after "fixed" leaves it in place.
  if (body.has('resolution')) defect.resolution = body.one('resolution', RESOLUTIONS);
  // A defect that is opened again no longer has one.
  else if (OPEN_STATUSES.includes(status)) defect.resolution = null;
  defect.status = status;
}

function addLink(call: Call) {
  const { body, world } = call;
  // Both calls are there for the check alone, as this route links nothing but defects to tasks.
  body.one('entity_type', ['defect']);
  body.one('target_type', ['workitem']);
  const defect = defectFor(call, body.id('entity_id'));
  const task = editableTask(call, body.id('target_id'));
  const link = { defect_id: defect.id, task_id: task.id };
  // Adding a link that exists already changes nothing and is not an error, so the call can be
  // repeated.
  if (!world.defectLinks.find(item => item.defect_id === defect.id && item.task_id === task.id)) world.defectLinks.add(link);
}

function addComment(call: Call) {
  const { body, world, person, clock } = call;
  body.one('entity_type', ['defect']);
  const defect = defectFor(call, body.id('entity_id'));
  const comment = { defect_id: defect.id, user_id: person.id, body: body.line('body', 8000), created: clock.iso() };
  world.defectComments.add(comment);
}

type Listed = { id: Id; project_id: Id; title: string; archived: boolean };

/**
 * Lists the records of one project that are not archived. An empty search matches every title,
 * since each text includes the empty one, and case does not matter.
 */
function listed<T extends Listed>(call: Call, table: { where(test: (row: T) => boolean): T[] }): T[] {
  const { query } = call;
  const project = projectFor(call, query.id('project_id'));
  const search = query.text('search').trim().toLowerCase();
  return table.where(row => row.project_id === project.id && !row.archived && row.title.toLowerCase().includes(search));
}

function archive(call: Call, record: Listed) {
  // The record stays in its table, so links to it still resolve and it can still be fetched by id.
  seen(call, record).archived = true;
}

/**
 * The two renamed fields are taken out so that they do not reach the reply. The count is worked
 * out on each call and leaves out archived cases, so it needs no upkeep when cases change.
 */
function scenario(world: World, { project_id: _project, archived: _archived, ...row }: StoredScenario): Scenario {
  return { ...row, case_count: world.cases.where(item => item.scenario_id === row.id && !item.archived).length };
}

/**
 * The list passes false for whole and gets rows without steps; the detail and save routes use the
 * default and include them.
 */
function testCase({ project_id: _project, archived: _archived, steps, ...row }: StoredCase, whole = true): TestCase {
  return whole ? { ...row, steps } : row;
}

function saveScenario(call: Call) {
  const { body, world } = call;
  const old = body.has('id') ? seen(call, world.scenarios.need(body.id('id'))) : null;
  const fields = sent<Pick<Scenario, 'title' | 'description' | 'priority' | 'state'>>(body, {
    title: title(body),
    description: text(body),
    priority: one(body, PRIORITIES),
    state: one(body, STATES),
  });
  if (old) return { scenario: scenario(world, Object.assign(old, fields)) };
  // The project is read only for a new scenario; an edit has returned by now, and its project
  // cannot change.
  const project_id = projectFor(call, body.id('project_id')).id;
  // The order of the spreads matters: the blank supplies defaults, and the sent fields come last
  // to replace them.
  const added = world.scenarios.add({ ...blankScenario, project_id, title: body.line('title', 500), ...fields });
  return { scenario: scenario(world, added) };
}

function saveCase(call: Call) {
  const { body, world } = call;
  const old = body.has('id') ? seen(call, world.cases.need(body.id('id'))) : null;
  const project_id = old?.project_id ?? projectFor(call, body.id('project_id')).id;
  const fields = sent<Omit<Required<TestCase>, 'id'>>(body, {
    title: title(body),
    scenario_id: related(body, project_id, id => world.scenarios.need(id)),
    description: text(body),
    preconditions: text(body),
    expected_result: text(body),
    // Sent steps replace the whole list, because Object.assign does not merge arrays. To keep a
    // step, the caller has to send it again.
    steps: name => body.records(name).map(item => ({ step: item.line('step'), expected: item.text('expected') })),
    priority: one(body, PRIORITIES),
    type: one(body, TYPES),
    state: one(body, STATES),
  });
  // A case that is being edited keeps its project, so a scenario_id has been checked against the
  // stored project and not against one from the body.
  if (old) return { case: testCase(Object.assign(old, fields)) };
  return { case: testCase(world.cases.add({ ...blankCase, project_id, title: body.line('title', 500), ...fields })) };
}
