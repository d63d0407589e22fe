import { InlineError } from '../../kit/inline-error.js';
import type { MyTasksState, PartlyLoaded } from './my-tasks.js';

export interface LoadReportProps {
  state: MyTasksState;
  onRetry: () => void;
  onLoadMore: (entry: PartlyLoaded) => void;
}

/** What is missing from the list, and why. Nothing when all is there. */
export function LoadReport({ state, onRetry, onLoadMore }: LoadReportProps) {
  const { error, failedProjects, more, loading, loadingMore } = state;
  const failed = failedProjects.map(({ name }) => name);
  if (!error && failed.length === 0 && more.length === 0) return null;
  const retry = { onRetry, retrying: loading };
  return (
    <div className="flex flex-none flex-col gap-1 border-b p-2 text-sm text-muted-foreground">
      {error && <InlineError message={error} {...retry} />}
      {failed.length > 0 && (
        <InlineError
          message={`Could not load ${failed.length} ${failed.length === 1 ? 'project' : 'projects'}: ${failed.join(', ')}`}
          {...(!error && retry)}
        />
      )}
      {more.map(entry => {
        const loadingIt = loadingMore.includes(entry.project.uniqId);
        return (
          <p key={entry.project.uniqId} className="px-1">
            Showing the first {entry.loaded} tasks in {entry.project.name}.{' '}
            <button
              type="button"
              disabled={loadingIt}
              onClick={() => onLoadMore(entry)}
              className="rounded-sm text-foreground underline underline-offset-2 disabled:text-muted-foreground disabled:no-underline"
            >
              {loadingIt ? 'Loading...' : 'Load more'}
            </button>
          </p>
        );
      })}
    </div>
  );
}
