// Converts the servers' records to the words and units that agents get, and back.
import { isHtml, writtenText } from '../../contract/html-text.js';
import { DESCRIPTION_MAX } from '../../contract/task.js';
import { requireRecord, type ToolClient } from './client.js';
import type { Comment, RelatedTask, TaskDetail, TaskRow } from './records.js';
import { htmlToMarkdown } from './texts/page-markdown.js';
import { showText, type StoredText } from './known-texts.js';
import { rewriteText } from './texts/rewrite-text.js';

/**
 * "urgent" and "high" share code 0, so a task saved as urgent is read back as "high".
 */
const PRIORITY_CODES = new Map([
  ['urgent', 0],
  ['high', 0],
  ['medium', 1],
  ['low', 2],
]);
/**
 * The index is the code, so the order has to agree with `PRIORITY_CODES`.
 */
const PRIORITY_NAMES = ['high', 'medium', 'low'];

const [NEW, IN_PROGRESS] = [1, 2];
export const CLOSED = 3;
/**
 * Several words lead to one group: a filter for "cancelled" also finds tasks that were completed
 * or resolved. "open" is the only word for two groups.
 */
const STATUS_MASTERS = new Map([
  ['pending', [NEW]],
  ['new', [NEW]],
  ['open', [NEW, IN_PROGRESS]],
  ['in_progress', [IN_PROGRESS]],
  ['started', [IN_PROGRESS]],
  ['completed', [CLOSED]],
  ['closed', [CLOSED]],
  ['resolved', [CLOSED]],
  ['cancelled', [CLOSED]],
]);

export const SECONDS_PER_HOUR = 3600;
const COMMENT_LIMIT = 4000;

/** A description or a comment with the marks that `rewriteText` turns back. */
const markedText = (stored: string) => (isHtml(stored) ? htmlToMarkdown(stored) : writtenText(stored));

/**
 * `text` and `read` use the same conversion, so equal stored values give equal text. `html` is
 * empty for a text without markup, by the same `isHtml` test that picks the conversion.
 */
export const storedText = (stored: string): StoredText => ({
  text: markedText(stored),
  html: isHtml(stored) ? stored : '',
  // Holds on to the stored original, since the agent's text alone lacks what the conversion left
  // out.
  rewrite: text => rewriteText(stored, text),
  read: markedText,
});

export const descriptionText = (client: ToolClient, { id, message }: TaskDetail, limit = DESCRIPTION_MAX) =>
  showText(client, { reader: 'get_task', id }, markedText(message ?? ''), limit);

export function priorityCode(word: string): number {
  const code = PRIORITY_CODES.get(word.trim().toLowerCase());
  // Compared with undefined because code 0 is valid: `!code` would refuse "high" and "urgent".
  if (code === undefined) throw new Error(`Unknown priority "${word}". Use low, medium, high or urgent.`);
  return code;
}

/**
 * Takes numbers and numeric strings. Null counts as 0 and gives "high"; undefined or a code
 * outside the list gives "none".
 */
export const priorityName = (code: unknown) => PRIORITY_NAMES[Number(code)] ?? 'none';

/** The groups of statuses for comma-separated words; undefined for no filter. */
export function statusMasters(words: string | undefined): number[] | undefined {
  if (!words) return undefined;
  const wanted = words.split(',').map(w => w.trim().toLowerCase());
  // Blank words are dropped, so "open, " works like "open", and "," gives an empty list instead of
  // undefined. One unknown word fails the whole filter.
  const masters = wanted.filter(Boolean).flatMap(word => {
    const known = STATUS_MASTERS.get(word);
    if (!known) throw new Error(`Unknown status "${word}". Use ${[...STATUS_MASTERS.keys()].join(', ')}.`);
    return known;
  });
  // Groups can overlap: "open, new" gives 1, 2, 1 and leaves here as 1, 2.
  return [...new Set(masters)];
}

/** Converts 1.5 to "1:30", the form of an estimate in some requests. */
export function hoursToClock(hours: number): string {
  // Rounded to whole minutes before the split: 1.999 hours are 119.94 minutes, then 120, so
  // "2:00". Rounding only the rest would give "1:60".
  const minutes = Math.round(hours * 60);
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
}

export const hoursToSeconds = (hours: number) => Math.round(hours * SECONDS_PER_HOUR);
/**
 * Dividing by 36 counts hundredths of an hour: 100 seconds are 2.78, rounded to 3, so 0.03. That
 * is 108 seconds when converted back, so a round trip is not exact. What is not a number gives 0.
 */
export const secondsToHours = (seconds: unknown) => Math.round((Number(seconds) || 0) / (SECONDS_PER_HOUR / 100)) / 100;

export interface Page<T> {
  items: T[];
  total: number;
  page: number;
  limit: number;
}

/** Makes a page of a list that the server sends as a whole. */
export function pageOf<T>(all: T[], page?: number, limit?: number): Page<T> {
  // A missing limit or 0 becomes 20, a negative one 1, and 500 is cut to 100.
  const size = Math.min(Math.max(Number(limit) || 20, 1), 100);
  const at = Math.max(Number(page) || 1, 1);
  // Pages count from 1: page 3 of 45 entries by 20 is slice(40, 60), the last five. A page past
  // the end has no items but still the full total.
  return { items: all.slice((at - 1) * size, at * size), total: all.length, page: at, limit: size };
}

/**
 * Missing parts leave no stray space. If all are missing the result is empty, and `commentView`
 * goes on to `user_name`.
 */
export const fullName = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' ');

/** Empty text and 0 count as missing, since servers write them for "none". */
export const taskView = (row: TaskRow) => ({
  id: Number(requireRecord(row).id),
  uniq_id: row.uniq_id,
  key: `#${row.case_no}`,
  title: row.title,
  project_id: row.project_id || row.project?.id,
  status: row.status_name || null,
  custom_status_id: row.custom_status_id || null,
  priority: priorityName(row.priority),
  type: row.type_short_name || row.type_name || null,
  type_id: row.type_id || null,
  assigned_to: row.assign_to || null,
  start_date: row.start_date || row.gantt_start_date || null,
  due_date: row.due_date || null,
  estimated_hours: secondsToHours(row.estimated_hours),
  story_points: row.story_point || 0,
  sprint_id: row.milestone_id || null,
  epic_id: row.epic_id || null,
  feature_id: row.feature_id || null,
  parent_task_id: row.parent_task_id || null,
});

export const commentView = (client: ToolClient, { id, body, message, ...comment }: Comment, limit = COMMENT_LIMIT) => ({
  id,
  author: fullName(comment.author_name, comment.author_last_name) || comment.user_name || '',
  user_id: comment.user_id,
  at: comment.dt_created || comment.created || '',
  body: showText(client, { reader: 'get_task_comment', id }, markedText(body || message || ''), limit),
});

/** The key of a related task. Some servers leave its number out. */
export const relatedKey = ({ case_no }: RelatedTask) => (case_no ? `#${case_no}` : undefined);
