import { counted } from '#contract/counted.js';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { readMoreTasks } from '../../stores/my-tasks.js';
import type { MyTasks } from './my-tasks.js';

/** Says for the user what could not be loaded; null if nothing has failed. */
export function loadProblem({ error, failed }: MyTasks): string | null {
  const names = failed.map(({ project }) => project.name);
  const missing = names.length > 0 && `Could not load ${counted(names.length, 'project')}: ${names.join(', ')}`;
  return [error, missing].filter(Boolean).join(' ') || null;
}

/** A line for each project that has more tasks than were loaded. */
export const LoadReport = ({ more, loading }: MyTasks) =>
  more.map(entry => {
    const { project, items, loadingMore } = entry;
    const next = (
      <Button size="sm" disabled={loadingMore || loading} onClick={() => void readMoreTasks(entry)}>
        {loadingMore ? 'Loading...' : 'Load more'}
      </Button>
    );
    return (
      <Callout key={`${project.source} ${project.uniqId}`} strip action={next}>
        Showing the first {items.length} tasks in {project.name}.
      </Callout>
    );
  });
