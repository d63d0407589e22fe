// Loads the data for the Tasks mode. Unchanged content stays the same object, so that a poll without news does not render
// the list of sessions again.
import { useState } from 'react';
import type { BoardScope } from '../../../api/agent-board-records.js';
import { fetchBoard } from '../../../api/agent-board.js';
import { isSameJson, useAnswer, useAnswerInSight } from '../../../api/answer.js';
import { ApiError } from '../../../api/request.js';

const BOARD_POLL_MS = 20_000;

function useUnchanged<T>(value: T): T {
  const [last, setLast] = useState({ given: value, kept: value });
  if (last.given === value) return last.kept;
  const kept = isSameJson(last.kept, value) ? last.kept : value;
  setLast({ given: value, kept });
  return kept;
}

async function loadBoard(project: string, days: number, scope: BoardScope) {
  try {
    return { board: await fetchBoard(project, days, scope), updatedAt: Date.now() };
  } catch (error) {
    throw error instanceof ApiError ? error : new Error('Could not load the Agent Board.');
  }
}

export function useAgentBoard(project: string, days: number, scope: BoardScope) {
  const ask = () => loadBoard(project, days, scope);
  const { value, error, loading, reload } = useAnswerInSight(ask, [project, days, scope], { every: BOARD_POLL_MS });
  return { board: useUnchanged(value?.board), updatedAt: value?.updatedAt, error, loading, reload };
}

/**
 * Loads something on mount, and again when `refreshKey` has changed. If that takes longer than the board's poll, it finishes
 * first, as it would otherwise never succeed. Empty until the first answer.
 */
export function useBoardLookup<Key, Value>(ask: () => Promise<Map<Key, Value>>, refreshKey: unknown): ReadonlyMap<Key, Value> {
  const [empty] = useState(() => new Map<Key, Value>());
  const [askedFor, setAskedFor] = useState(refreshKey);
  const { value = empty, loading } = useAnswer(ask, [], { reloadOn: askedFor });
  if (!loading && askedFor !== refreshKey) setAskedFor(refreshKey);
  return useUnchanged(value);
}
