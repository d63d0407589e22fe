/*
 * Shows how many of a project's tasks are in each lane of the Agent Board, for the user's own
 * agents or the whole team's. The stored scope and the project's id select the request, and a
 * change of either one asks for another board. The answer goes through countLanes, which turns
 * lanes and cards into ordered pairs, and then into tiles. A v4 project gets a fixed sentence
 * instead.
 */
import { Bot } from 'lucide-react';
import type { AgentBoardSnapshot } from '../../api/agent-board-records.js';
import { fetchBoard } from '../../api/agent-board.js';
import { useAnswerInSight } from '../../api/answer.js';
import type { ProjectSummary } from '../../api/projects.js';
import { isV4 } from '../../api/source.js';
import { InlineError } from '../../kit/inline-error.js';
import { Segmented } from '../../kit/segmented.js';
import { Skeleton } from '../../kit/skeleton.js';
import { StatTile, StatTiles } from '../../kit/stats.js';
import { ViewHeader } from '../../kit/view.js';
import { sessionStatusLabels } from '../../shared/format/labels.js';
import { useStoredChoice } from '../../stores/use-stored-choice.js';

const SCOPES = [
  { value: 'mine', label: 'Me' },
  { value: 'all', label: 'Team' },
] as const;

/** Tasks by lane, in the board's order. Lanes that are only on cards come last. */
export function countLanes({ lanes, cards }: Pick<AgentBoardSnapshot, 'lanes' | 'cards'>): [lane: string, count: number][] {
  // A Map keeps the order in which keys were first set. Starting with the board's lanes at 0 fixes
  // their order and keeps empty lanes in the result.
  const counts = new Map<string, number>(lanes.map(lane => [lane, 0]));
  for (const { lane } of cards) counts.set(lane, (counts.get(lane) ?? 0) + 1);
  return [...counts];
}

/**
 * Object.hasOwn keeps a lane named like an inherited property, such as "constructor", from being
 * looked up. A lane without a label shows its raw name.
 */
const labelOf = (lane: string) =>
  Object.hasOwn(sessionStatusLabels, lane) ? sessionStatusLabels[lane as keyof typeof sessionStatusLabels].label : lane;

/** How many tasks of the project have agents working on them, by status. */
export function ProjectAgentActivity({ project }: { project: ProjectSummary }) {
  const [scope, setScope] = useStoredChoice('qv.agentActivity.scope', SCOPES, 'all');
  const v4 = isV4(project);
  const { uniqId } = project;
  const ask = () => fetchBoard(uniqId, 14, scope);
  // Hooks must run in the same order on each render, so this comes before the return for v4, and
  // false takes the place of the request there.
  const { value, error, loading, reload } = useAnswerInSight(!v4 && ask, [uniqId, scope], {
    keptAs: 'agent activity',
    isBusy: () => false,
  });
  if (v4)
    return <p className="p-4 text-muted-foreground">Agent activity for v4 projects arrives with the Agent Board link to v4.</p>;
  return (
    <section aria-label="Agent activity" aria-busy={loading}>
      <ViewHeader>
        <h2 className="flex flex-1 items-center gap-2 font-medium whitespace-nowrap">
          <Bot className="text-muted-foreground" />
          Agent activity
        </h2>
        <Segmented aria-label="Whose agents" options={SCOPES} value={scope} onChange={setScope} />
      </ViewHeader>
      {error && <InlineError className="m-3" message={`Agent Board unavailable: ${error}`} onRetry={reload} retrying={loading} />}
      {!value && !error && <Skeleton className="m-3 h-48" />}
      {value && (
        <StatTiles className="m-3">
          {countLanes(value).map(([lane, count]) => (
            <StatTile key={lane} label={labelOf(lane)} value={count} className="last:odd:col-span-full" />
          ))}
        </StatTiles>
      )}
    </section>
  );
}
