// Test scenarios, test cases, and the steps inside a case.
import { z } from 'zod';
import { requireRecord, type ToolClient } from './client.js';
import { optionalText, projectRef, text } from './inputs.js';
import { record, recordId, TEST_LAB, TITLE_MAX, vocab } from './test-lab.js';
import { tool } from './tool.js';

/**
 * The base path lists the records, and /save and /delete/<id> below it change them. The paths for
 * cases work the same way and also have /detail/<id>.
 */
const SCENARIOS = `${TEST_LAB}/scenarios`;
const CASES = `${TEST_LAB}/cases`;

/**
 * Keys must be in lower case, because vocab trims and lowers a word before it looks here: "Urgent"
 * becomes critical, while "High" is not listed and becomes high. Scenarios use the same map
 * through graded.
 */
const CASE_PRIORITY_WORDS = new Map([
  ['urgent', 'critical'],
  ['normal', 'medium'],
]);

/**
 * Only the id is taken for granted; the other fields may be missing from an answer.
 */
interface ScenarioRow {
  id: number;
  title?: string;
  description?: string;
  priority?: string;
  state?: string;
  case_count?: number;
}
/**
 * The stored names differ from those of the tools, which say description and expected_result.
 * stepsView translates on the way out, and the create and update tools on the way in.
 */
interface Step {
  step?: string;
  expected?: string;
}
/**
 * Lists, details and saves all answer with this shape, so a field may be absent in one of them.
 */
interface CaseRow {
  id: number;
  title?: string;
  scenario_id?: number | null;
  priority?: string;
  type?: string;
  state?: string;
  description?: string;
  preconditions?: string;
  expected_result?: string;
  /**
   * The type is a hope rather than a guarantee, which is why stepsOf and editSteps test for an
   * array.
   */
  steps?: Step[] | null | undefined;
}

/**
 * An empty description is left out, but a case count of 0 is shown.
 */
const scenarioView = (row: ScenarioRow) => ({
  id: row.id,
  title: row.title,
  description: row.description || undefined,
  priority: row.priority,
  state: row.state,
  cases: row.case_count,
});

/** In a case without steps, this field may contain anything. */
const stepsOf = ({ steps }: CaseRow): Step[] => (Array.isArray(steps) ? steps : []);

/** Steps have no id, so agents name them by their position. */
const stepsView = (row: CaseRow) =>
  stepsOf(row).map(({ step, expected }, i) => ({
    id: i + 1,
    description: step ?? '',
    expected_result: expected ?? '',
  }));

/**
 * Empty texts and a scenario_id of null or 0 are left out. Missing steps are left out as well,
 * while an empty list is shown as an empty list, so "not loaded" and "no steps" look different.
 */
const caseView = (row: CaseRow) => ({
  id: row.id,
  title: row.title,
  scenario_id: row.scenario_id || undefined,
  priority: row.priority,
  type: row.type,
  state: row.state,
  description: row.description || undefined,
  preconditions: row.preconditions || undefined,
  expected_result: row.expected_result || undefined,
  steps: row.steps ? stepsView(row) : undefined,
});

/**
 * The fields whose words go through vocab. Each allows an explicit undefined because the tools
 * pass on optional input without filtering it.
 */
interface Graded {
  priority?: string | undefined;
  type?: string | undefined;
  state?: string | undefined;
}

/**
 * The converted words come after the spread, so they replace the raw ones: priority " Urgent "
 * becomes critical, and state "In Review" becomes in_review. A missing or blank word becomes
 * undefined. Only priority has synonyms.
 */
const graded = <T extends Graded>(fields: T) => ({
  ...fields,
  priority: vocab(fields.priority, CASE_PRIORITY_WORDS),
  type: vocab(fields.type),
  state: vocab(fields.state),
});

/** With `id`, edits a scenario. Missing fields keep their values. */
async function saveScenario(client: ToolClient, fields: Graded & Record<string, unknown>) {
  // No id is added here. The caller puts one in the fields to edit a scenario and leaves it out to
  // create one.
  const body = graded(fields);
  const { scenario } = await client.lab<{ scenario: ScenarioRow }>({ method: 'POST', path: `${SCENARIOS}/save`, body });
  return scenarioView(requireRecord(scenario));
}

/**
 * Here scenario_id is still the text that the agent passed; saveCase turns it into a number. The
 * index signature lets the remaining fields through to the body.
 */
interface CaseFields extends Graded {
  scenario_id?: string | undefined;
  steps?: Step[];
  [field: string]: unknown;
}

/**
 * Creates a case, or edits one if the fields hold an id. It returns the raw row so that callers
 * can choose between caseView and stepsView.
 */
async function saveCase(client: ToolClient, { scenario_id, ...fields }: CaseFields): Promise<CaseRow> {
  // recordId throws on anything but a numeric id, so it is called only when a scenario was named.
  const scenario = scenario_id ? recordId(scenario_id, 'test scenario') : undefined;
  const body = { ...graded(fields), scenario_id: scenario };
  return requireRecord((await client.lab<{ case: CaseRow }>({ method: 'POST', path: `${CASES}/save`, body })).case);
}

/**
 * The row comes back unconverted because editSteps needs the stored steps, not the view.
 */
const readCase = async (client: ToolClient, id: number) =>
  requireRecord((await client.lab<{ case: CaseRow }>({ path: `${CASES}/detail/${id}` })).case);

/** Changes the list of steps, which the server accepts only as a whole. `at` is the position of the named step, or the end. */
async function editSteps(
  client: ToolClient,
  input: { test_case_id: string; step_id?: string },
  edit: (steps: Step[], at: number) => void,
) {
  // Both ids are checked before the turn starts, so a malformed one fails without a request.
  const id = recordId(input.test_case_id, 'test case');
  const position = input.step_id === undefined ? undefined : recordId(input.step_id, 'test step');
  // Reading, editing and saving share one turn per case, because each save replaces the whole
  // list. If two calls both read three steps and each added one, the later save would leave four
  // steps instead of five.
  return client.inTurn(`test case ${id}`, async () => {
    const stored = await readCase(client, id);
    // stepsOf would treat such a value as no steps, and the save would then replace it with just
    // the edited list. null and an empty object hold nothing to lose, so they pass.
    if (!Array.isArray(stored.steps) && Object.keys(stored.steps ?? {}).length > 0)
      throw new Error(`The steps of test case ${id} could not be read, so they were left as they are.`);
    // A copy, so that the edit functions can change the list in place without touching the stored
    // row.
    const steps = [...stepsOf(stored)];
    // Positions run from 1 to the number of steps: with three steps, 0 and 4 are refused, and with
    // none, every position is. The edit functions rely on this check.
    if (position !== undefined && (position < 1 || position > steps.length))
      throw new Error(`Test case ${id} has ${steps.length} steps; step ${position} does not exist.`);
    // Step 2 is at index 1. Without a position, the index is the length, which is the free place
    // after the last step.
    edit(steps, position === undefined ? steps.length : position - 1);
    // Only the id and the steps are sent. The answer is numbered from the saved row, so it shows
    // the positions as they are after the edit.
    return { test_case_id: id, steps: stepsView(await saveCase(client, { id, steps })) };
  });
}

const search = optionalText;
/**
 * These schemas accept any string; recordId checks that it is a numeric id when the tool runs.
 */
const scenarioId = record('Test scenario');
const caseId = record('Test case');
const stepId = record('Test step (position)');
/**
 * Plain text instead of an enum, since a company can rename its terms; graded brings the words
 * into the spelling of keys.
 */
const grades = {
  priority: optionalText.describe('critical, high, medium or low'),
  state: optionalText.describe('draft, in_review, active or deprecated'),
};

export const testCaseTools = [
  tool({
    name: 'create_test_scenario',
    description: 'Create a test scenario in a project.',
    input: { project_id: projectRef, title: text(1), description: optionalText, ...grades },
    // The body has no id, so this save creates a scenario.
    run: async ({ project_id, ...fields }, client) =>
      saveScenario(client, { project_id: await client.projectId(project_id), ...fields }),
  }),
  tool({
    name: 'list_test_scenarios',
    description: "List a project's test scenarios: id, title, priority, state and case count.",
    input: { project_id: projectRef, search },
    async run({ project_id, search }, client) {
      const query = { project_id: await client.projectId(project_id), search };
      const { scenarios } = await client.lab<{ scenarios?: ScenarioRow[] }>({ path: SCENARIOS, query });
      // An answer without a list gives an empty result instead of an error.
      return (scenarios ?? []).map(scenarioView);
    },
  }),
  tool({
    name: 'update_test_scenario',
    description: 'Change a test scenario. Only the fields you pass change.',
    input: {
      scenario_id: scenarioId,
      title: text(1).optional(),
      description: optionalText,
      priority: optionalText,
      state: optionalText,
    },
    // The id makes this save an edit of that scenario.
    run: async ({ scenario_id, ...fields }, client) =>
      saveScenario(client, { id: recordId(scenario_id, 'test scenario'), ...fields }),
  }),
  tool({
    name: 'delete_test_scenario',
    description: 'Delete a test scenario (Test Lab archives it).',
    input: { scenario_id: scenarioId },
    async run({ scenario_id }, client) {
      const id = recordId(scenario_id, 'test scenario');
      // The answer is not used: if the call does not throw, the scenario counts as deleted.
      await client.lab({ method: 'POST', path: `${SCENARIOS}/delete/${id}`, body: {} });
      return { deleted: true };
    },
  }),
  tool({
    name: 'create_test_case',
    description: 'Create a test case in a project, optionally under a test scenario, with its steps.',
    input: {
      project_id: projectRef,
      title: text(1, TITLE_MAX),
      scenario_id: scenarioId.optional(),
      description: optionalText,
      preconditions: optionalText,
      expected_result: optionalText,
      steps: z.array(z.object({ description: text(1), expected_result: optionalText })).optional(),
      priority: grades.priority,
      type: optionalText.describe(
        'functional, regression, smoke, security, performance, usability, acceptance, exploratory, integration or api',
      ),
      state: grades.state,
    },
    async run({ project_id, steps, ...fields }, client) {
      // Steps are renamed to the stored form, and a missing expected result becomes an empty text.
      // If no steps were passed, the key is left out altogether, whereas an empty array is sent as
      // an empty list.
      return caseView(
        await saveCase(client, {
          project_id: await client.projectId(project_id),
          ...fields,
          ...(steps && { steps: steps.map(s => ({ step: s.description, expected: s.expected_result ?? '' })) }),
        }),
      );
    },
  }),
  tool({
    name: 'list_test_cases',
    description: "List a project's test cases: id, title, scenario, priority, type and state.",
    input: { project_id: projectRef, search },
    async run({ project_id, search }, client) {
      const query = { project_id: await client.projectId(project_id), search };
      const { cases } = await client.lab<{ cases?: CaseRow[] }>({ path: CASES, query });
      // Steps are blanked so that the list stays short; get_test_case and list_test_steps show
      // them.
      return (cases ?? []).map(row => caseView({ ...row, steps: undefined }));
    },
  }),
  tool({
    name: 'get_test_case',
    description: 'Read one test case with its numbered steps.',
    input: { test_case_id: caseId },
    run: async ({ test_case_id }, client) => caseView(await readCase(client, recordId(test_case_id, 'test case'))),
  }),
  tool({
    name: 'update_test_case',
    description: 'Change a test case. Only the fields you pass change; use the step tools to change single steps.',
    input: {
      test_case_id: caseId,
      title: text(1, TITLE_MAX).optional(),
      scenario_id: scenarioId.optional(),
      description: optionalText,
      preconditions: optionalText,
      expected_result: optionalText,
      priority: optionalText,
      type: optionalText,
      state: optionalText,
    },
    // The input has no steps, so this save carries no list of them; single steps are changed
    // through editSteps.
    run: async ({ test_case_id, ...fields }, client) =>
      caseView(await saveCase(client, { id: recordId(test_case_id, 'test case'), ...fields })),
  }),
  tool({
    name: 'delete_test_case',
    description: 'Delete a test case (Test Lab archives it).',
    input: { test_case_id: caseId },
    async run({ test_case_id }, client) {
      // The path gets the number that recordId has checked, not the text that was passed.
      await client.lab({ method: 'POST', path: `${CASES}/delete/${recordId(test_case_id, 'test case')}`, body: {} });
      return { deleted: true };
    },
  }),
  tool({
    name: 'create_test_step',
    description: 'Add a step to the end of a test case.',
    input: { test_case_id: caseId, description: text(1), expected_result: optionalText },
    async run({ test_case_id, description, expected_result = '' }, client) {
      // No step_id is given, so at is the length of the list and the assignment extends it by one.
      const saved = await editSteps(client, { test_case_id }, (steps, at) => {
        steps[at] = { step: description, expected: expected_result };
      });
      // The last saved step is the new one. In a case that had two steps, it comes back with id 3.
      return { test_case_id: saved.test_case_id, step: saved.steps.at(-1) };
    },
  }),
  tool({
    name: 'list_test_steps',
    description: "List the steps of a test case; a step's id is its position (1 is the first step).",
    input: { test_case_id: caseId },
    // These ids are the positions that the step tools take. They hold only until a step is
    // deleted, so read them again after that.
    run: async ({ test_case_id }, client) => stepsView(await readCase(client, recordId(test_case_id, 'test case'))),
  }),
  tool({
    name: 'update_test_step',
    description: 'Change one step of a test case, by its position (step_id 1 is the first step).',
    input: { test_case_id: caseId, step_id: stepId, description: text(1).optional(), expected_result: optionalText },
    // named keeps test_case_id and step_id, which is what editSteps needs to find the step.
    run: async ({ description, expected_result, ...named }, client) =>
      editSteps(client, named, (steps, at) => {
        // The assertion holds because editSteps has already refused positions outside the list.
        const { step, expected } = steps[at]!;
        // A part that was not passed keeps its stored text, while an empty expected_result
        // replaces the old one, since ?? passes over only null and undefined.
        steps[at] = { step: description ?? step ?? '', expected: expected_result ?? expected ?? '' };
      }),
  }),
  tool({
    name: 'delete_test_step',
    description: 'Remove one step of a test case, by its position; later steps move up.',
    input: { test_case_id: caseId, step_id: stepId },
    // Deleting step 2 of 4 turns steps 3 and 4 into 2 and 3, so several deletions should start
    // from the highest position. void discards the array that splice returns.
    run: async (named, client) => editSteps(client, named, (steps, at) => void steps.splice(at, 1)),
  }),
];
