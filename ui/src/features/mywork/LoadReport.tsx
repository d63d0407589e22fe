import { CircleAlert } from 'lucide-react';
import type { MyTasksState, PartlyLoaded } from './my-tasks.js';

/** What is missing from the list, and why. Nothing when all is there. */
export function LoadReport({ state, onLoadMore }: { state: MyTasksState; onLoadMore: (entry: PartlyLoaded) => void }) {
  const { error, failedProjects, more, loadingMore } = state;
  const failed = failedProjects.map(({ name }) => name);
  if (!error && failed.length === 0 && more.length === 0) return null;
  return (
    <div role="status" className="flex flex-none flex-col gap-0.5 border-b px-3 py-1.5 text-sm text-muted-foreground">
      {error && (
        <p className="flex items-center gap-1.5 text-destructive">
          <CircleAlert />
          {error}
        </p>
      )}
      {failed.length > 0 && (
        <p>
          Could not load {failed.length} {failed.length === 1 ? 'project' : 'projects'}: {failed.join(', ')}
        </p>
      )}
      {more.map(entry => {
        const loading = loadingMore.includes(entry.project.uniqId);
        return (
          <p key={entry.project.uniqId}>
            Showing the first {entry.loaded} tasks in {entry.project.name}.{' '}
            <button
              type="button"
              disabled={loading}
              onClick={() => onLoadMore(entry)}
              className="rounded-sm text-foreground underline underline-offset-2 disabled:text-muted-foreground disabled:no-underline"
            >
              {loading ? 'Loading...' : 'Load more'}
            </button>
          </p>
        );
      })}
    </div>
  );
}
