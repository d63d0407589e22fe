// @vitest-environment happy-dom
import { useEffect } from 'react';
import { test, vi } from 'vitest';
import { openTab } from '../../../../dev/stories/open-tab.js';
import type { Choose } from '../../../../dev/stories/random.js';
import { tellStories, type Always } from '../../../../dev/stories/tell-stories.js';
import type { BacklogTask } from '../../api/backlog.js';
import { onPageEvent } from '../../api/page-events.js';
import type { ProjectDetail } from '../../api/projects.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { ALL } from './board-page.js';
import { useBoard } from './use-board.js';

const alpha: ProjectDetail = { uniqId: 'p-alpha', source: 'qd', id: 11, short_name: 'ALP', task_type: 2 };
/** A project of the other server, where the same numbers stand for other tasks. */
const vega: ProjectDetail = { ...alpha, uniqId: 'p-vega', source: 'v4' };
const COLUMNS = ['New', 'Doing', 'Done'];
const GROUPS = ['todo', 'inProgress', 'done'] as const;
const keyOf = ({ source, id }: BacklogTask) => `${source} ${id}`;
/** The server sends so many cards of a group at a time. */
const PAGE = 20;
/** After a drop, the user aims at the next card for so long. */
const AIM_MS = 2000;

test('stories of a board on which several people and agents move cards', async () => {
  const errors = vi.spyOn(toast, 'error');
  await tellStories(servers => {
    errors.mockClear();
    for (const { grow, world } of Object.values(servers)) {
      grow('tasks', 150);
      for (const task of world.tasks) task.milestone_id = 21;
    }
    /** The cards that the user has dropped, with the columns where they have to stay until somebody else moves them. */
    const dropped = new Map<string, string>();
    const moved = new Set<string>();
    let droppedAt = -Infinity;
    let chosen = { project: alpha, hideClosed: false };
    const tab = openTab(() => {
      // The user is told that the card may not have been moved, and sees it in its old column until the board has loaded again.
      useEffect(() => onPageEvent('qv:answer-lost', () => dropped.clear()), []);
      return useBoard(chosen.project, { sprint: ALL, search: '', assignee: ALL, hideClosed: chosen.hideClosed });
    });
    const world = () => servers[chosen.project.source].world;

    function drop(choose: Choose): string | undefined {
      const { page, move } = tab.list();
      const card = choose(Object.values(page?.tasksByStatus ?? {}).flat());
      const status = choose(page?.statuses ?? []);
      if (!card || !status || card.custom_status_id === status.id) return;
      const key = keyOf(card);
      moved.add(key);
      droppedAt = Date.now();
      dropped.set(key, status.name);
      void move(card, status).then(() => {
        const isRefused = String(errors.mock.lastCall?.[0]).startsWith(`Could not move #${card.case_no}:`);
        if (isRefused && dropped.get(key) === status.name) dropped.delete(key);
      });
      return `The user drops card ${card.id} on "${status.name}".`;
    }
    function loadMore(choose: Choose): string | undefined {
      const { page, loadingGroup, loadMore } = tab.list();
      const group = choose(GROUPS.filter(name => page?.hasMore[name]));
      if (!group || loadingGroup) return;
      void loadMore(group);
      return `The user loads more of "${group}".`;
    }
    function choose(choice: Partial<typeof chosen>): string {
      chosen = { ...chosen, ...choice };
      tab.draw();
      return `The user chooses ${chosen.project.uniqId}, ${chosen.hideClosed ? 'without' : 'with'} closed tasks.`;
    }
    function changeElsewhere(choose: Choose): string {
      const { tasks, statuses } = servers.qd.world;
      const [task, status] = [choose([...tasks].slice(0, 60))!, choose([...statuses])!];
      const who = choose(['An agent', 'A colleague']);
      dropped.delete(`qd ${task.id}`);
      Object.assign(task, { title: `${task.title}, changed`, custom_status_id: status.id });
      if (who === 'An agent') notifyTaskUpdated(task.id, 'qd');
      return `${who} changes card ${task.id} and moves it to "${status.name}".`;
    }

    /** The choice for which the cards in sight were sent. */
    let answered = chosen;
    function look() {
      const { page, loading, loadingGroup } = tab.list();
      if (!page || !loading) answered = chosen;
      const columns = COLUMNS.map(name => page?.tasksByStatus[name] ?? []);
      // A card that other filters have removed may come back with "Load more" as it was before the drop, until the next reload.
      const inSight = columns.flat().map(keyOf);
      const isGone = (key: string) => page && key.startsWith(chosen.project.source) && !inSight.includes(key);
      for (const key of dropped.keys()) if (isGone(key)) dropped.delete(key);
      return {
        choice: answered,
        columns,
        hidesClosed: chosen.hideClosed && !loading,
        hasMore: page?.hasMore ?? {},
        group: page && loadingGroup,
        failedLoads: errors.mock.calls.filter(([text]) => String(text).startsWith('Could not load more')).length,
        isAiming: Date.now() - droppedAt < AIM_MS,
      };
    }
    type View = ReturnType<typeof look>;
    /** The cards of a column that the user has moved, and those that the user has left alone. */
    const drops = ({ columns }: View, at: number) => columns[at]!.map(keyOf).filter(key => moved.has(key));
    const others = ({ columns }: View, at: number) => columns[at]!.map(keyOf).filter(key => !moved.has(key));
    const mayMove = (now: View, before: View) => !now.isAiming || !before.isAiming || now.choice !== before.choice;

    const always: Always<View> = {
      'cards or an error come after "Load more"': (now, before) => {
        if (now.failedLoads > before.failedLoads) return !now.group;
        if (!before.group || now.group || now.choice !== before.choice) return true;
        const at = GROUPS.indexOf(before.group);
        // The last cards may be on the board already, as the user has dropped them there.
        return now.columns[at]!.length > before.columns[at]!.length || !now.hasMore[before.group];
      },
      'closed tasks are hidden': view => !view.hidesClosed || others(view, 2).length === 0,
      'cards that "Load more" has brought do not vanish': (now, before) =>
        now.choice !== before.choice || now.columns.every((cards, at) => before.columns[at]!.length - cards.length < PAGE),
      'a card stays in the column where the user has dropped it': ({ columns }) =>
        columns.every((cards, at) => cards.every(card => [undefined, COLUMNS[at]].includes(dropped.get(keyOf(card))))),
      'no card moves under the hand': (now, before) =>
        mayMove(now, before) ||
        COLUMNS.every((_, at) => others(before, at).every((key, place) => others(now, at)[place] === key)),
      'dropped cards keep their order': (now, before) =>
        mayMove(now, before) ||
        COLUMNS.every((_, at) => {
          const [old, fresh] = [drops(before, at), drops(now, at)];
          return old.filter(key => fresh.includes(key)).join() === fresh.filter(key => old.includes(key)).join();
        }),
    };

    return {
      tab,
      byUser: [
        drop,
        drop,
        drop,
        loadMore,
        loadMore,
        () => choose({ project: chosen.project === alpha ? vega : alpha }),
        () => choose({ hideClosed: !chosen.hideClosed }),
      ],
      byOthers: [changeElsewhere],
      look,
      always,
      atTheEnd: {
        'each column is as on the server': () => {
          const { tasks, statuses } = world();
          return [...statuses].every(({ id, name }) => {
            const shown = (tab.list().page?.tasksByStatus[name] ?? []).map(task => `${task.id} ${task.title}`);
            const isHidden = chosen.hideClosed && name === 'Done';
            const sent = tasks.where(task => task.project_id === 11 && task.custom_status_id === id && !isHidden);
            const first = sent.slice(0, Math.max(shown.length, PAGE)).map(task => `${task.id} ${task.title}`);
            return shown.join() === first.join();
          });
        },
      },
    };
  });
});
