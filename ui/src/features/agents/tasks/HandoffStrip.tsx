/*
 * Lists who handed which task to whom, with the next step and links to the task and the handoff
 * page. The tasks are grouped by id, the handoffs are looked up for those ids, and the two are
 * joined into rows. Tasks without a current handoff get no row.
 */
import { ArrowRightLeft, FileText } from 'lucide-react';
import { SOURCE_DESKTOP } from '#contract/data.js';
import { grouped } from '#contract/grouped.js';
import type { ItemRef } from '../../../api/agent-board-records.js';
import { handoffSenderLabel, handoffsForTasks } from '../../../api/handoffs.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { SectionCard } from '../../../kit/section-card.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import { openWikiPageTab } from '../../../shared/tabs/open-wiki-page.js';
import { useBoardLookup } from './use-agent-board.js';

/** The open handoffs of these tasks. They are loaded again when `refreshKey` changes. */
export function HandoffStrip({ tasks, refreshKey }: { tasks: readonly ItemRef[]; refreshKey: unknown }) {
  // The same task may be passed more than once. Grouping asks for each id once and leaves one row
  // for it, which also keeps the row keys unique.
  const byId = grouped(tasks, ({ id }) => id);
  // Has to stay above the early return, because hooks must run on every render. Beside the loader
  // it gets only refreshKey, so a caller that passes other tasks should change the key too.
  const handoffs = useBoardLookup(() => handoffsForTasks([...byId.keys()], SOURCE_DESKTOP), refreshKey);
  // Takes the first task of each group. An empty array drops the entry, so three tasks of which
  // one has a current handoff give one row.
  const rows = [...byId].flatMap(([id, [task]]) => {
    const handoff = handoffs.get(id)?.current;
    return task && handoff ? { task, handoff } : [];
  });
  // Without rows the whole card is left out, so that no heading stands above an empty list.
  if (rows.length === 0) return null;
  return (
    <SectionCard flush title="Who has the work" icon={<ArrowRightLeft />}>
      <ul>
        {rows.map(({ task, handoff }) => (
          <li key={task.id} className="flex items-center gap-3 border-b py-1.5 pr-1.5 pl-3 last:border-b-0">
            <div className="min-w-0 flex-1">
              <div className="flex items-center gap-2">
                <button
                  type="button"
                  className="min-w-0 truncate rounded-sm text-left hover:underline"
                  onClick={() => openTaskTab(task, SOURCE_DESKTOP)}
                >
                  <span className="mr-0.5 font-mono text-sm text-muted-foreground">{task.key}</span> <bdi>{task.title}</bdi>
                </button>
                <Badge tone="info" className="flex-none">
                  {handoff.stateLabel}
                </Badge>
              </div>
              <div className="flex gap-x-2 text-sm @max-[560px]:flex-col">
                <span className="max-w-full flex-none truncate">
                  <bdi>{handoffSenderLabel(handoff)}</bdi> <span className="text-muted-foreground">to</span>{' '}
                  <bdi>{handoff.to ?? 'nobody'}</bdi>
                </span>
                <span dir="auto" title={handoff.nextStep} className="min-w-0 truncate text-muted-foreground">
                  {handoff.nextStep}
                </span>
              </div>
            </div>
            <Button
              kind="quiet"
              size="sm"
              folds
              icon={<FileText />}
              onClick={() => openWikiPageTab({ id: handoff.pageId, title: `Handoff ${task.key}` }, SOURCE_DESKTOP)}
            >
              Handoff page
            </Button>
          </li>
        ))}
      </ul>
    </SectionCard>
  );
}
