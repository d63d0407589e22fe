import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import type { MyTasksState, PartlyLoaded } from './my-tasks.js';

/** What could not be loaded, as text for the user; null when nothing has failed. */
export function loadProblem({ error, failedProjects }: MyTasksState): string | null {
  const names = failedProjects.map(({ name }) => name);
  const failed =
    names.length > 0 && `Could not load ${names.length} ${names.length === 1 ? 'project' : 'projects'}: ${names.join(', ')}`;
  return [error, failed].filter(Boolean).join(' ') || null;
}

/** One strip for each project that has more tasks than were loaded. */
export const LoadReport = ({ state, onLoadMore }: { state: MyTasksState; onLoadMore: (entry: PartlyLoaded) => void }) =>
  state.more.map(entry => {
    const loadingIt = state.loadingMore.includes(entry.project.uniqId);
    const more = (
      <Button size="sm" disabled={loadingIt || state.loading} onClick={() => onLoadMore(entry)}>
        {loadingIt ? 'Loading...' : 'Load more'}
      </Button>
    );
    return (
      <Callout key={entry.project.uniqId} strip action={more}>
        Showing the first {entry.loaded} tasks in {entry.project.name}.
      </Callout>
    );
  });
