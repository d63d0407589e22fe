// How the tasks, stories and epics that sessions are linked to are read from the server's answers.
import { textOf } from '#contract/values.js';
import type { ItemRef, ResolvedWorkItem, WorkItem } from './agent-board-records.js';
import { anyText, integer, keyed, orNull, record } from './readers.js';

const itemFields = { id: integer, key: anyText, title: anyText };
const itemOrNull = orNull(record<ItemRef>(itemFields));

export const readWorkItem = record<WorkItem>({ ...itemFields, uniq_id: anyText, type_short_name: textOf, project_name: anyText });

export const readResolvedItems = keyed(
  record<ResolvedWorkItem>({
    key: anyText,
    title: anyText,
    project_name: anyText,
    project_uniq_id: anyText,
    epic: itemOrNull,
    story: itemOrNull,
  }),
);
