import { Skeleton } from '../../kit/skeleton.js';

/** Stands in a pane while the code of its screen loads. Most often that is too short to see it. */
export const ViewSkeleton = () => (
  <div aria-busy className="flex h-full flex-col gap-4 p-4 [animation:appear_120ms_150ms_backwards]">
    <Skeleton className="h-7 w-1/3" />
    <Skeleton className="min-h-0 w-full flex-1" />
  </div>
);
