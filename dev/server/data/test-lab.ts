/*
 * Supplies the starting data of the test area: tables for defects, their task links and comments,
 * scenarios and cases. The tables begin empty except for one defect and its link to a task. That
 * defect is layered from the blank defaults, then the wording for the given kind, then its own
 * values, and a later layer overrides an earlier one. The blank objects are exported so that other
 * code can start new records from the same defaults.
 */
import type { Clock } from '../core/clock.js';
import { Table } from '../core/table.js';
import type { Defect, Id, Iso, Scenario, TestCase } from '../records.js';
import type { Kind } from './kind.js';

/**
 * The row has no case_count, so code that needs a full Scenario has to supply the number itself.
 */
export interface StoredScenario extends Omit<Scenario, 'case_count'> {
  project_id: Id;
  /** No longer listed. */
  archived: boolean;
}

/**
 * Required makes the optional fields of TestCase mandatory here, which is why blankCase spells out
 * an empty value for so many of them.
 */
export interface StoredCase extends Required<TestCase> {
  project_id: Id;
  archived: boolean;
}

/** A new defect, without its number and the values that its reporter enters. */
export const blankDefect = (created: Iso) => ({
  severity: 'major',
  priority: 'medium',
  status: 'new',
  resolution: null,
  case_id: null,
  description: '',
  steps_to_reproduce: '',
  expected: '',
  actual: '',
  environment: '',
  created,
});

export const blankScenario = { description: '', priority: 'medium', state: 'draft', archived: false };

export const blankCase = {
  scenario_id: null,
  priority: 'medium',
  type: 'functional',
  state: 'draft',
  description: '',
  preconditions: '',
  expected_result: '',
  steps: [],
  archived: false,
};

/**
 * Looked up by kind in startTestLab, so a further kind needs its own entry with the same six
 * fields.
 */
const WORDS = {
  desktop: {
    title: 'Login keeps failing after a password change',
    description: '<p>Signed out, changed nothing else, and the form still says <em>"Session expired"</em>.</p>',
    steps_to_reproduce: '1. Change the password.\n2. Sign out.\n3. Sign in with the new password.',
    expected: 'The dashboard opens.',
    actual: 'The form comes back with "Session expired".',
    environment: 'Firefox on Windows 11',
  },
  v4: {
    title: 'The van jumps back to the depot',
    description: '<p>After the second scan the map shows the depot again.</p>',
    steps_to_reproduce: '1. Scan a parcel twice.\n2. Open its map.',
    expected: 'The place of the last scan.',
    actual: 'The depot.',
    environment: 'Chrome on Android',
  },
};

/** With the one defect of task 4. Its id differs from all numbers that people see. */
export const startTestLab = (kind: Kind, clock: Clock) => ({
  defects: new Table<Defect>('Defect', [
    {
      ...blankDefect(clock.iso(-1)),
      ...WORDS[kind],
      id: 31,
      defect_no: 1,
      project_id: 11,
      severity: 'critical',
      priority: 'high',
    },
  ]),
  /** The tasks that a defect was found in. */
  defectLinks: new Table<{ id: Id; defect_id: Id; task_id: Id }>('Link', [{ id: 1, defect_id: 31, task_id: 4 }]),
  defectComments: new Table<{ id: Id; defect_id: Id; user_id: Id; body: string; created: Iso }>('Comment'),
  scenarios: new Table<StoredScenario>('Test scenario'),
  cases: new Table<StoredCase>('Test case'),
});
