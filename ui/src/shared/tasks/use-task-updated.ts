import { useEffect, useEffectEvent } from 'react';
import { onPageEvent } from '../../api/page-events.js';
import type { Source } from '../../api/source.js';

type Handler = (taskId: number | undefined, source: Source | undefined) => void;

/** Hears of every task that was changed anywhere in the page, or of those on one server, or of one task there. */
export function useTaskUpdated(handler: Handler, only?: { source: Source; id?: number }): void {
  const { id: taskId, source } = only ?? {};
  const handle = useEffectEvent(handler);
  useEffect(
    () =>
      onPageEvent('qv:task-updated', detail => {
        const id = detail.taskId === undefined ? undefined : Number(detail.taskId);
        const isTask = taskId === undefined || id === undefined || id === taskId;
        const meant = isTask && (!source || !detail.source || detail.source === source);
        if (meant) handle(id, detail.source);
      }),
    [taskId, source],
  );
}
