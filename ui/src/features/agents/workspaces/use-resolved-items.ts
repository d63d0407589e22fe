import { useState } from 'react';
import { resolveWorkItems } from '../../../api/agent-board.js';
import type { ResolvedWorkItem } from '../../../api/agent-board-records.js';
import { useAnswerInSight } from '../../../api/answer.js';

/**
 * The work items for task references. They are loaded when the references change and when the user comes back, not at every poll
 * of the sessions. The last answer stays while they are loaded, or if that fails.
 */
export function useResolvedItems(refs: readonly string[]): ReadonlyMap<string, ResolvedWorkItem> {
  const distinct = [...new Set(refs)].sort();
  const ask = async () => new Map(Object.entries(await resolveWorkItems(distinct)));
  const { value } = useAnswerInSight(ask, [distinct.join(',')]);
  const [last, setLast] = useState(() => new Map<string, ResolvedWorkItem>());
  if (value && value !== last) setLast(value);
  return last;
}
