import type { RefObject } from 'react';
import { useVirtualizer } from '@tanstack/react-virtual';
import type { BacklogTask } from '../../api/backlog.js';
import { ROW_HEIGHT } from './TaskGroupTable.js';
import type { TaskGroup } from './task-groups.js';

const HEADER_HEIGHT = 28;
/** Extra rows above and below the viewport, so that scrolling shows no gap. */
const SPARE_ROWS = 12;

/** Which rows of each group have to be rendered. Each heading, task and "Load more" is one line, and all lines have the same height. */
export function useGroupRows(
  groups: readonly TaskGroup[],
  collapsed: ReadonlySet<string>,
  viewport: RefObject<HTMLDivElement | null>,
) {
  const isOpen = (group: TaskGroup) => !collapsed.has(group.key);
  const tasks = groups.filter(isOpen).flatMap(group => group.tasks);
  let lines = 0;
  const places = groups.map(group => {
    const first = lines + 1;
    lines = first + (isOpen(group) ? group.tasks.length + Number(group.hasMore) : 0);
    return { group, first };
  });
  const rows = useVirtualizer({
    count: lines,
    getScrollElement: () => viewport.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: SPARE_ROWS,
    scrollMargin: HEADER_HEIGHT,
    scrollPaddingStart: HEADER_HEIGHT + ROW_HEIGHT, // the header and the group's heading stay in sight
  });
  const drawn = rows.getVirtualItems();
  const [start, end] = [drawn[0]?.index ?? 0, (drawn.at(-1)?.index ?? -1) + 1];

  return {
    /** The tasks of the open groups, from top to bottom. */
    tasks,
    /** Each group with the range of its tasks to render; the end is exclusive. */
    ranges: places.map(({ group, first }) => {
      const within = (line: number) => Math.min(Math.max(line - first, 0), group.tasks.length);
      return { group, from: within(start), to: within(end) };
    }),
    /** The task `step` rows further down, but at most the last or first; the first when `taskId` is in no open group. */
    taskFrom(taskId: number | null, step: number): BacklogTask | undefined {
      const at = tasks.findIndex(task => task.id === taskId);
      return tasks[at < 0 ? 0 : Math.max(0, Math.min(at + step, tasks.length - 1))];
    },
    scrollTo({ id }: BacklogTask) {
      for (const { group, first } of places) {
        const position = group.tasks.findIndex(task => task.id === id);
        if (position >= 0) rows.scrollToIndex(first + position);
      }
    },
  };
}
