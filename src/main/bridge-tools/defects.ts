// Defects of Test Lab: filing them, linking them to tasks and test cases, discussing them, and moving them through the workflow.
import { cut } from '../../contract/text.js';
import { requireRecord, type ToolClient } from './client.js';
import { optionalText, projectRef, taskRef, text } from './inputs.js';
import { record, recordId, TEST_LAB, TITLE_MAX, vocab } from './test-lab.js';
import { tool } from './tool.js';

/**
 * Gives agents tools to list, file, read, edit, link, move and comment on Test Lab defects.
 * References are turned into numeric ids, and requests go through `client.lab`, because Test Lab
 * puts its fields beside `success` and not in `data`. Creating, editing and setting a test case
 * share `saveDefect`, while task links, statuses and comments have endpoints of their own. Defects
 * that come back pass through `defectView`, which drops what is empty.
 */
const DEFECTS = `${TEST_LAB}/defects`;
const COMMENT_MAX = 8000;
/** How many defects of a task are read completely. */
const DETAIL_LIMIT = 30;

/**
 * Words that agents may use, with the word from `grades` that is sent instead: "moderate" goes out
 * as "major".
 */
const SEVERITY_WORDS = new Map([
  ['moderate', 'major'],
  ['cosmetic', 'trivial'],
]);
const PRIORITY_WORDS = new Map([['normal', 'medium']]);
/**
 * The values have to be statuses of the workflow, because the translated word is both sent and
 * looked up in `CLOSING_RESOLUTIONS`.
 */
const STATUS_WORDS = new Map([
  ['reopen', 'open'],
  ['reopened', 'open'],
  ['retested', 'verified'],
  ["won't fix", 'rejected'],
  ['wont fix', 'rejected'],
]);
/** Test Lab closes a defect only with a resolution. */
const CLOSING_RESOLUTIONS = new Map([
  ['verified', 'fixed'],
  ['closed', 'fixed'],
  ['rejected', 'works_as_designed'],
  ['duplicate', 'duplicate'],
]);

/**
 * Only `id` is sure to be there, and `requireRecord` checks it where a single defect is expected.
 */
interface DefectRow {
  id: number;
  defect_no?: number;
  title?: string;
  severity?: string;
  priority?: string;
  status?: string;
  resolution?: string | null;
  project_id?: number;
  case_id?: number | null;
  description?: string;
  steps_to_reproduce?: string;
  expected?: string;
  actual?: string;
  environment?: string;
  created?: string;
}

/**
 * Empty texts, null and 0 become undefined in the fields with `||`, and JSON leaves those out. A
 * `defect_no` of 12 is shown as "BUG-12"; it is a number apart from `id`.
 */
const defectView = (row: DefectRow) => ({
  id: row.id,
  defect_no: row.defect_no ? `BUG-${row.defect_no}` : undefined,
  title: row.title,
  severity: row.severity,
  priority: row.priority,
  status: row.status,
  resolution: row.resolution || undefined,
  project_id: row.project_id,
  case_id: row.case_id || undefined,
  description: row.description || undefined,
  steps_to_reproduce: row.steps_to_reproduce || undefined,
  expected: row.expected || undefined,
  actual: row.actual || undefined,
  environment: row.environment || undefined,
  created: row.created,
});

/**
 * Names the three fields that `saveDefect` converts. The open signature lets `id`, `project_id`,
 * `case_id` and the long texts through.
 */
interface DefectFields {
  title?: string | undefined;
  severity?: string | undefined;
  priority?: string | undefined;
  /** All other fields are sent unchanged. */
  [field: string]: unknown;
}

/** Creates a defect or, with `id`, edits one. Missing fields keep their values. */
async function saveDefect(client: ToolClient, { title, severity, priority, ...fields }: DefectFields) {
  // A title that was not given stays undefined instead of being cut, and so counts as missing in
  // an edit.
  const { defect } = await client.lab<{ defect: DefectRow }>({
    method: 'POST',
    path: `${DEFECTS}/save`,
    body: {
      ...fields,
      title: title && cut(title, TITLE_MAX),
      severity: vocab(severity, SEVERITY_WORDS),
      priority: vocab(priority, PRIORITY_WORDS),
    },
  });
  // An answer without a defect or its id fails with `NO_RECORD`, which tells the agent to see
  // whether the change was made before it tries again.
  return defectView(requireRecord(defect));
}

/**
 * The task is resolved before the link is sent, so an unknown uniq id fails without a write.
 * Returns the numeric id, whichever form the caller gave.
 */
async function linkToTask(client: ToolClient, defectId: number, task: string | number): Promise<number> {
  const taskId = await client.taskId(task);
  const body = { entity_type: 'defect', entity_id: defectId, target_type: 'workitem', target_id: taskId };
  await client.lab({ method: 'POST', path: `${TEST_LAB}/links/add`, body });
  return taskId;
}

/**
 * Free text and not a fixed choice, so that words such as "moderate" or "normal" reach the
 * translation in `saveDefect`.
 */
const grades = {
  severity: optionalText.describe('blocker, critical, major, minor or trivial'),
  priority: optionalText.describe('urgent, high, medium or low'),
};

export const defectTools = [
  tool({
    name: 'list_task_defects',
    description:
      'List the defects linked to a task in Test Lab (filed by QA against it): id, BUG number, title, severity, priority, status, and for each the description, steps to reproduce and expected and actual result.',
    input: { task_id: taskRef },
    async run({ task_id }, client) {
      const query = { workitem_id: await client.taskId(task_id) };
      const path = `${TEST_LAB}/links/workitem-defects`;
      const defects = (await client.lab<{ defects?: DefectRow[] }>({ path, query })).defects ?? [];
      // A detail that cannot be read falls back to the row from the list, so one failure does not
      // lose the others. With 35 defects, 30 are read in full at the same time and the last 5 are
      // shown as listed.
      const details = defects.slice(0, DETAIL_LIMIT).map(row =>
        client.lab<{ defect?: DefectRow }>({ path: `${DEFECTS}/detail/${row.id}` }).then(
          answer => answer.defect ?? row,
          () => row,
        ),
      );
      return [...(await Promise.all(details)), ...defects.slice(DETAIL_LIMIT)].map(defectView);
    },
  }),
  tool({
    name: 'create_defect',
    description:
      "File a defect in Test Lab in a project, linked to a task when task_id is given (QA defects should always be). A BUG number is generated; status starts at the workflow's first status (new).",
    input: {
      project_id: projectRef,
      title: text(1),
      description: optionalText,
      steps_to_reproduce: optionalText,
      expected: optionalText.describe('Expected result'),
      actual: optionalText.describe('Actual result'),
      environment: optionalText,
      ...grades,
      task_id: taskRef.optional(),
      test_case_id: record('Test case').optional(),
    },
    async run({ project_id, task_id, test_case_id, ...fields }, client) {
      // If the task were missed only after the defect is filed, the agent would file it again.
      const task = task_id ? await client.task(task_id) : undefined;
      // The project and test case are resolved while the arguments are built, before the defect is
      // sent, so a bad reference to either files nothing.
      const defect = await saveDefect(client, {
        ...fields,
        project_id: await client.projectId(project_id),
        case_id: test_case_id ? recordId(test_case_id, 'test case') : undefined,
      });
      // The link needs the new defect's id and so comes last. If it fails, the defect exists
      // already.
      return task ? { ...defect, task_id: await linkToTask(client, defect.id, task.id) } : defect;
    },
  }),
  tool({
    name: 'get_defect',
    description:
      'Read one Test Lab defect with its description, steps to reproduce, expected and actual result, comments and links.',
    input: { defect_id: record('Defect') },
    async run({ defect_id }, client) {
      type Detail = { defect: DefectRow; comments?: { id: number; body: string; created: string }[]; links?: unknown[] };
      const path = `${DEFECTS}/detail/${recordId(defect_id, 'defect')}`;
      const { defect, comments, links } = await client.lab<Detail>({ path });
      // Comments are narrowed to three fields, while links are passed on as the server gives them.
      // Either list may be missing and is then empty.
      return {
        ...defectView(requireRecord(defect)),
        comments: (comments ?? []).map(({ id, body, created }) => ({ id, body, created })),
        links: links ?? [],
      };
    },
  }),
  tool({
    name: 'update_defect',
    description:
      "Change a defect's title, description, steps to reproduce, expected or actual result, severity or priority. Only the fields you pass change.",
    input: {
      defect_id: record('Defect'),
      title: text(1).optional(),
      description: optionalText,
      steps_to_reproduce: optionalText,
      expected: optionalText,
      actual: optionalText,
      ...grades,
    },
    // The `id` is what makes `saveDefect` edit instead of create.
    run: async ({ defect_id, ...fields }, client) => saveDefect(client, { id: recordId(defect_id, 'defect'), ...fields }),
  }),
  tool({
    name: 'set_defect_status',
    description:
      'Move a defect through the Test Lab workflow: new, open, in_progress, fixed, retest, verified, closed, rejected or duplicate. Use fixed after a fix is pushed, verified when a retest passes, open to reopen a fix that failed. Closing statuses (verified, closed, rejected, duplicate) take a resolution (fixed, wont_fix, duplicate, cannot_reproduce, works_as_designed); a sensible one is used when omitted.',
    input: { defect_id: record('Defect'), status: text(1, 50), resolution: optionalText },
    async run({ defect_id, ...input }, client) {
      const id = recordId(defect_id, 'defect');
      const status = vocab(input.status, STATUS_WORDS);
      // A resolution from the agent wins; otherwise the translated status picks one. "retested"
      // becomes "verified" and gets "fixed", while "reopened" becomes "open" and gets none.
      const body = { id, status, resolution: vocab(input.resolution) ?? CLOSING_RESOLUTIONS.get(status ?? '') };
      await client.lab({ method: 'POST', path: `${DEFECTS}/status`, body });
      // Returns what was sent, so that the agent sees which status and resolution were used in
      // place of its own words.
      return body;
    },
  }),
  tool({
    name: 'link_defect',
    description: 'Link a defect to a task and/or a test case.',
    input: { defect_id: record('Defect'), task_id: taskRef.optional(), test_case_id: record('Test case').optional() },
    async run({ defect_id, task_id, test_case_id }, client) {
      const id = recordId(defect_id, 'defect');
      // Checked before any write, as there would be nothing to link.
      if (!task_id && !test_case_id) throw new Error('Give task_id, test_case_id or both.');
      const taskId = task_id ? await linkToTask(client, id, task_id) : undefined;
      // A test case is a field of the defect, not a link, so setting it replaces the one before.
      const saved = test_case_id ? await saveDefect(client, { id, case_id: recordId(test_case_id, 'test case') }) : undefined;
      return { id, task_id: taskId, case_id: saved?.case_id };
    },
  }),
  tool({
    name: 'add_defect_comment',
    description: 'Comment on a defect, e.g. retest evidence: what was run, the request and response, and the outcome.',
    input: { defect_id: record('Defect'), body: text(1, COMMENT_MAX) },
    async run({ defect_id, body }, client) {
      const id = recordId(defect_id, 'defect');
      await client.lab({
        method: 'POST',
        path: `${TEST_LAB}/comments/add`,
        body: { entity_type: 'defect', entity_id: id, body },
      });
      // `lab` throws unless the server reports success, so reaching this line is the confirmation.
      return { defect_id: id, commented: true };
    },
  }),
];
