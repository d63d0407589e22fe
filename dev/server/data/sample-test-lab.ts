/*
 * Fills the defect and test-case tables of a sample world from the two constants below, picking
 * the list that matches the kind of the world. Each defect names a task by title and is stored in
 * that task's project, then tied to it by a link record. Scenarios and their cases all go into
 * project 11, and a case needs the id that its scenario got on being added. The tasks have to be
 * in the world beforehand, as a defect whose task is not found is left out.
 */
import type { Clock } from '../core/clock.js';
import type { Defect, TestCase } from '../records.js';
import type { World } from '../world.js';
import type { Kind } from './kind.js';
import { blankCase, blankDefect, blankScenario } from './test-lab.js';

/**
 * Three fields must be given. Any other field of a defect may be added and then replaces the blank
 * value.
 */
type SampleDefect = Pick<Defect, 'title' | 'severity' | 'status'> &
  Partial<Defect> & {
    /** The title of the task that it was found in. */
    task: string;
  };

interface SampleScenario {
  title: string;
  /**
   * A sample case takes its priority from the scenario, so it has none of its own.
   */
  priority: string;
  /** Each with its steps, what to do and what should happen. */
  cases: (Pick<TestCase, 'title' | 'type'> & { steps: [step: string, expected: string][] })[];
}

/**
 * The place in the list sets the time: the first entry is the most recent and each further one is
 * a day older. A title under "task" has to match a task title letter for letter, since a misspelt
 * one drops the defect without an error.
 */
const DEFECTS: Record<Kind, SampleDefect[]> = {
  desktop: [
    {
      title: 'Company names with umlauts come out as boxes',
      severity: 'major',
      priority: 'high',
      status: 'in_progress',
      task: 'Download an invoice as PDF',
      description: '<p>Invoice 2038, customer "Müller &amp; Söhne".</p>',
      steps_to_reproduce: '1. Open invoice 2038.\n2. Choose "Download".',
      expected: 'The name as on the screen.',
      actual: 'Two boxes in place of the umlauts.',
      environment: 'Any browser',
    },
    { title: 'The file is called "undefined.pdf"', severity: 'minor', status: 'new', task: 'Download an invoice as PDF' },
    {
      title: 'Page 2 of a long invoice is blank',
      severity: 'critical',
      status: 'fixed',
      resolution: 'fixed',
      task: 'Download an invoice as PDF',
    },
    {
      title: 'A request without a subject has no link',
      severity: 'trivial',
      status: 'open',
      task: 'Requests with an empty subject disappear',
    },
    {
      title: 'The account stays locked after a reset',
      severity: 'blocker',
      priority: 'urgent',
      status: 'verified',
      resolution: 'fixed',
      task: 'Lock an account after ten wrong passwords',
    },
    {
      title: 'The list is slow in an old browser',
      severity: 'minor',
      priority: 'low',
      status: 'rejected',
      resolution: 'works_as_designed',
      task: 'See all my invoices in one list',
    },
  ],
  v4: [
    { title: 'A short signature is not saved', severity: 'major', status: 'open', task: 'Sign on glass leaves gaps' },
    { title: 'The button "Next" covers the address', severity: 'minor', status: 'retest', task: 'Bigger buttons for gloves' },
    {
      title: 'The customer is told after the delivery',
      severity: 'critical',
      priority: 'high',
      status: 'new',
      task: 'Tell the customer when the van is near',
    },
  ],
};

/**
 * A scenario may have no cases, as "A request is answered" shows. It is stored all the same.
 */
const SCENARIOS: Record<Kind, SampleScenario[]> = {
  desktop: [
    {
      title: 'A customer signs in',
      priority: 'critical',
      cases: [
        {
          title: 'Sign in with the right password',
          type: 'smoke',
          steps: [
            ['Open the sign-in page', 'The e-mail field has the focus'],
            ['Enter address and password, press Enter', 'The dashboard opens'],
          ],
        },
        {
          title: 'Ten wrong passwords lock the account',
          type: 'security',
          steps: [['Enter a wrong password ten times', 'The account is locked']],
        },
        {
          title: 'A new password works at once',
          type: 'regression',
          steps: [['Change the password and sign in again', 'The dashboard opens']],
        },
      ],
    },
    {
      title: 'A customer pays an invoice',
      priority: 'high',
      cases: [
        {
          title: 'The total is the sum of all lines',
          type: 'functional',
          steps: [['Open an invoice with three tax rates', 'The total is right to the cent']],
        },
        {
          title: 'The PDF shows what the screen shows',
          type: 'acceptance',
          steps: [['Download an invoice', 'Names, lines and total are the same']],
        },
      ],
    },
    { title: 'A request is answered', priority: 'medium', cases: [] },
  ],
  v4: [
    {
      title: 'A parcel arrives',
      priority: 'high',
      cases: [
        { title: 'The customer signs on glass', type: 'functional', steps: [['Sign with a finger', 'The whole line is there']] },
        {
          title: 'The last scan decides the place',
          type: 'regression',
          steps: [['Scan the parcel twice', 'The map shows the van']],
        },
      ],
    },
  ],
};

export function addTestWork(world: World, clock: Clock): void {
  // The task title is split off here, so that "fields" holds only what belongs in the defect
  // record.
  for (const [at, { task: title, ...fields }] of DEFECTS[world.kind].entries()) {
    // The search covers every project and takes the first task with this title.
    const task = world.tasks.find(item => item.title === title);
    if (!task) continue;
    const { project_id } = task;
    // The times are 0.3, 1.3, 2.3 days ago and so on. The number is the count of stored defects
    // plus one, so a skipped sample leaves a gap in the times but none in the numbers. The
    // sample's fields are spread last to win over the blank ones.
    const defect = world.defects.add({
      ...blankDefect(clock.iso(-at - 0.3)),
      project_id,
      defect_no: world.defects.size + 1,
      ...fields,
    });
    // The link can only be made now, because it needs the id of the stored defect.
    world.defectLinks.add({ defect_id: defect.id, task_id: task.id });
  }
  for (const { title, priority, cases } of SCENARIOS[world.kind]) {
    const scenario = world.scenarios.add({ ...blankScenario, project_id: 11, title, priority, state: 'active' });
    for (const { steps, ...fields } of cases) {
      // The pairs are short to write in the sample, but a stored step is an object with named
      // fields.
      const list = steps.map(([step, expected]) => ({ step, expected }));
      const place = { project_id: 11, scenario_id: scenario.id };
      // Priority and state come after the sample's fields, so every case is active and as urgent
      // as its scenario.
      world.cases.add({ ...blankCase, ...place, ...fields, priority, state: 'active', steps: list });
    }
  }
}
