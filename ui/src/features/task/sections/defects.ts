// The defects of a task, from the server's Test Lab.
import { isRecord, numberOf } from '#contract/values.js';
import { anyText, integer, list, record } from '../../../api/readers.js';
import { requestApiEnvelope } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';
import type { DefectBrief } from '../../agent-work/index.js';

const TEST_LAB_API_BASE = '/test-lab/api';
export const DEFECTS_POLL_MS = 30_000;
const CLOSED_DEFECT_STATUSES = ['fixed', 'retest', 'verified', 'closed', 'rejected', 'duplicate'];
const SEVERE_DEFECT_SEVERITIES = ['blocker', 'critical', 'major'];

export const readDefect = record({
  id: integer,
  defect_no: numberOf,
  title: anyText,
  /** HTML */
  description: anyText,
  severity: anyText,
  status: anyText,
  // Only a defect's details contain these three.
  steps_to_reproduce: anyText,
  expected: anyText,
  actual: anyText,
});
export type Defect = ReturnType<typeof readDefect>;

export async function fetchWorkitemDefects(taskId: number, source: Source): Promise<Defect[]> {
  const { defects } = await requestApiEnvelope({
    path: `${TEST_LAB_API_BASE}/links/workitem-defects`,
    query: { workitem_id: taskId },
    source,
  });
  return list(readDefect)(defects);
}

/** A defect without a status is new, and counts as open. */
export const isOpenDefect = ({ status }: Defect): boolean => !CLOSED_DEFECT_STATUSES.includes(status.trim().toLowerCase());
export const isSevere = ({ severity }: Defect): boolean => SEVERE_DEFECT_SEVERITIES.includes(severity.toLowerCase());

export const defectLabel = ({ id, defect_no }: Defect): string => (defect_no ? `BUG-${defect_no}` : `#${id}`);

/** Turns "in_progress" into "In progress". */
export function humanizeDefectValue(value: string): string {
  const words = value.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** What agents need to know about the defects. If the details of one cannot be loaded, its row in the list is used. */
export function buildDefectBriefs(defects: readonly Defect[], source: Source): Promise<DefectBrief[]> {
  const detailOf = async (row: Defect): Promise<Defect> => {
    const path = `${TEST_LAB_API_BASE}/defects/detail/${row.id}`;
    const answer = await requestApiEnvelope({ path, source }).catch(() => null);
    return isRecord(answer?.['defect']) ? readDefect(answer['defect']) : row;
  };
  return Promise.all(defects.map(async row => briefOf(await detailOf(row))));
}

function briefOf(defect: Defect): DefectBrief {
  const { id, title, severity, status, description, steps_to_reproduce, expected, actual } = defect;
  const parts = [
    description,
    steps_to_reproduce && `Steps to reproduce: ${steps_to_reproduce}`,
    expected && `Expected: ${expected}`,
    actual && `Actual: ${actual}`,
  ];
  return {
    id,
    defect_no: defectLabel(defect),
    title: title || `Defect ${id}`,
    severity: severity || null,
    status: status || null,
    description: parts.filter(Boolean).join('\n') || null,
  };
}
